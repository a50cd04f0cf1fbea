/** Major, minor and patch. Nothing for a text that is no version. */
type PluginVersion = readonly [number, number, number];

/**
 * Plug-ins count their versions more loosely than Vantor does: what follows the first hyphen or a
 * third number doesn't matter, so 1.2.3-rc.1 and 1.2.3.9 both equal 1.2.3.
 */
function parseVersion(text: string): PluginVersion | undefined {
  const [numbers = ""] = text.split("-", 1);
  const values = numbers.split(".").map((part) => Number.parseInt(part, 10));
  const [major, minor, patch] = values;
  if (major === undefined || minor === undefined || patch === undefined) return undefined;
  return values.some(Number.isNaN) ? undefined : [major, minor, patch];
}

/** Whether a host is new enough for a plug-in. An empty minimum is content with any. */
export function hostOk(host: string, minimum: string): boolean {
  const order = compareVersions(host, minimum);
  return minimum === "" || (order !== undefined && order >= 0);
}

export function newer(offer: string, installed: string): boolean {
  return (compareVersions(offer, installed) ?? 0) > 0;
}

/** Newer by the last of the three numbers alone. */
export function patchBump(offer: string, installed: string): boolean {
  const [major, minor] = parseVersion(offer) ?? [];
  const [ownMajor, ownMinor] = parseVersion(installed) ?? [];
  return newer(offer, installed) && major === ownMajor && minor === ownMinor;
}

/** Below zero where the first is the older one. Nothing when either is no version. */
function compareVersions(first: string, second: string): number | undefined {
  const a = parseVersion(first);
  const b = parseVersion(second);
  if (!a || !b) return undefined;
  return a[0] - b[0] || a[1] - b[1] || a[2] - b[2];
}
