import { expect, test, vi } from "vitest";
import type { DesktopWindow } from "../../desktop/desktop";
import { createOpenDocuments, type DocumentFollower } from "./open-documents";

const document = { rootId: "root", relativePath: "src/a.ts" };

/** A page in a window, and what happens when it goes away. */
function openPage(pageId: number) {
  const gone: (() => void)[] = [];
  const window = { pageId, onPageDestroyed: (listener) => gone.push(listener) } as Pick<
    DesktopWindow,
    "pageId" | "onPageDestroyed"
  > as DesktopWindow;
  const leave = () => {
    for (const listener of gone) listener();
  };
  return { pageId, window, leave };
}

test("a document is closed when the last page that had it open closes it or is gone", () => {
  const told: string[] = [];
  const follower: DocumentFollower = {
    opened: (_document, text) => told.push(`opened ${text}`),
    changed: vi.fn(),
    saved: vi.fn(),
    closed: ({ relativePath }) => told.push(`closed ${relativePath}`),
  };
  // Parsing "no" throws. This follower comes first, so the other one hears of anything only if the
  // error is caught for each follower on its own.
  const failing = { ...follower, opened: () => JSON.parse("no"), closed: vi.fn() };
  vi.spyOn(console, "error").mockReturnValue();
  const documents = createOpenDocuments([failing, follower]);
  const [first, second] = [openPage(1), openPage(2)];

  documents.opened(first, document, "one");
  documents.opened(second, document, "two");
  documents.closed(first, document);
  // Closing twice must not count for the second page, which still has the document open.
  documents.closed(first, document);
  expect(told).toEqual(["opened one", "opened two"]);
  second.leave();
  // By now the document is no longer known, so leaving again tells nothing and "closed" appears
  // once.
  second.leave();
  expect(told.slice(2)).toEqual(["closed src/a.ts"]);
});

test("one text of a document is told: the unsaved one, or that of the page that asks", () => {
  const told: string[] = [];
  const tell = (_document: unknown, text: string) => void told.push(text);
  const documents = createOpenDocuments([
    { opened: tell, changed: tell, saved: vi.fn(), closed: vi.fn() },
  ]);
  const [first, second] = [openPage(1), openPage(2)];
  const toldBy = (act: () => void) => {
    // The same array is emptied and reused, so each result has to be compared before the next
    // call.
    told.length = 0;
    act();
    return told;
  };

  documents.opened(first, document, "disk");
  documents.changed(first, document, "typed");
  // The second page has read "disk", but the first has unsaved text, and that one wins.
  expect(toldBy(() => documents.opened(second, document, "disk"))).toEqual(["typed"]);
  // Using a document tells the page's own text, even while another page has an unsaved one.
  expect(toldBy(() => documents.used(second, document))).toEqual(["disk"]);
  expect(toldBy(() => documents.used(first, document))).toEqual(["typed"]);
  documents.saved(first, document);
  // Saving has left no unsaved text, so the page that was noted last decides.
  expect(toldBy(() => documents.opened(second, document, "newer"))).toEqual(["newer"]);
  documents.changed(first, document, "given up");
  // The unsaved text goes away with its page, and followers are set back to what the second page
  // has.
  expect(toldBy(() => documents.closed(first, document))).toEqual(["newer"]);
});
