// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { FolderListing } from "../window-operations";
import { completeTypedPath } from "./typed-path";

const entry = (name: string, directory: boolean) => {
  return { name, directory, hidden: false, size: 0, modifiedMs: 0 };
};

test("completes what is typed with the first entry that is wanted, and Tab keeps it", async () => {
  const field = document.createElement("input");
  document.body.append(field);
  // Both names begin with "so" when case is ignored, so only the directory filter rules out the
  // earlier `source.txt`.
  const entries = [entry("source.txt", false), entry("Sources", true)];
  const listFolder = vi.fn(async (path: string): Promise<FolderListing> => {
    return { path, separator: "/", entries };
  });
  completeTypedPath(field, listFolder, ({ directory }) => directory);
  const type = (value: string) => {
    field.value = value;
    field.setSelectionRange(value.length, value.length);
    field.dispatchEvent(new InputEvent("input", { inputType: "insertText" }));
  };

  type("~");
  type("/home/");
  type("/home/so");
  // Only the missing "urces" is added, so the typed small "s" stays although the entry is called
  // `Sources`.
  await expect.poll(() => field.value).toBe("/home/sources");
  // "~" has no folder part and "/home/" no name to complete, so neither of them asks for a
  // listing.
  expect(listFolder.mock.calls).toEqual([["/home"]]);
  // "/home/so" is 8 characters long and the completed path 13.
  expect([field.selectionStart, field.selectionEnd]).toEqual([8, 13]);
  const tab = new KeyboardEvent("keydown", { key: "Tab", cancelable: true });
  field.dispatchEvent(tab);
  expect([field.selectionStart, tab.defaultPrevented]).toEqual([13, true]);
});
