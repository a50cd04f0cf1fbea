import { MEMORY_NAVIGATE_EVENT_CHANNEL } from "../../bridge/channels";
import type { DesktopWindow } from "../../desktop/desktop";

/** Has a window show what memory holds on a reference. */
export async function sendMemoryNavigate(
  window: Pick<DesktopWindow, "send" | "destroyed"> | undefined,
  reference: string,
): Promise<void> {
  const wanted = reference.trim();
  if (wanted === "" || !window || window.destroyed) return;
  await window.send(MEMORY_NAVIGATE_EVENT_CHANNEL, wanted);
}
