import { existsSync, realpathSync } from "node:fs";
import { posix } from "node:path";
import { resolveExecutableName } from "../../base/executables";

export interface DiscoveredShell {
  name: string;
  /** Its absolute path. */
  file: string;
  args: string[];
}

interface ShellSearch {
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
  exists?(path: string): boolean;
  /** Where the links in a path lead. */
  realPath?(path: string): string;
}

const POSIX_SHELLS = ["/bin/zsh", "/usr/bin/zsh", "/bin/bash", "/usr/bin/bash", "/bin/sh"];

const WINDOWS_SHELLS = [
  { name: "Windows PowerShell", file: "powershell.exe", args: ["-NoLogo"] },
  { name: "PowerShell", file: "pwsh.exe", args: ["-NoLogo"] },
  { name: "Command Prompt", file: "cmd.exe", args: [] },
];

/** The shells of this machine, the user's own first. */
export function discoverShells({
  platform = process.platform,
  env = process.env,
  exists = existsSync,
  realPath = realpathSync,
}: ShellSearch = {}): DiscoveredShell[] {
  if (platform === "win32") {
    const searchPath = env.PATH ?? env.Path ?? "";
    return WINDOWS_SHELLS.flatMap(({ name, file, args }) => {
      const found = resolveExecutableName(file, searchPath, {
        platform,
        exists,
        pathExt: env.PATHEXT,
      });
      return found ? [{ name, file: found, args }] : [];
    });
  }
  const own = env.SHELL ?? "";
  const shells = new Map<string, DiscoveredShell>();
  for (const file of [...(posix.isAbsolute(own) ? [own] : []), ...POSIX_SHELLS]) {
    const place = shellPlace(file, realPath);
    if (file.includes("\0") || !exists(file) || shells.has(place)) continue;
    shells.set(place, { name: posix.basename(file), file, args: ["-l"] });
  }
  return [...shells.values()];
}

/**
 * The same for every path to a shell: "/bin" is often a link. A shell that is a link itself stays what
 * it is, since many programs go by the name that they are started with.
 */
export function shellPlace(file: string, realPath: (path: string) => string = realpathSync) {
  if (process.platform === "win32") return file.toLowerCase();
  try {
    return posix.join(realPath(posix.dirname(file)), posix.basename(file));
  } catch {
    return file;
  }
}
