import { spawn } from "node:child_process";
import { access } from "node:fs/promises";
import { dirname } from "node:path";
import { pathToFileURL } from "node:url";

const OPENERS: Partial<Record<NodeJS.Platform, string>> = { darwin: "open", win32: "explorer.exe" };
const OPENER = OPENERS[process.platform] ?? "xdg-open";

/** A refusal comes quickly. Where nothing else runs a desktop, the opener stays with the program. */
const REFUSAL_LIMIT_MS = 3000;

/**
 * Hands a web address or an absolute path to the system. Both begin with a letter or a slash, so
 * the program can't take one for an option.
 */
export function openOutside(target: string): Promise<void> {
  return run(OPENER, [target]);
}

/** Shows an entry in the file manager, marked where the file manager can do that. */
export async function revealOutside(path: string): Promise<void> {
  await access(path);
  if (process.platform === "darwin") return run("open", ["-R", path]);
  if (process.platform === "win32") return run("explorer.exe", [`/select,${path}`]);
  const marked = run("gdbus", [
    "call",
    "--session",
    "--dest=org.freedesktop.FileManager1",
    "--object-path=/org/freedesktop/FileManager1",
    "--method=org.freedesktop.FileManager1.ShowItems",
    JSON.stringify([pathToFileURL(path).href]),
    "",
  ]);
  return marked.catch(() => openOutside(dirname(path)));
}

/** For what the user has to know while there is no window. It stays until it was seen. */
export function notifyOutside(title: string, text: string): Promise<void> {
  const plainText = text.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
  return run("gdbus", [
    "call",
    "--session",
    "--dest=org.freedesktop.Notifications",
    "--object-path=/org/freedesktop/Notifications",
    "--method=org.freedesktop.Notifications.Notify",
    '"Vantor"',
    "uint32 0",
    '""',
    JSON.stringify(title),
    JSON.stringify(plainText),
    "@as []",
    "{'urgency': <byte 2>}",
    "int32 0",
  ]);
}

function run(file: string, args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    // A program that the user now works in must outlive Vantor.
    const child = spawn(file, args, { stdio: "ignore", detached: true });
    setTimeout(resolve, REFUSAL_LIMIT_MS).unref();
    child.on("error", () => reject(new Error("The system can't open it.")));
    child.on("exit", (code) => {
      // The Windows one answers 1 when all went well.
      if (code === 0 || process.platform === "win32") resolve();
      else reject(new Error("The system knows no application for it."));
    });
    child.unref();
  });
}
