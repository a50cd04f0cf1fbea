import { existsSync } from "node:fs";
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
  const candidates = new Set([...(posix.isAbsolute(own) ? [own] : []), ...POSIX_SHELLS]);
  return [...candidates]
    .filter((file) => !file.includes("\0") && exists(file))
    .map((file) => ({ name: posix.basename(file), file, args: ["-l"] }));
}
