/*
 * Publishes the window's operations as one global object, `vantorWindow`. Folder listings take a
 * round trip: a numbered question goes out through `vantorListFolder`, and a later call of
 * `listed` with that number settles the waiting promise. A menu or file dialog leaves its closing
 * function in a shared set while it is open, which is how `cancel` reaches it.
 */
import type { FolderListing, WindowOperations } from "../window-operations";
import { clipboard } from "./clipboard";
import { showFileDialog } from "./file-dialog";
import { showMenu } from "./popup-menu";

/*
 * Menus, file dialogs, the clipboard and the lock screen. Runs in a world of its own beside the
 * page's: the page can neither see nor answer them.
 */
declare function vantorListFolder(question: string): void;

/** Not in the standard types yet. */
declare function getScreenDetails(): Promise<{
  screens: {
    left: number;
    top: number;
    width: number;
    height: number;
    availLeft: number;
    availTop: number;
    availWidth: number;
    availHeight: number;
  }[];
}>;

declare class IdleDetector extends EventTarget {
  readonly screenState: "locked" | "unlocked" | null;
  start(options: { signal: AbortSignal }): Promise<void>;
}

const open = new Set<() => void>();
const listings = new Map<number, (listing: FolderListing) => void>();
let lastId = 0;

/**
 * The id ends at the first space, so a path may contain spaces itself: the first question about
 * /home is `1 /home`.
 */
function listFolder(path: string): Promise<FolderListing> {
  return new Promise((resolve) => {
    lastId += 1;
    listings.set(lastId, resolve);
    vantorListFolder(`${lastId} ${path}`);
  });
}

async function whileOpen<T>(show: (onOpen: (close: () => void) => void) => Promise<T>): Promise<T> {
  let opened: (() => void) | undefined;
  const answer = await show((close) => {
    opened = close;
    open.add(close);
  });
  if (opened) open.delete(opened);
  return answer;
}

const operations: WindowOperations = {
  ...clipboard,
  menu: (request) => whileOpen((onOpen) => showMenu(request, onOpen)),
  files: (request) => whileOpen((onOpen) => showFileDialog(request, listFolder, onOpen)),
  // An id is good for one answer; an unknown or repeated one does nothing.
  listed(id, listing) {
    listings.get(id)?.(listing);
    listings.delete(id);
  },
  async workAreas() {
    const { screens } = await getScreenDetails();
    return screens.map((screen) => ({
      width: screen.availWidth,
      height: screen.availHeight,
      x: screen.availLeft,
      y: screen.availTop,
      display: { width: screen.width, height: screen.height, x: screen.left, y: screen.top },
    }));
  },
  async screenLocked() {
    const detector = new IdleDetector();
    const stop = new AbortController();
    await detector.start({ signal: stop.signal });
    await new Promise<void>((resolve) => {
      // The event also comes when the user turns idle or active, so the screen's state has to be
      // checked.
      detector.addEventListener("change", () => {
        if (detector.screenState === "locked") resolve();
      });
    });
    // Without this the detector would go on watching after the answer.
    stop.abort();
  },
  cancel() {
    for (const close of open) close();
  },
};

Object.assign(globalThis, { vantorWindow: operations });
