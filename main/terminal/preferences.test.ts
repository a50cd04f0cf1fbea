/*
 * Checks the preferences store against real files in a temporary folder, and the patch parser by
 * itself. A test may put a text on disk before the store is created, and so decides what the first
 * load finds.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { defaultTerminalPreferences } from "../../common/terminal-preferences";
import { temporaryFolder } from "../../test/temporary-folder";
import { createTerminalPreferences, parsePreferencesPatch } from "./preferences";

function preferencesWith(text?: string) {
  const root = temporaryFolder();
  const file = join(root, "terminal-preferences.json");
  if (text !== undefined) writeFileSync(file, text);
  return { file, ...createTerminalPreferences(root, "linux") };
}

test("saves at the same time keep each other's preferences", async () => {
  const { file, load, save } = preferencesWith();
  expect(await load()).toEqual(defaultTerminalPreferences());
  expect(existsSync(file)).toBe(false);
  // Each patch names another key, so a save that merged into a state read before the others were
  // done would drop their keys.
  await Promise.all([save({ theme: "zenburn" }), save({ fontSize: 14 }), save({ cursor: "bar" })]);
  const expected = {
    ...defaultTerminalPreferences(),
    theme: "zenburn",
    fontSize: 14,
    cursor: "bar",
  };
  expect(readFileSync(file, "utf8")).toBe(`${JSON.stringify(expected, null, 2)}\n`);
});

test("one wrong value takes its default, a broken file is set aside", async () => {
  const odd = preferencesWith(
    '{"theme":"vim","fontSize":11.5,"lineHeight":90,"cursorBlink":false}',
  );
  // The theme is no valid choice and 11.5 is not whole, so both take their defaults; 90 is whole
  // and is raised to the minimum of 100.
  const expected = { ...defaultTerminalPreferences(), lineHeight: 100, cursorBlink: false };
  expect(await odd.load()).toEqual(expected);
  expect(existsSync(odd.file)).toBe(true);
  const broken = preferencesWith("[]");
  expect(await broken.load()).toEqual(defaultTerminalPreferences());
  expect(existsSync(`${broken.file}.bad`)).toBe(true);
});

test("a patch is taken whole or not at all", () => {
  expect(parsePreferencesPatch({ fontSize: 40, shellIntegration: false })).toEqual({
    fontSize: 32,
    shellIntegration: false,
  });
  // An unknown key is refused like a wrong value, and in the last patch the good cursor doesn't
  // save the bad theme.
  const refused = [
    {},
    [],
    null,
    { fontSize: "12" },
    { scrollback: 1 },
    { theme: "x", cursor: "bar" },
  ];
  for (const patch of refused) {
    expect(() => parsePreferencesPatch(patch)).toThrow("Rejected terminal request");
  }
});
