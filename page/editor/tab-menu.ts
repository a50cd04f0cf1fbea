/*
 * Opens the menu of a tab and carries out what is chosen there. Closing goes through closeTargets,
 * which works out the tabs, and then closeTabs. The file actions go through onFile, whose answer
 * runOnFile turns into a success or an error in the status line.
 */
import { openPopupMenu } from "../shell/popup-menu";
import type { CloseCommands } from "./close-commands";
import type { EditorArea } from "./editor-area";
import { type EditorTab, tabKindOf } from "./tab-list";

type CloseAction = "close" | "close-others" | "close-right" | "close-all";

/** The tabs that go, in the order of the strip. */
function closeTargets<Tab>(tabs: readonly Tab[], clicked: Tab, action: CloseAction): Tab[] {
  const at = tabs.indexOf(clicked);
  // Comes before the check of the index, as it does not depend on the clicked tab.
  if (action === "close-all") return [...tabs];
  // Without this, a tab that is no longer in the list would have index -1, and "close-right" would
  // slice from 0 and take all tabs.
  if (at < 0) return [];
  if (action === "close") return [clicked];
  // For a, b, c with b clicked this gives c, while "close-others" gives a and c.
  if (action === "close-right") return tabs.slice(at + 1);
  return tabs.filter((tab) => tab !== clicked);
}

export function createTabMenu(area: EditorArea, { closeTabs }: CloseCommands) {
  const { tabs, status } = area;
  let closing = false;

  async function close(clicked: EditorTab, action: CloseAction) {
    // A close that comes while another is still awaited is dropped, not queued. The flag is shared
    // by the menus of all tabs.
    if (closing) return;
    closing = true;
    try {
      await closeTabs(closeTargets(tabs.all, clicked, action));
    } finally {
      // Reset after a failure too; otherwise no later close from a menu would get past the check.
      closing = false;
    }
  }

  /** Answers what is to be told; nothing when the result speaks for itself. */
  async function onFile({ session }: EditorTab, action: "copy-path" | "reveal" | "copy-filename") {
    const { rootId, relativePath, name } = session.identity;
    // Needs the name alone, so it is answered without asking for the state of the file on disk.
    if (action === "copy-filename") {
      await vantor.clipboard.writeText(name);
      return { done: `Copied ${name}` };
    }
    const { status: found } = await vantor.documents.pathAction({ rootId, relativePath, action });
    if (action === "reveal") {
      return found === "missing"
        ? { problem: `${name} is no longer on disk, so there is nothing to show` }
        : {};
    }
    // The path counts as copied in both cases; a missing file merely changes what is told.
    return found === "missing"
      ? { problem: `Copied the path, but ${name} is no longer on disk` }
      : { done: `Copied the path of ${name}` };
  }

  async function runOnFile(tab: EditorTab, action: Parameters<typeof onFile>[1]) {
    const { name } = tab.session.identity;
    area.focus();
    // A rejected clipboard or path call becomes a problem to tell and goes no further.
    const told: { done?: string; problem?: string } = await onFile(tab, action).catch(() => ({
      problem: `Could not do that for ${name}`,
    }));
    // At most one of the two is set. After a successful reveal neither is, and the status line is
    // left alone.
    if (told.done) status.setFeedback(told.done, "success", 2500);
    if (told.problem) status.setFeedback(told.problem, "error", 4000);
  }

  return function openTabMenu(
    tab: EditorTab,
    point: { x: number; y: number },
    opener: HTMLElement,
  ) {
    // Which entries are enabled is settled once, on opening. closeTargets reads tabs.all again
    // when an entry runs, so it works on the tabs that are open by then.
    const { all } = tabs;
    // Files of knowledge folders have no path that the user could be given.
    const isFile = tabKindOf(tab) === "file" && !tab.readOnly;
    openPopupMenu({
      ...point,
      label: `${tab.session.identity.name} tab actions`,
      attempt: area.run,
      width: 204,
      returnFocus: () => opener.focus(),
      entries: [
        { label: "Close", run: () => close(tab, "close") },
        {
          label: "Close Others",
          enabled: all.length > 1,
          run: () => close(tab, "close-others"),
        },
        {
          label: "Close Tabs to the Right",
          enabled: tab !== all.at(-1),
          run: () => close(tab, "close-right"),
        },
        { label: "Close All", run: () => close(tab, "close-all") },
        "separator",
        { label: "Copy Path", enabled: isFile, run: () => runOnFile(tab, "copy-path") },
        { label: "Copy Filename", enabled: isFile, run: () => runOnFile(tab, "copy-filename") },
        { label: revealLabel(), enabled: isFile, run: () => runOnFile(tab, "reveal") },
      ],
    });
  };
}

function revealLabel() {
  const platform = navigator.platform.toLowerCase();
  // "MacIntel" gives Finder, "Win32" Explorer and "Linux x86_64" the File Manager. The ^ binds to
  // mac alone; the other two may stand anywhere.
  if (/^mac|iphone|ipad/.test(platform)) return "Show in Finder";
  return platform.startsWith("win") ? "Show in Explorer" : "Show in File Manager";
}
