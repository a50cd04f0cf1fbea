import { writeFile } from "node:fs/promises";
import type { ContextMenuEntry } from "../common/platform";
import type { BrowserSession } from "./browser-connection";
import type { TabHistory } from "./tab-history";
import type { TabReport } from "./tab-reports";
import type { WindowUi } from "./window-ui";

interface TabMenuInput {
  session: BrowserSession;
  ui: WindowUi;
  /** Where in the window the mouse is. */
  pointer(): Promise<{ x: number; y: number }>;
  provideClipboard(): Promise<void>;
  openLink(url: string): void;
  history: TabHistory;
  reload(): void;
  openDevTools: (() => void) | undefined;
}

const SEPARATOR: ContextMenuEntry = { type: "separator" };
const item = (id: string, label: string, enabled = true): ContextMenuEntry => ({
  type: "item",
  id,
  label,
  enabled,
});

/** The menu of a right click, and what the browser's print window is for. */
export function createTabMenu(input: TabMenuInput) {
  const { session, ui } = input;
  let isPrinting = false;

  /** As if the user had pressed the keys for it, whatever these are here. */
  const edit = (command: string) =>
    session.tell("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command] });

  async function open({ link, isSelected, isEditable }: Extract<TabReport, { kind: "menu" }>) {
    const actions: Record<string, () => unknown> = {
      openLink: () => input.openLink(link),
      copyLink: () => ui.writeText(link),
      cut: () => edit("cut"),
      copy: () => edit("copy"),
      paste: async () => {
        await input.provideClipboard();
        edit("paste");
      },
      selectAll: () => edit("selectAll"),
      back: input.history.goBack,
      forward: input.history.goForward,
      reload: input.reload,
      print,
      inspect: () => input.openDevTools?.(),
    };
    const entries = [
      ...(link
        ? [item("openLink", "Open Link in New Tab"), item("copyLink", "Copy Link Address")]
        : []),
      ...(link && (isSelected || isEditable) ? [SEPARATOR] : []),
      ...(isEditable ? [item("cut", "Cut", isSelected)] : []),
      ...(isEditable || isSelected ? [item("copy", "Copy", isSelected)] : []),
      ...(isEditable ? [item("paste", "Paste"), item("selectAll", "Select All")] : []),
      ...(link || isSelected || isEditable ? [] : await pageEntries()),
      ...(input.openDevTools ? [SEPARATOR, item("inspect", "Developer Tools")] : []),
    ];
    const chosen = await ui.menu(await input.pointer(), entries);
    if (chosen !== null) await actions[chosen]?.();
  }

  async function pageEntries() {
    const { previous, next } = await input.history.look();
    return [
      item("back", "Back", previous !== undefined),
      item("forward", "Forward", next !== undefined),
      item("reload", "Reload"),
      SEPARATOR,
      item("selectAll", "Select All"),
      item("print", "Save as PDF…"),
    ];
  }

  /** There is no printer here: the file can be printed by whatever shows it. */
  async function print() {
    // Making the file tells the page of a print as well.
    if (isPrinting) return;
    isPrinting = true;
    try {
      const { result } = await session.send("Runtime.evaluate", { expression: "document.title" });
      const name = String(result.value || "Page").replaceAll(/[\\/:*?"<>|]/g, " ");
      const [file] = await ui.chooseFiles({
        kind: "save",
        title: "Save as PDF",
        button: "Save",
        name: `${name.slice(0, 100).trim()}.pdf`,
        filters: [{ name: "PDF", extensions: ["pdf"] }],
        multiple: false,
        showHidden: false,
      });
      if (file === undefined) return;
      const { data } = await session.send("Page.printToPDF", { printBackground: true });
      await writeFile(file, Buffer.from(data, "base64"));
    } finally {
      isPrinting = false;
    }
  }

  return { open, print };
}
