/*
 * Builds a session object that answers every call without reaching a provider. Views are put
 * together from the fixed disconnected state, the caller's further fields and the selection, which
 * is the only thing that can change.
 */
import type { ProviderConnections } from "../../common/provider-snapshots";
import type { ProviderId } from "../../common/settings";

/** Stands for a provider that Vantor can't reach yet: it is never connected. */
export function absentSession<Id extends ProviderId, Session>(
  id: Id,
  further: Omit<ProviderConnections[Id], keyof typeof NOT_CONNECTED | "id" | "selected">,
): Session {
  const state = { selected: false };
  // Made anew for each call, so that it shows the current selection; a view handed out earlier
  // keeps the old one.
  const view = () => ({ id, ...NOT_CONNECTED, ...further, ...state });
  const answer = async () => view();
  const nothing = () => undefined;
  const adapter = {
    ...{ active: () => state.selected, usable: () => false, stop: nothing, release: nothing },
    blockedText: () => "This provider is not available.",
    sendTurn: async () => "failed" as const,
  };
  return {
    ...{ ...adapter, adapter, view, setPreferences: nothing, setOverride: nothing },
    setSelected(selected: boolean) {
      state.selected = selected;
    },
    ...{ status: answer, refresh: answer, signIn: answer, signOut: answer, connect: answer },
    ...{ disconnect: answer, ensureReady: async () => false, rejectPath: view },
    acceptPath: async () => false,
  } as Session;
}

/**
 * Read only when a view is made, which is why it may stand below the function.
 */
const NOT_CONNECTED = {
  ...{ connected: false, pending: false },
  ...{ stateLabel: "Not connected", authLabel: "Not connected", detail: "" },
};
