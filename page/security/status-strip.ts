/*
 * Keeps the bar's texts in step with snapshots of the app's status. refresh fetches one and paints
 * it; a timer calls it every second, and agent events call it in between. A click on the broker
 * button is passed to the caller, as is the snapshot's text about unsaved work.
 */
import type { StatusStripSnapshot } from "../../common/status-strip";
import { elements } from "../shell/elements";
import { requireRegion, SINGLE_REGIONS } from "../shell/page-regions";
import { setText } from "../shell/set-text";

type BrokerFacts = Pick<
  StatusStripSnapshot,
  "keyringUnlocked" | "brokerAttachFailed" | "brokerActive"
>;

const POLL_MS = 1000;

/**
 * The first match wins: with the keyring locked and brokerActive still true, the strip says
 * locked, not working.
 */
function brokerStripPresentation(facts: BrokerFacts) {
  if (!facts.keyringUnlocked) {
    const tooltip = "Vantor Broker is locked. Open Security to unlock the App Keyring.";
    return { tone: "locked", label: "Vantor Broker Locked", tooltip };
  }
  if (facts.brokerAttachFailed) {
    const tooltip = "Vantor Broker could not attach. Open Security for details.";
    return { tone: "error", label: "Vantor Broker (error)", tooltip };
  }
  if (facts.brokerActive) {
    const tooltip = "Vantor Broker is being used by the agent.";
    return { tone: "working", label: "Vantor Broker (working)", tooltip };
  }
  return { tone: "online", label: "Vantor Broker Online", tooltip: "Vantor Broker is online." };
}

/** The bar at the foot of the window. */
export function mountStatusStrip(
  onOpenSecurity: () => void,
  onUnsaved: (problem: string) => void = () => undefined,
) {
  requireRegion(SINGLE_REGIONS.statusStrip);
  const parts = elements({
    broker: "button#status-broker",
    dot: "#status-broker-dot",
    label: "#status-broker-label",
    message: "#status-message",
    grant: "#status-grant",
  });
  let isAsking = false;

  async function refresh() {
    isAsking = true;
    // A failure becomes undefined, so isAsking is always reset. Only the message changes then; the
    // other parts keep their last values.
    const snapshot = await vantor.status.strip().catch(() => undefined);
    isAsking = false;
    if (snapshot) paint(snapshot);
    else setText(parts.message, "Status unavailable");
  }

  function paint(snapshot: StatusStripSnapshot) {
    const { tone, label, tooltip } = brokerStripPresentation(snapshot);
    parts.dot.dataset.tone = tone;
    parts.broker.title = tooltip;
    parts.grant.title = snapshot.grantTooltip;
    setText(parts.label, label);
    setText(parts.message, snapshot.runtimeMessage);
    setText(parts.grant, snapshot.grantLabel);
    // Called for every snapshot, changed or not, so the receiver must bear repeats.
    onUnsaved(snapshot.unsaved);
  }

  parts.broker.addEventListener("click", onOpenSecurity);
  // Each piece of an agent's text is an event: the strip follows no faster than it is answered.
  vantor.agent.onEvent(() => {
    // Ten events during one request start no further one; the next event or tick after the answer
    // does.
    if (!isAsking) void refresh();
  });
  setInterval(refresh, POLL_MS);
  void refresh();

  return { refresh };
}
