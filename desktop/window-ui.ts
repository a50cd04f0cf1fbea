import { homedir } from "node:os";
import { dirname } from "node:path";
import type { ContextMenuEntry } from "../common/platform";
import type { BrowserSession } from "./browser-connection";
import { listFolder, usualPlaces } from "./folder-listing";
import type { ClipboardContent } from "./layer-operations";
import { createPageWorld } from "./page-world";
import type { FileDialogRequest, WindowOperations, WorkArea } from "./window-operations";

export type FileQuestion = Omit<FileDialogRequest, "folder" | "places"> & {
  /** Without it, the dialog opens where the last file was chosen. */
  folder?: string;
};

export interface WindowUi {
  menu(position: { x: number; y: number }, entries: ContextMenuEntry[]): Promise<string | null>;
  /** Absolute paths; none when the user cancels or the page goes away. */
  chooseFiles(question: FileQuestion): Promise<string[]>;
  /** Settles whatever is open as cancelled. */
  cancel(): void;
  workAreas(): Promise<WorkArea[]>;
  readText(): Promise<string>;
  writeText(text: string): Promise<void>;
  readImage(): Promise<Uint8Array | undefined>;
  /** In every form that it was copied in. */
  readClipboard(): Promise<ClipboardContent>;
  writeClipboard(content: ClipboardContent): Promise<void>;
  screenLocked(): Promise<void>;
}

/** The page's scripts have no way into this world. */
const WORLD = "vantor-window";

/** The next file dialog begins where the last one ended. */
let lastFolder = homedir();

export function createWindowUi(
  session: BrowserSession,
  script: Promise<string>,
  mainFrameId: string,
): WindowUi {
  const { call, isOpen } = createPageWorld<WindowOperations>({
    session,
    mainFrameId,
    script,
    name: WORLD,
    global: "vantorWindow",
  });
  session.tell("Runtime.addBinding", { name: "vantorListFolder", executionContextName: WORLD });
  session.on("Runtime.bindingCalled", async ({ name, payload }) => {
    if (name !== "vantorListFolder") return;
    const at = payload.indexOf(" ");
    const listing = await listFolder(payload.slice(at + 1));
    await call("listed", Number(payload.slice(0, at)), listing).catch(() => undefined);
  });

  /** The clipboard opens only to a page that has the focus, or believes that it has. */
  async function withFocus<T>(useClipboard: () => Promise<T>): Promise<T> {
    try {
      return await useClipboard();
    } catch {
      await session.send("Emulation.setFocusEmulationEnabled", { enabled: true });
      return await useClipboard();
    } finally {
      session.tell("Emulation.setFocusEmulationEnabled", { enabled: false });
    }
  }

  return {
    menu: (position, entries) => call("menu", { ...position, entries }).catch(() => null),
    async chooseFiles(question) {
      const request = { folder: lastFolder, ...question, places: await usualPlaces() };
      const paths = await call("files", request).catch(() => []);
      const [first] = paths;
      if (first !== undefined) lastFolder = dirname(first);
      return paths;
    },
    cancel() {
      if (isOpen()) void call("cancel").catch(() => undefined);
    },
    workAreas: () => call("workAreas"),
    screenLocked: () => call("screenLocked"),
    readText: () => withFocus(() => call("readText")),
    writeText: (text) => withFocus(() => call("writeText", text)),
    readClipboard: () => withFocus(() => call("read")),
    writeClipboard: (content) => withFocus(() => call("write", content)),
    async readImage() {
      const image = await withFocus(() => call("readImage"));
      return image === null ? undefined : Buffer.from(image, "base64");
    },
  };
}
