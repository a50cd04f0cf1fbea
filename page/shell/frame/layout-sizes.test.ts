/*
 * Checks that panel widths are cut down to what the window can hold, that fitting twice changes
 * nothing more, and that the agent and the chats share a fixed total within their limits.
 */
import { expect, test } from "vitest";
import { clampShell, defaultShell, type ShellLayout } from "../../../common/shell-layout";
import { fitShellToViewport, resizeAgentChatsPair } from "./layout-sizes";

const NO_AGENT = { agentVisible: false };
const FOCUSED = { focusEditor: true };

// At 1366 pixels three resizers of 4 and the editor's 320 leave 1034, so the agent gets 1034 - 300
// - 300 = 434. At 960 all three panels stop at their smallest widths, and the editor is left with
// less than 320.
test.each<[number, Partial<ShellLayout>, number, number, number]>([
  [1920, {}, 300, 440, 300],
  [1366, {}, 300, 434, 300],
  [1200, {}, 288, 280, 300],
  [960, {}, 180, 280, 240],
  [800, NO_AGENT, 180, 440, 292],
  [960, FOCUSED, 300, 440, 300],
  [3000, { agentWidth: 2000 }, 300, 2000, 300],
])("fits a window of %i pixels with %j", (innerWidth, change, sidebar, agent, chats) => {
  const fitted = fitShellToViewport({ ...defaultShell, ...change }, innerWidth);
  expect([fitted.sidebarWidth, fitted.agentWidth, fitted.chatsWidth]).toEqual([
    sidebar,
    agent,
    chats,
  ]);
});

test("leaves a layout that fits as it is", () => {
  for (let run = 0; run < 500; run += 1) {
    const size = () => Math.random() * 2200;
    const flag = () => Math.random() < 0.7;
    const layout = clampShell({
      sidebarWidth: size(),
      agentWidth: size(),
      chatsWidth: size(),
      sidebarVisible: flag(),
      agentVisible: flag(),
      chatsVisible: flag(),
    });
    const innerWidth = 600 + Math.round(size());
    const fitted = fitShellToViewport(layout, innerWidth);
    // The message carries the random input, without which a failure could not be repeated.
    expect(
      fitShellToViewport(fitted, innerWidth),
      `${innerWidth} ${JSON.stringify(layout)}`,
    ).toEqual(fitted);
  }
});

// In the last row the chats keep their 240 and the agent takes the remaining 160, although that is
// below its usual minimum of 280.
test.each([
  [740, 600, 500, 240],
  [740, 100, 280, 460],
  [740, 441.5, 442, 298],
  [2400, 2300, 2000, 400],
  [400, 300, 160, 240],
])("shares %i pixels when the agent wants %d", (total, desired, agentWidth, chatsWidth) => {
  expect(resizeAgentChatsPair(total, desired)).toEqual({ agentWidth, chatsWidth });
});
