import { access, chmod, constants, realpath, rename, stat } from "node:fs/promises";
import { dirname } from "node:path";
import { isInsideRoot } from "../../base/path-containment";
import type { AppImage } from "../core/build-facts";
import { askSystem, type Installation, startDetached } from "./installation";

/** Unpacking takes a few seconds, and longer on a slow disk. */
const UNPACK_LIMIT_MS = 5 * 60_000;

/** Linux: one file that unpacks itself once for each version. */
export function appImageInstallation(
  inherited: AppImage | undefined,
  execPath: string,
): Installation {
  const { file = "", folder = "" } = inherited ?? {};
  const fresh = `${file}.update`;
  return {
    downloadPath: fresh,
    async detectInPlaceUpdate() {
      if (!inherited) return false;
      try {
        // Vantor may have been started from the terminal of a program that is such a file.
        if (!isInsideRoot(await realpath(folder), execPath, "posix")) return false;
        for (const changed of [file, dirname(file)]) await access(changed, constants.W_OK);
        return true;
      } catch {
        return false;
      }
    },
    async prepare() {
      const { mode } = await stat(file);
      await chmod(fresh, (mode & 0o777) | constants.S_IXUSR);
      // Where the new version has no room or can't start, the old one would be gone.
      await askSystem(fresh, ["--unpack"], { timeoutMs: UNPACK_LIMIT_MS });
    },
    exchange: () => rename(fresh, file),
    start: () => startDetached(file, [], { cwd: dirname(file) }),
  };
}
