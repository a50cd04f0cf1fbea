import type { Desktop, Sender } from "../../desktop/desktop";

/** Asks the user for folders; none when the dialog was cancelled. */
export function pickFolders(
  desktop: Pick<Desktop, "openFolder">,
  { window }: Sender,
  title: string,
  { multiple = false } = {},
): Promise<string[]> {
  return desktop.openFolder({ title, multiple, ...(window && { parent: window }) });
}
