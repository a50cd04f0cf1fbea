/*
 * Checks when a Windows or macOS installation may update itself, and whether it accepts an update
 * from another publisher. The system's tools are replaced by functions that answer with prepared
 * reports, so no real signature is needed. The Windows cases touch no real files, while the macOS
 * exchange renames real folders inside a temporary one.
 */
import { existsSync, mkdirSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import type { Ask } from "./installation";
import { macInstallation } from "./mac-bundle";
import { windowsInstallation } from "./windows-install";

const VANTOR = "C:\\Programs\\Vantor\\Vantor.exe";
/**
 * These two play the file check of windowsInstallation: one finds whatever it is asked for, the
 * other finds nothing.
 */
const there = async () => undefined;
const missing = () => Promise.reject(new Error("ENOENT"));

/** Answers as PowerShell does for signatures, each file by its own. */
function powerShell(signatures: Record<string, [status: string, publisher: string]>) {
  const asked: string[] = [];
  const ask: Ask = async (program, args, { env }) => {
    asked.push(program);
    // The file arrives in the environment, not in the arguments. Its last path segment picks the
    // signature, and a name that isn't listed counts as unsigned.
    const file = env?.VANTOR_EXECUTABLE ?? "";
    const [status, publisher] = signatures[file.split("\\").at(-1) ?? ""] ?? ["NotSigned", ""];
    // The last argument tells which property is wanted: one that ends in ".Status" gets the
    // status, any other the publisher.
    return `${args.at(-1)?.endsWith(".Status") ? status : publisher}\r\n`;
  };
  return { ask, asked };
}

test.each<[string, string, () => Promise<unknown>, string, boolean]>([
  ["a signed one", VANTOR, there, "Valid", true],
  ["one that was changed", VANTOR, there, "HashMismatch", false],
  ["a copy without its uninstaller", VANTOR, missing, "Valid", false],
  ["one in somebody else's signed program", "C:\\nodejs\\node.exe", there, "Valid", false],
])("on Windows, %s updates itself or not", async (_case, execPath, exists, status, expected) => {
  const { ask, asked } = powerShell({
    "Vantor.exe": [status, "CN=We"],
    "node.exe": [status, "CN=Node"],
  });
  const installation = windowsInstallation(execPath, "C:\\Data", ask, exists);
  expect(await installation.detectInPlaceUpdate()).toBe(expected);
  // Without the uninstaller the answer is settled before any signature is asked for.
  if (exists === missing) expect(asked).toEqual([]);
});

test.each<[string, [string, string], boolean]>([
  ["the same publisher", ["Valid", "CN=We"], true],
  ["another publisher", ["Valid", "CN=They"], false],
  ["nobody", ["NotSigned", ""], false],
])(
  "on Windows, takes an installer that is signed by %s or not",
  async (_case, signature, expected) => {
    // The second key has to be the file name under which the installer is looked up; otherwise
    // even the valid case would be answered as unsigned.
    const { ask } = powerShell({
      "Vantor.exe": ["Valid", "CN=We"],
      "vantor-update.exe": signature,
    });
    // Only whether prepare resolves or rejects is compared, not the message of the error.
    const prepared = windowsInstallation(VANTOR, "C:\\Data", ask, there).prepare();
    expect(
      await prepared.then(
        () => true,
        () => false,
      ),
    ).toBe(expected);
  },
);

/**
 * Holds no TeamIdentifier line, since detectInPlaceUpdate doesn't read one.
 */
const SIGNED = "Identifier=example.vantor\nAuthority=Developer ID Application: We (T1)\n";

// The last case fails on its path alone, before the report is read. The first needs more than its
// report: the folder around the bundle, here /tmp, is really checked for write access.
test.each([
  ["a signed one", "/tmp/Vantor.app/Contents/MacOS/Vantor", SIGNED, true],
  [
    "one that was signed here",
    "/tmp/Vantor.app/Contents/MacOS/Vantor",
    `${SIGNED}Signature=adhoc`,
    false,
  ],
  [
    "one without a maker",
    "/tmp/Vantor.app/Contents/MacOS/Vantor",
    "Authority=Apple Development",
    false,
  ],
  [
    "one in somebody else's signed program",
    "/tmp/Vantor.app/Contents/MacOS/node",
    SIGNED.replace("example.vantor", "node"),
    false,
  ],
  ["a program outside of an application", "/usr/local/bin/node", SIGNED, false],
])("on macOS, %s updates itself or not", async (_case, execPath, report, expected) => {
  const installation = macInstallation(execPath, async () => report);
  expect(await installation.detectInPlaceUpdate()).toBe(expected);
});

test.each([
  ["T1", true],
  ["T2", false],
])(
  "on macOS, takes the place of an application of team T1 with one of %s: %s",
  async (team, expected) => {
    const folder = temporaryFolder();
    const bundle = join(folder, "Vantor.app");
    // The folders "old" and "new" mark the two versions, so their presence shows which one lies at
    // the bundle's path afterwards.
    mkdirSync(join(bundle, "old"), { recursive: true });
    const installation = macInstallation(
      `${bundle}/Contents/MacOS/Vantor`,
      async (program, args) => {
        const file = args.at(-1) ?? "";
        // The last argument of ditto is its target folder, so this leaves there what unpacking a
        // zip with one application would.
        if (program.endsWith("ditto")) mkdirSync(join(file, "Vantor.app/new"), { recursive: true });
        // Only the running bundle is always of team T1; the unpacked one gets the team of the
        // case. With T2, prepare rejects and exchange is never reached.
        return `TeamIdentifier=${file === bundle ? "T1" : team}\n`;
      },
    );
    const update = async () => {
      await installation.prepare();
      await installation.exchange();
    };
    expect(
      await update().then(
        () => true,
        () => false,
      ),
    ).toBe(expected);
    expect(existsSync(join(bundle, "new"))).toBe(expected);
    // The unpacked folder is gone and the previous version stays beside the new one. No zip was
    // ever written here, which the forced removal tolerates.
    if (expected) expect(readdirSync(folder).sort()).toEqual(["Vantor.app", "Vantor.app.old"]);
  },
);
