import { isPlainObject } from "../../../common/checks";
import { findElement } from "../page-regions";

const POLL_MS = 4000;
const ERROR_LABELS = ["Degraded", "Needs vault unlock", "Provisioning", "Error"];

interface MemoryLinkState {
  title: string;
  state: "ready" | "offline";
}

/** What the title bar says of the project's memory. Anything unreadable counts as no memory. */
export function memoryLinkFromContext(context: unknown): MemoryLinkState {
  const { active, remoteOnline, serviceLabel, canBrowseLocally } = isPlainObject(context)
    ? context
    : {};
  if (!active) return { title: "Vantor Memory, Offline", state: "offline" };
  if (remoteOnline) return { title: "Vantor Memory, Online", state: "ready" };
  const condition = ERROR_LABELS.includes(String(serviceLabel)) ? "Error" : "Offline";
  const local = canBrowseLocally ? " · local Memory available" : "";
  return { title: `Vantor Memory, ${condition}${local}`, state: "offline" };
}

/** Keeps the link in the title bar up to date, and returns what asks for its state now. */
export function mountMemoryLink(onClick: () => void): () => void {
  const link = findElement("#memory-link");
  if (!link) return () => undefined;
  let isAsking = false;

  async function refresh() {
    if (!link || isAsking) return;
    isAsking = true;
    const { title, state } = memoryLinkFromContext(
      await vantor.memory.context().catch(() => undefined),
    );
    isAsking = false;
    link.title = title;
    link.dataset.state = state;
  }

  link.addEventListener("click", onClick);
  setInterval(refresh, POLL_MS);
  return refresh;
}
