import { expect, test, vi } from "vitest";
import { DOCUMENT_CHANGE_LIMIT } from "../../common/documents";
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
