/*
 * Checks how a pressed key is matched to a menu accelerator, and how an accelerator is written for
 * each platform. Every row of the table gives the pressed keys as words, the accelerator, the
 * expected answer and, where it matters, the physical place of the key. The rows for other
 * keyboards pin down when that place may decide and when the typed sign must.
 */
import { expect, test } from "vitest";
import { formatMenuShortcut, matchMenuAccelerator } from "./keyboard-shortcuts";

test.each([
  ["Ctrl Shift P", "Mod+Shift+P", true],
  ["Ctrl Shift p", "Mod+Shift+P", true],
  ["Meta n", "Mod+N", true],
  ["Ctrl Shift N", "Mod+N", false],
  ["Ctrl Alt p", "Mod+P", false],
  ["p", "Mod+P", false],
  ["Ctrl |", "Mod+\\", true],
  ["Ctrl Shift |", "Mod+\\", false],
  ["Ctrl `", "Mod+`", true],
  // Under Wayland, on keyboards of the USA, Japan (there it is "@"), France and Germany.
  ["Ctrl Unidentified", "Mod+`", true, "Backquote"],
  ["Ctrl Shift Unidentified", "Mod+`", false, "Backquote"],
  ["Ctrl Unidentified", "Mod+`", false, "BracketLeft"],
  ["Ctrl ²", "Mod+`", false, "Backquote"],
  ["Ctrl Dead", "Mod+`", false, "Backquote"],
  // Of Russia and Israel.
  ["Ctrl Shift З", "Mod+Shift+P", true, "KeyP"],
  ["Ctrl '", "Mod+W", true, "KeyW"],
  ["Ctrl ё", "Mod+`", true, "Backquote"],
  ["Ctrl ё", "Mod+\\", false, "Backquote"],
  // Of France (BÉPO) and Azerbaijan.
  ["Ctrl é", "Mod+W", false, "KeyW"],
  ["Ctrl Shift È", "Mod+Shift+T", false, "KeyT"],
  ["Ctrl ü", "Mod+W", false, "KeyW"],
  // Of Poland and Czechia.
  ["Ctrl AltGraph œ", "Mod+W", false, "KeyW"],
  ["Ctrl AltGraph \\", "Mod+\\", true, "KeyQ"],
])("%s pressed for %s: %s %s", (pressed, accelerator, expected, code = "") => {
  // The last word is the key itself and the words before it are the modifiers held.
  const keys = pressed.split(" ");
  // A letter's place also yields its keyCode: "KeyP" has "P" at index 3, so 80. Other places, and
  // rows without one, give 0.
  const event = {
    key: keys.at(-1) ?? "",
    code,
    keyCode: code.startsWith("Key") ? code.charCodeAt(3) : 0,
    ctrlKey: keys.includes("Ctrl"),
    metaKey: keys.includes("Meta"),
    shiftKey: keys.includes("Shift"),
    altKey: keys.includes("Alt"),
    // AltGraph has no flag of its own on a keyboard event. Whole words are compared, so "AltGraph"
    // does not set altKey above.
    getModifierState: (name: string) => keys.includes(name),
  };
  expect(matchMenuAccelerator(event, accelerator)).toBe(expected);
});

test("writes shortcuts as each system does", () => {
  expect(formatMenuShortcut("darwin", "Mod+Shift+P")).toBe("⌘⇧P");
  expect(formatMenuShortcut("linux", "Mod+Shift+P")).toBe("Ctrl+Shift+P");
  expect(formatMenuShortcut("win32", "Mod+\\")).toBe("Ctrl+\\");
});
