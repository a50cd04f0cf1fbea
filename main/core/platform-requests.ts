/*
 * Answers the page's requests for the clipboard and for the editor's context menu. Payloads are
 * parsed before a handler sees them: a wrong overall shape throws, while a single bad menu entry
 * is merely dropped. The menu asks the clipboard as well, to decide whether pasting is possible.
 */
import {
  CLIPBOARD_READ_TEXT_CHANNEL,
  CLIPBOARD_WRITE_TEXT_CHANNEL,
  EDITOR_CONTEXT_MENU_CHANNEL,
} from "../../bridge/channels";
import { hasExactKeys, isPlainObject } from "../../common/checks";
import type { ContextMenuEntry, EditorContextMenuRequest } from "../../common/platform";
import type { Services } from "../services";
import { handle, ignored } from "./requests";

/** In UTF-16 units. */
const CLIPBOARD_TEXT_LIMIT = 2 * 1024 * 1024;

export function registerPlatformRequests({ desktop }: Services): void {
  handle(CLIPBOARD_READ_TEXT_CHANNEL, ignored, async () =>
    (await desktop.readClipboardText()).slice(0, CLIPBOARD_TEXT_LIMIT),
  );
  handle(CLIPBOARD_WRITE_TEXT_CHANNEL, parseClipboardText, desktop.writeClipboardText);
  handle(EDITOR_CONTEXT_MENU_CHANNEL, parseContextMenu, async ({ x, y, items }, { window }) => {
    if (!window) return null;
    // A clipboard that can't be read counts as empty, so the menu still opens, with paste
    // disabled.
    const canPaste = (await desktop.readClipboardText().catch(() => "")) !== "";
    // What the page said about `enabled` is overruled for the paste entry alone.
    const entries = items.map((item) =>
      item.type === "item" && item.id === "paste" ? { ...item, enabled: canPaste } : item,
    );
    return desktop.popupMenu(window, { x, y }, entries);
  });
}

/**
 * The text must be the only key and hold 1 to 2,097,152 units. A longer one is refused, whereas a
 * read cuts it to that length.
 */
function parseClipboardText(payload: unknown): string {
  if (hasExactKeys(payload, ["text"])) {
    const { text } = payload;
    if (typeof text === "string" && text !== "" && text.length <= CLIPBOARD_TEXT_LIMIT) return text;
  }
  throw new Error("Rejected clipboard request");
}

/** Entries that are no entries are left out. */
function parseContextMenu(payload: unknown): EditorContextMenuRequest {
  if (isPlainObject(payload)) {
    const { x, y, items } = payload;
    if (typeof x === "number" && typeof y === "number" && Array.isArray(items)) {
      return { x, y, items: items.flatMap(parseEntry) };
    }
  }
  throw new Error("Invalid editor context menu request");
}

/**
 * Returns a list of one or none, so that `flatMap` leaves out what doesn't fit. Entries are built
 * anew, and further keys of the page's object are not passed on.
 */
function parseEntry(entry: unknown): ContextMenuEntry[] {
  if (!isPlainObject(entry)) return [];
  const { type, id, label, enabled } = entry;
  if (type === "separator") return [{ type }];
  const isItem =
    type === "item" &&
    typeof id === "string" &&
    typeof label === "string" &&
    typeof enabled === "boolean";
  return isItem ? [{ type, id, label, enabled }] : [];
}
