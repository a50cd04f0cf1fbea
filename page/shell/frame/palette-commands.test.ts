/*
 * Checks which palette entries are offered, and in which order, for a query and a state of the
 * window. Each case starts from an idle window and changes only what it is about, so an unexpected
 * title points to one rule.
 */
import { expect, test } from "vitest";
import { type CommandPaletteContext, filterCorvendexCommands } from "./palette-commands";

const IDLE: CommandPaletteContext = {
  menuBatch: {
    commandRunning: false,
    tabCount: 0,
    editable: false,
    selectionEmpty: true,
    undoDepth: 0,
    redoDepth: 0,
    closedStackSize: 0,
  },
  hasProject: false,
  taskRunning: false,
  splitGroupCount: 1,
  hasCommand: () => true,
};
/**
 * One editable tab with text selected, which lets Cut through.
 */
const TYPING = { ...IDLE.menuBatch, tabCount: 1, editable: true, selectionEmpty: false };

const titles = (query: string, change: Partial<CommandPaletteContext> = {}) =>
  filterCorvendexCommands(query, { ...IDLE, ...change }).map(({ title }) => title);

// An empty query matches every entry, so only the rules and the order are tested: Access, Chat,
// Editor, File, View, and titles by alphabet within each.
test("offers what can be done with nothing open, by category and title", () => {
  expect(titles("")).toEqual([
    "Project Security",
    "Unlock Keyring",
    "New Chat",
    "New File",
    "Go to File…",
    "New Window",
    "Open File…",
    "Open Folder…",
    "Settings…",
    "Browser",
    "Command Palette…",
    "Estate",
    "Toggle Agent Chat",
    "Toggle Chat History",
    "Toggle File Explorer",
    "Toggle Focus Editor",
    "Toggle Terminal",
  ]);
});

// Matches may lie inside a word: "cu" is found in "Security" and "Focus". With four groups "split"
// no longer offers the two commands that split, because that is the limit.
test.each<[string, string, Partial<CommandPaletteContext>, string[]]>([
  ["a query with a project", " GIT ", { hasProject: true }, ["Git: Status"]],
  ["the same query without one", "git", {}, []],
  ["a running command", "", { menuBatch: { ...TYPING, commandRunning: true } }, []],
  ["a running task", "task", { hasProject: true, taskRunning: true }, ["Cancel Running Task"]],
  ["a window without a browser", "brow", { hasCommand: (name) => name !== "browser" }, []],
  ["no running task", "task", { hasProject: true }, ["Run Task…"]],
  [
    "four groups",
    "split",
    { menuBatch: TYPING, splitGroupCount: 4 },
    ["Close Active Split", "Focus Next Split Group"],
  ],
  [
    "selected text",
    "cu",
    { menuBatch: TYPING },
    ["Project Security", "Cut", "Toggle Focus Editor"],
  ],
])("offers what fits %s", (_case, query, change, expected) => {
  expect(titles(query, change)).toEqual(expected);
});
