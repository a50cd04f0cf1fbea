/*
 * Updates a Windows installation through PowerShell, which reads signatures and later runs the
 * installer. `prepare` compares the publisher of the loaded installer with that of the running
 * program, `exchange` has nothing to do, and `start` leaves the replacement to a process of its
 * own.
 */
import { access } from "node:fs/promises";
import { win32 } from "node:path";
import { type Ask, askSystem, type Installation, startDetached } from "./installation";

const SIGNATURE_LIMIT_MS = 15_000;
const UNINSTALLER = "Uninstall Vantor.exe";

/** Paths are never part of it: they come in the environment. */
const INSTALL_AND_START = [
  "Wait-Process -Id $env:VANTOR_PROCESS -ErrorAction SilentlyContinue",
  "Start-Process -Wait -FilePath $env:VANTOR_INSTALLER -ArgumentList '/S'",
  "Start-Process -FilePath $env:VANTOR_EXECUTABLE",
].join("; ");

/** Windows: an installer that replaces all files once this process has ended. */
export function windowsInstallation(
  execPath: string,
  dataFolder: string,
  ask: Ask = askSystem,
  exists: (file: string) => Promise<unknown> = access,
): Installation {
  const installer = win32.join(dataFolder, "vantor-update.exe");
  const folder = win32.dirname(execPath);
  const { SystemRoot = "C:\\Windows" } = process.env;
  // The full path keeps PATH from deciding which PowerShell runs.
  const powerShell = win32.join(
    SystemRoot,
    "System32",
    "WindowsPowerShell",
    "v1.0",
    "powershell.exe",
  );
  const run = ["-NoProfile", "-NonInteractive", "-Command"];

  async function signature(file: string, property: "Status" | "SignerCertificate.Subject") {
    const command = `(Get-AuthenticodeSignature -LiteralPath $env:VANTOR_EXECUTABLE).${property}`;
    // Despite its name, the variable holds whichever file is asked about, here also the installer.
    const env = { ...process.env, VANTOR_EXECUTABLE: file };
    return (
      await ask(powerShell, [...run, command], { timeoutMs: SIGNATURE_LIMIT_MS, env })
    ).trim();
  }

  async function requireSamePublisher() {
    const publisher = await signature(execPath, "SignerCertificate.Subject");
    // A valid signature alone could be anybody's, so the subject has to match too. An empty one is
    // ruled out, as two empty ones would be equal.
    const isOurs =
      (await signature(installer, "Status")) === "Valid" &&
      publisher !== "" &&
      (await signature(installer, "SignerCertificate.Subject")) === publisher;
    if (!isOurs) throw new Error("The installer is not signed by the publisher of this Vantor");
  }

  return {
    downloadPath: installer,
    async detectInPlaceUpdate() {
      // Its signature would be that of the maker of Node.js.
      if (win32.basename(execPath).toLowerCase() === "node.exe") return false;
      try {
        // Throws if there is no uninstaller beside the program, which ends in false, just like a
        // signature that can't be read.
        await exists(win32.join(folder, UNINSTALLER));
        return (await signature(execPath, "Status")) === "Valid";
      } catch {
        return false;
      }
    },
    prepare: requireSamePublisher,
    exchange: async () => undefined,
    start() {
      // The script waits for the process with this id, so it can start while Vantor still runs.
      // Then it runs the installer to its end and starts the program again.
      const env = {
        ...process.env,
        VANTOR_PROCESS: String(process.pid),
        VANTOR_INSTALLER: installer,
        VANTOR_EXECUTABLE: execPath,
      };
      startDetached(powerShell, [...run, INSTALL_AND_START], { cwd: dataFolder, env });
    },
  };
}
