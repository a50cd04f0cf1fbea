import { TURN_NOTICES, unwiredProviderText } from "../../../common/agent-events";
import type { ProviderId } from "../../../common/settings";
import type { LaunchChoice } from "./agent-launch";
import { PROVIDER_ORDER, type ProviderAdapters } from "./provider-adapter";
import { TurnRefusal } from "./turn-end";

export function isProviderUsable(adapters: ProviderAdapters, id: ProviderId): boolean {
  return adapters[id]?.usable() === true;
}

/**
 * The provider that a conversation has to move to, because the user has chosen another one than it
 * began with. A conversation of the fixture never moves.
 */
export function providerToMoveTo(
  adapters: ProviderAdapters,
  launch: LaunchChoice,
  pinnedId: string | null,
): ProviderId | undefined {
  if (launch.kind === "fixture" || pinnedId === null || pinnedId === "fixture") return undefined;
  const chosen = PROVIDER_ORDER.find(
    (id) => isProviderUsable(adapters, id) && adapters[id]?.active(),
  );
  return chosen === pinnedId ? undefined : chosen;
}

/** The provider of the conversation's next turn. Throws what the user is told when there is none. */
export function chooseProvider(
  adapters: ProviderAdapters,
  launch: LaunchChoice,
  pinnedId: string | null,
): ProviderId | "fixture" {
  if (pinnedId !== null && pinnedId !== "fixture")
    return pinnedProvider(adapters, launch, pinnedId);
  if (launch.kind === "fixture") return "fixture";
  if (pinnedId === "fixture") throw new TurnRefusal(TURN_NOTICES.failed);

  const blocked = blockedProvider(adapters);
  if (blocked) throw new TurnRefusal(TURN_NOTICES.failed, adapters[blocked]?.blockedText());
  const usable = PROVIDER_ORDER.find((id) => isProviderUsable(adapters, id));
  if (usable) return usable;
  if (launch.kind === "missing") {
    throw new TurnRefusal(TURN_NOTICES.noProvider, TURN_NOTICES.noProvider);
  }
  throw new TurnRefusal(TURN_NOTICES.unwired, unwiredProviderText(launch.id));
}

function pinnedProvider(
  adapters: ProviderAdapters,
  launch: LaunchChoice,
  pinnedId: string,
): ProviderId {
  const id = PROVIDER_ORDER.find((each) => each === pinnedId);
  if (id && launch.kind !== "fixture" && isProviderUsable(adapters, id)) return id;
  const adapter = id && adapters[id];
  throw new TurnRefusal(
    TURN_NOTICES.failed,
    adapter?.active() ? adapter.blockedText() : undefined,
    true,
  );
}

/**
 * The provider that the user has chosen but that can't take a turn. Silent where one before it in
 * the order can, and for ChatGPT, whose missing program is told elsewhere.
 */
function blockedProvider(adapters: ProviderAdapters): ProviderId | undefined {
  for (const id of PROVIDER_ORDER) {
    if (isProviderUsable(adapters, id) || id === "openai-chatgpt") return undefined;
    if (adapters[id]?.active()) return id;
  }
  return undefined;
}
