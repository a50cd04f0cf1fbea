/*
 * These tests run an appearance session against real files in a temporary folder, with the theme
 * in the settings set to dark beforehand. They show where each field's value comes from: the
 * stored file, the settings or the theme's own value. They also cover what happens to a damaged
 * file, how the theme reaches the settings, and how patches sent together are applied in order.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { createAppearanceSession } from "./appearance";
import { createSettings } from "./settings";

/**
 * Without `text` no file is written, so the session has to begin from the settings alone. An empty
 * string does write a file, an empty one.
 */
async function stored(text?: string) {
  const folder = temporaryFolder();
  const path = join(folder, "theme-preferences.json");
  if (text !== undefined) writeFileSync(path, text);
  const settings = createSettings(folder);
  await settings.change({ theme: "dark" });
  return { path, settings, appearance: createAppearanceSession(folder, settings) };
}

test("starts with the theme of the settings and writes nothing", async () => {
  const { path, appearance } = await stored();
  expect(await appearance.get()).toMatchObject({ baseTheme: "dark", uiFont: null });
  expect(existsSync(path)).toBe(false);
});

test("reads field by field: a value of the wrong kind counts as the theme's own", async () => {
  const { appearance } = await stored(
    '{"baseTheme":"sepia","uiFont":7,"monoFont":"Iosevka","baseFontSize":99,"extra":1}',
  );
  // Sepia is no known theme, so the dark one of the settings stays. The number 7 is no font name
  // and becomes null, while 99 is a number and is only cut to the largest size, 24.
  expect(await appearance.get()).toMatchObject({
    baseTheme: "dark",
    uiFont: null,
    monoFont: "Iosevka",
    baseFontSize: 24,
  });
});

test.each(["", " \n", "3", '{"uiFont":'])("sets the damaged file %j aside", async (text) => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const { path, appearance } = await stored(text);
  expect(await appearance.get()).toMatchObject({ baseTheme: "dark" });
  expect(readFileSync(`${path}.bad`, "utf8")).toBe(text);
  await appearance.patch({ uiFont: "Inter" });
  expect(JSON.parse(readFileSync(path, "utf8"))).toMatchObject({ uiFont: "Inter" });
  warn.mockRestore();
});

test("the theme is copied into the settings, from the file and from a change", async () => {
  const { settings, appearance } = await stored('{"baseTheme":"system"}');
  await appearance.get();
  expect((await settings.load()).theme).toBe("system");
  await appearance.patch({ baseTheme: "light" });
  expect((await settings.load()).theme).toBe("light");
});

test("a patch changes what it names, within limits; a reset keeps the theme", async () => {
  const { appearance } = await stored();
  // The three run in the order of the calls. The second one sets the spacing from 3 to null,
  // ignores the unknown theme and refuses a font name of 81 characters; the third is no object and
  // changes nothing.
  const [first] = await Promise.all([
    appearance.patch({ editorFontSize: 40, uiFont: " Inter ", paragraphSpacing: 3 }),
    appearance.patch({ paragraphSpacing: null, baseTheme: "blue", monoFont: "x".repeat(81) }),
    appearance.patch("dark"),
  ]);
  expect(first).toMatchObject({ editorFontSize: 28, uiFont: "Inter", paragraphSpacing: 3 });
  const { baseTheme, ...rest } = await appearance.get();
  expect(baseTheme).toBe("dark");
  expect(rest).toMatchObject({ editorFontSize: 28, paragraphSpacing: null, monoFont: null });
  expect(await appearance.reset()).toMatchObject({ baseTheme: "dark", editorFontSize: null });
});
