/*
 * Checks that of overlapping focus requests the one begun last wins, and that a rejected one
 * changes nothing.
 */
import { expect, test } from "vitest";
import { createProjectFocus } from "./project-focus";

test("a project on a slow disk does not take the focus from one that was chosen after it", async () => {
  let answer = (_path: string) => {};
  const slowDisk = new Promise<string>((resolve) => {
    answer = resolve;
  });
  const focus = createProjectFocus({
    projects: {
      loadProjects: async () => [{ id: "primary", path: "/slow", visible: true }],
      listProjects: async () => [],
      async resolveProjectPath({ rootId }) {
        if (rootId === "gone") throw new Error("Rejected path");
        return rootId === "primary" ? slowDisk : "/chosen";
      },
    },
  });
  const primary = focus.focusPrimary();
  await focus.focus("chosen");
  await expect(focus.focus("gone")).rejects.toThrow("Rejected path");
  // The primary request began as number 1 and is answered last. Number 2 has decided the focus by
  // then, so 1 is dropped as too late.
  answer("/slow");
  await primary;
  expect(focus.rootId()).toBe("chosen");
  await focus.focusPrimary();
  expect(focus.rootId()).toBe("primary");
});
