import { expect, test, vi } from "vitest";
import type { AgentStatus } from "../../common/agent-status";
import { DOCUMENT_CHANGE_LIMIT } from "../../common/documents";
import type { Panels } from "./panels";
import { createWorkspace } from "./workspace";

test("of several edits the newest is told, and no text that nobody would take", () => {
  vi.useFakeTimers();
  const change = vi.fn(async () => undefined);
  vi.stubGlobal("vantor", { documents: { change } });
  const { noteEdit } = createWorkspace({});
  const edited = (text: string) => ({ rootId: "harbour", relativePath: "a.txt", text });
  for (const text of ["a", "ab"]) noteEdit(edited(text));
  vi.runAllTimers();
  noteEdit(edited("a".repeat(DOCUMENT_CHANGE_LIMIT + 1)));
  vi.runAllTimers();
  expect(change.mock.calls).toEqual([[edited("ab")]]);
});

test("the outline follows an edit that a language server was told of early", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("vantor", {
    documents: { change: async () => undefined },
    projects: { noteEditor: () => Promise.reject(new Error()) },
  });
  const show = vi.fn();
  const editor = { activeText: () => "text" } as Panels["editor"];
  const workspace = createWorkspace({ outline: { show }, editor } as Panels);
  const document = { rootId: "harbour", relativePath: "a.ts" };
  workspace.showDocument(document);
  show.mockClear();
  workspace.noteEdit({ ...document, text: "text" });
  await workspace.tellPendingEdit(document);
  vi.runAllTimers();
  expect(show).toHaveBeenCalledTimes(1);
});

test("a terminal that is opened right after a project was chosen starts there", async () => {
  const { followFocus, chosenProjectId } = createWorkspace({});
  const answer = (focusedRootId: string) => Promise.resolve({ focusedRootId } as AgentStatus);
  void followFocus(answer("harbour"));
  expect(await chosenProjectId()).toBe("harbour");
  void followFocus(Promise.reject(new Error("Unknown project")));
  expect(await chosenProjectId()).toBe("harbour");
});

test("a window stays with its project while the user works on another one in the next window", async () => {
  // One for all windows, as in the main process.
  let focusedRootId = "harbour";
  let isDiskSilent = true;
  const status = async () => ({ focusedRootId }) as AgentStatus;
  vi.stubGlobal("vantor", {
    agent: {
      async focusGrant({ rootId }: { rootId: string }) {
        await status();
        if (isDiskSilent) throw new Error("The disk does not answer");
        focusedRootId = rootId;
        return status();
      },
    },
    projects: { noteEditor: status },
  });
  let isInFront = true;
  vi.stubGlobal("window", { document: { hasFocus: () => isInFront } });
  const { followFocus, resumeFocus, showDocument, chosenProjectId } = createWorkspace({});
  await followFocus(status());

  isInFront = false;
  focusedRootId = "lighthouse";
  showDocument(null);
  expect(await chosenProjectId()).toBe("harbour");

  isInFront = true;
  resumeFocus();
  showDocument(null);
  expect([await chosenProjectId(), focusedRootId]).toEqual(["harbour", "lighthouse"]);
  isDiskSilent = false;
  resumeFocus();
  showDocument(null);
  expect([await chosenProjectId(), focusedRootId]).toEqual(["harbour", "harbour"]);
});
