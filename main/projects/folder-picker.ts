import type { Desktop, Sender } from "../../desktop/desktop";

/**
 * Asks the user for folders; none when the dialog was cancelled. Never inside the global queue:
 * what other windows save would wait for as long as the dialog is open.
 */
export function pickFolders(
  desktop: Pick<Desktop, "openFolder">,
  { window }: Sender,
  title: string,
  { multiple = false } = {},
): Promise<string[]> {
  return desktop.openFolder({ title, multiple, ...(window && { parent: window }) });
}
