/*
 * Finds file paths in rendered text, turns those that resolve to a file into links, and opens such
 * a file or shows a menu for it. While decorating, each linked element is stored with its file in
 * one weak map; the event handlers look the element up there, so no path is read back from the
 * page. Callers that only have a path go through the same lookup service first and then end in the
 * same open and menu code. Paths that lead to no file and actions that fail become notices.
 */
import type { ReportedPathResolution } from "../../common/reported-path";
import type { ReportedFileActions } from "../shell/changed-files";
import { el } from "../shell/element";
import type { InlineNoticeSpec } from "../shell/notices";
import { openPopupMenu } from "../shell/popup-menu";
import { type FilePlace, findPathCandidates, pathInCode } from "./path-mentions";
import { createReportedFiles, type ReportedFile, type ResolvePaths } from "./reported-files";

interface FilePathActionDeps {
  resolve: ResolvePaths;
  open(rootId: string, relativePath: string, name: string, place?: FilePlace): Promise<unknown>;
  copyPath(rootId: string, relativePath: string): Promise<unknown>;
  copyText(text: string): Promise<unknown>;
  reveal(rootId: string, relativePath: string): Promise<unknown>;
  notify(notice: InlineNoticeSpec): void;
  platform: "darwin" | "win32" | "linux";
}

/**
 * With `place` optional, a ReportedFile fits as well, so what `find` returns goes straight into
 * `open` and `showMenu`.
 */
type Target = Pick<ReportedFile, "rootId" | "relativePath" | "name"> & { place?: FilePlace };
type Point = { x: number; y: number };

const LINK_CLASS = "agent-file-link";
const LINK_TITLE = "Open in Editor. Right-click for more.";
/**
 * `closest` starts at the element itself, so a code element that is already a link is passed over
 * when `decorate` runs again.
 */
const NO_CODE = `pre, a, .diagram-host, .${LINK_CLASS}`;
/**
 * Holds `code` too: those elements are linked as a whole by the first loop of `decorate`, not
 * piece by piece.
 */
const NO_TEXT = `a, pre, code, button, input, textarea, .diagram-host, .${LINK_CLASS}`;
const MENU_WIDTH = 176;

const REVEAL_LABELS = {
  darwin: "Show in Finder",
  win32: "Show in Explorer",
  linux: "Show in File Manager",
};

export type FilePathActions = ReturnType<typeof createFilePathActions>;

