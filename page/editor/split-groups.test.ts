/*
 * Checks the split functions with single letters for tabs, which works because tabs are merely
 * compared with each other. The helpers split and closeAll feed each state into the next call and
 * collect the messages, so that a test can follow a whole series of steps.
 */
import { expect, test } from "vitest";
import {
  closeActiveSplit,
  type EditorSplitState,
  focusNextSplitGroup,
  initialEditorSplitState,
  secondaryTab,
  splitEditor,
  withoutClosedTab,
} from "./split-groups";

type State = EditorSplitState<string>;

/** Splits as often as there are directions and gives the messages back. */
function split(tabs: string, directions: ("right" | "down")[], start?: State) {
  let state: State = start ?? initialEditorSplitState();
  const messages = directions.map((direction) => {
    // The first letter stays the active tab; the others are taken as partners in their order.
    const outcome = splitEditor(state, direction === "down", tabs[0], [...tabs]);
    // A refused split gives no state, so the last good one is kept.
    state = outcome.state ?? state;
    return outcome.message;
  });
  return { state, messages };
}

function closeAll(state: State) {
  const messages: string[] = [];
  // Comes to an end because a close either lowers groupCount or resets it to 1.
  for (let left = state; left.groupCount > 1; ) {
    const outcome = closeActiveSplit(left);
    messages.push(outcome.message);
    left = outcome.state;
  }
  return messages;
}

test("four tabs fill four groups and a fifth is refused", () => {
  const { state, messages } = split("abcd", ["right", "right", "right", "right"]);
  expect(messages).toEqual([
    "Split right (2 groups)",
    "Editor groups: 3/4 — secondary shows group 3",
    "Editor groups: 4/4 — secondary shows group 4",
    "Maximum of 4 editor groups — close a split to add another.",
  ]);
  expect(state).toMatchObject({ groupTabs: ["a", "b", "c", "d"], secondarySlot: 3 });
  expect(closeAll(state)).toEqual(["Editor groups: 3/4", "Editor groups: 2/4", "Split closed"]);
});

test("without a further tab a split still counts as a group", () => {
  expect(split("a", ["right"]).state.groupTabs).toEqual(["a", "a"]);
  // The second split finds no tab besides a and b: groupCount rises to 3 while groupTabs stays at
  // two. With just two tabs to show, a single close then ends the whole split.
  const { state, messages } = split("ab", ["down", "right"]);
  expect(messages[1]).toBe("Editor groups: 3/4 — secondary shows group 2");
  expect(state.horizontal).toBe(true);
  expect(closeAll(state)).toEqual(["Split closed"]);
});

test("the secondary pane keeps its tab when that of a group before it is closed", () => {
  const { state } = split("abcd", ["right", "right", "right"]);
  // Slot 2 of a, b, c, d is c. Once b is gone the groups are a, c, d, so the slot has to drop to 1
  // to stay on c.
  const showsC = { ...state, secondarySlot: 2 };
  expect(secondaryTab(withoutClosedTab(showsC, "b", "a"))).toBe("c");
});

test("the next group takes its turn in the secondary pane", () => {
  const { state } = split("abc", ["right", "right"]);
  const next = focusNextSplitGroup(state);
  // Slot 2 is the last of three, so the next is 1: slot 0 belongs to the primary pane and is
  // passed over.
  expect([state, next, focusNextSplitGroup(next)].map(secondaryTab)).toEqual(["c", "b", "c"]);
});

test.each([
  ["the primary one", "ac", "a", "b", ["b", "c"]],
  ["the only other one", "ac", "c", "a", []],
  ["the last one of all", "aa", "a", undefined, []],
])(
  "closing the tab of %s leaves the others where they are",
  (_case, groups, closed, active, left) => {
    const state = { ...initialEditorSplitState<string>(), groupCount: 2, groupTabs: [...groups] };
    expect(withoutClosedTab(state, closed, active).groupTabs).toEqual(left);
  },
);
