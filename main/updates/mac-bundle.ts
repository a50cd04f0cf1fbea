/*
 * Replaces a macOS application bundle with a downloaded zip, working on paths beside the bundle.
 * Preparing unpacks the zip, verifies it and compares its signing team with that of the running
 * bundle; exchanging then swaps the two by renaming. The path of the unpacked application passes
 * between these steps in a shared variable, so prepare has to succeed before exchange on the same
 * object.
 */
import { access, constants, readdir, rename, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { type Ask, askSystem, type Installation, startDetached } from "./installation";

const SIGNATURE_LIMIT_MS = 10_000;
const UNPACK_LIMIT_MS = 5 * 60_000;

/** macOS: a folder that the system shows as one application, and that comes packed. */
export function macInstallation(execPath: string, ask: Ask = askSystem): Installation {
  // "/Apps/X.app/Contents/MacOS/X" gives "/Apps/X.app". Without the separator, split returns the
  // whole path, so bundle equals execPath and detectInPlaceUpdate answers false.
  const [bundle = ""] = execPath.split("/Contents/MacOS/");
  const packed = `${bundle}.update.zip`;
  const unpacked = `${bundle}.update`;
  /** This version, until the next update: it still runs while it ends. */
  const old = `${bundle}.old`;
  let fresh = "";

  const report = (application: string) =>
    ask("/usr/bin/codesign", ["-dvv", application], { timeoutMs: SIGNATURE_LIMIT_MS });
  const teamOf = (text: string) => /^TeamIdentifier=(.+)$/m.exec(text)?.[1];

  return {
    downloadPath: packed,
    async detectInPlaceUpdate() {
      if (!bundle.endsWith(".app") || bundle === execPath) return false;
      try {
        const text = await report(bundle);
        await access(dirname(bundle), constants.W_OK);
        return (
          text.includes("Authority=Developer ID Application") &&
          !text.includes("Signature=adhoc") &&
          // Signed, but by the maker of Node.js.
          !/^Identifier=node$/m.test(text)
        );
      } catch {
        return false;
      }
    },
    async prepare() {
      // A folder can't be renamed onto one that still has content, so an earlier old version must
      // be gone before exchange.
      for (const left of [unpacked, old]) await rm(left, { recursive: true, force: true });
      await ask("/usr/bin/ditto", ["-x", "-k", packed, unpacked], { timeoutMs: UNPACK_LIMIT_MS });
      const name = (await readdir(unpacked)).find((entry) => entry.endsWith(".app"));
      if (!name) throw new Error("The update holds no application");
      fresh = join(unpacked, name);
      await ask("/usr/bin/codesign", ["--verify", "--deep", "--strict", fresh], {
        timeoutMs: UNPACK_LIMIT_MS,
      });
      const team = teamOf(await report(bundle));
      // A running bundle without a team is refused too, since two missing teams would otherwise
      // count as equal.
      if (!team || teamOf(await report(fresh)) !== team) {
        throw new Error("The update is not signed by the publisher of this Vantor");
      }
    },
    async exchange() {
      await rename(bundle, old);
      try {
        await rename(fresh, bundle);
      } catch (error) {
        // Puts this version back at its path; the caller still gets the error.
        await rename(old, bundle);
        throw error;
      }
      for (const left of [unpacked, packed]) await rm(left, { recursive: true, force: true });
    },
    start: () => startDetached("/usr/bin/open", ["-n", bundle], { cwd: "/" }),
  };
}