/** Makes the files that agents name clickable, wherever they name them. */
export function createFilePathActions(deps: FilePathActionDeps) {
  const files = createReportedFiles(deps.resolve);
  const targets = new WeakMap<Element, Target>();

  /**
   * Turns the paths in rendered text into links, at once or as soon as their files are found. They are
   * looked for in the preferred project first.
   */
  function decorate(host: HTMLElement, preferRootId?: string): void {
    // Paths without an answer yet, each asked for once however often the text names it. A known
    // answer that is not a file is neither linked nor asked for again.
    const missing = new Set<string>();
    const fileFor = (path: string): ReportedFile | undefined => {
      const answer = files.known(path, preferRootId);
      if (!answer) missing.add(path);
      return answer?.status === "file" ? answer : undefined;
    };

    for (const code of host.querySelectorAll("code")) {
      const mention = code.closest(NO_CODE) ? undefined : pathInCode(code.textContent ?? "");
      const file = mention && fileFor(mention.path);
      if (file) markLink(code, file, mention.place);
    }
    for (const text of textsIn(host)) linkPaths(text, fileFor);

    if (missing.size === 0) return;
    const answers = [...missing].map((path) => files.ask(path, preferRootId));
    void Promise.all(answers).then(() => {
      // The message may have been redrawn while the answers were on their way, so only a host
      // still in the document gets another pass. Links from the first pass are left alone, as both
      // exclusion selectors name their class.
      if (host.isConnected) decorate(host, preferRootId);
    });
  }

  function linkPaths(text: Text, fileFor: (path: string) => ReportedFile | undefined) {
    const pieces: (string | HTMLElement)[] = [];
    // The end of the last link made. In "see src/a.ts now" the path runs from 4 to 12: the pieces
    // are "see " and the link, `at` becomes 12, and " now" is added at the end. A candidate
    // without a file is skipped without moving `at`, so it stays part of the plain text around it.
    let at = 0;
    for (const { start, end, path, place } of findPathCandidates(text.data)) {
      const file = fileFor(path);
      if (!file) continue;
      const link = el("span", {}, text.data.slice(start, end));
      markLink(link, file, place);
      pieces.push(text.data.slice(at, start), link);
      at = end;
    }
    // Still 0 when nothing was linked: the text node then stays in place untouched.
    if (at > 0) text.replaceWith(...pieces, text.data.slice(at));
  }

  // Serves whole code elements and new spans alike. Neither can take the focus by itself, so
  // `tabIndex` is what lets `onKeyDown` reach them.
  function markLink(element: HTMLElement, file: ReportedFile, place: FilePlace | undefined) {
    const { rootId, relativePath, name } = file;
    element.classList.add(LINK_CLASS);
    Object.assign(element, { role: "link", tabIndex: 0, title: LINK_TITLE });
    targets.set(element, { rootId, relativePath, name, ...(place && { place }) });
  }

  async function open({ rootId, relativePath, name, place }: Target) {
    await orTellMissing(name, () => deps.open(rootId, relativePath, name, place));
  }

  // Turns a rejection into a notice and never passes it on, which is why the event handlers can
  // drop the promise of `open` with `void`.
  async function orTellMissing(name: string, action: () => Promise<unknown>) {
    try {
      await action();
    } catch {
      deps.notify({ variant: "error", ...unresolvedNotice("missing", name) });
    }
  }

  async function find(path: string, preferRootId?: string): Promise<ReportedFile | undefined> {
    const answer = await files.find(path, preferRootId);
    if (answer.status === "file") return answer;
    // A folder or an ambiguous name did lead to something, so it is told as information; missing,
    // outside and invalid are errors.
    const variant = ["directory", "ambiguous"].includes(answer.status) ? "info" : "error";
    deps.notify({ variant, ...unresolvedNotice(answer.status, displayName(path)) });
    return undefined;
  }

  function showMenu({ x, y }: Point, target: Target, returnFocus?: HTMLElement) {
    const { rootId, relativePath, name } = target;
    openPopupMenu({
      label: `${name} actions`,
      x,
      y,
      width: MENU_WIDTH,
      // The async wrapper makes a promise of whatever the action returns. `open` catches its own
      // failure, so "Open in Editor" does not cause a second notice here.
      attempt: (action) => orTellMissing(name, async () => action()),
      returnFocus: () => returnFocus?.focus(),
      entries: [
        { label: "Open in Editor", run: () => open(target) },
        { label: "Copy Path", run: () => deps.copyPath(rootId, relativePath) },
        { label: "Copy Filename", run: () => deps.copyText(name) },
        { label: REVEAL_LABELS[deps.platform], run: () => deps.reveal(rootId, relativePath) },
      ],
    });
  }

  // The event may come from an element nested in the link, hence `closest`. The class alone is not
  // enough: an element that carries it but was never put into `targets` does not count as a link.
  function linkAt({ target }: Event) {
    const element =
      target instanceof Element ? target.closest<HTMLElement>(`.${LINK_CLASS}`) : null;
    const file = element && targets.get(element);
    return file ? { element, file } : undefined;
  }

  // Checked with `satisfies` instead of a declared return type, so FilePathActions keeps the exact
  // signatures, those of the extra methods included.
  return {
    decorate,
    async openReported(path: string, preferRootId?: string) {
      const file = await find(path, preferRootId);
      if (file) await open(file);
    },
    async menuForReported(
      point: Point,
      path: string,
      preferRootId?: string,
      returnFocus?: HTMLElement,
    ) {
      const file = await find(path, preferRootId);
      if (file) showMenu(point, file, returnFocus);
    },

    /** `onClick`, `onContextMenu` and `onKeyDown` answer whether the event was about a link to a file. */
    onClick(event: MouseEvent): boolean {
      const link = linkAt(event);
      // A text can be selected across a link.
      if (!link || event.button !== 0 || getSelection()?.toString()) return false;
      event.preventDefault();
      void open(link.file);
      return true;
    },
    onContextMenu(event: MouseEvent): boolean {
      const link = linkAt(event);
      if (!link) return false;
      event.preventDefault();
      showMenu({ x: event.clientX, y: event.clientY }, link.file, link.element);
      return true;
    },
    onKeyDown(event: KeyboardEvent): boolean {
      const link = linkAt(event);
      if (!link) return false;
      const { key, shiftKey } = event;
      // A span or code element gets no click from Enter or the space bar as a button would, so
      // both are handled here. Preventing the default below also keeps the space bar from
      // scrolling.
      if (key === "Enter" || key === " ") void open(link.file);
      else if (key === "ContextMenu" || (key === "F10" && shiftKey)) {
        // A key press has no pointer position, so the menu hangs from the link: with its left at
        // 100 and its bottom at 220, it opens at 108, 224.
        const { left, bottom } = link.element.getBoundingClientRect();
        showMenu({ x: left + 8, y: bottom + 4 }, link.file, link.element);
      } else return false;
      event.preventDefault();
      return true;
    },
  } satisfies ReportedFileActions & Record<string, unknown>;
}

/**
 * Gathers all nodes before any is changed, because `linkPaths` replaces nodes and the walker would
 * lose its position. Only text with a slash or backslash is taken: a bare file name in prose is
 * not looked up.
 */
function textsIn(host: HTMLElement): Text[] {
  const walker = document.createTreeWalker(host, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) {
    const text = walker.currentNode as Text;
    if (/[/\\]/.test(text.data) && !text.parentElement?.closest(NO_TEXT)) texts.push(text);
  }
  return texts;
}

/** The last piece of a path, short enough for a line. */
function displayName(path: string): string {
  // Empty pieces are skipped, so "src/app/" gives "app"; a path of slashes alone is shown as it
  // is. A longer name is cut to 77 characters and three dots, 80 in all.
  const name = path.split(/[/\\]+/).findLast(Boolean) ?? path;
  return name.length > 80 ? `${name.slice(0, 77)}...` : name;
}

function unresolvedNotice(
  status: Exclude<ReportedPathResolution["status"], "file">,
  name: string,
): Omit<InlineNoticeSpec, "variant"> {
  switch (status) {
    case "missing":
      return {
        title: `${name} was not found`,
        description: "It may have been moved, renamed or deleted.",
      };
    case "directory":
      return { title: `${name} is a folder`, description: "Only files open in the editor." };
    case "ambiguous":
      return {
        title: `More than one project has ${name}`,
        description: "Use its full path to open it.",
      };
    case "outside":
      return {
        title: `${name} is outside your open projects`,
        description: "Vantor only opens files inside a project folder.",
      };
    case "invalid":
      return { title: "That is not a file path Vantor can open" };
  }
}
