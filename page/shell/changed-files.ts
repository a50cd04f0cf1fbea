import { el } from "./element";

/** Opens files that an agent named, wherever they turn out to lie. */
export interface ReportedFileActions {
  openReported(path: string, preferRootId?: string): unknown;
  menuForReported(
    point: { x: number; y: number },
    path: string,
    preferRootId?: string,
    returnFocus?: HTMLElement,
  ): unknown;
}

/** One entry for each path: a button that opens it, or plain text where nothing can. */
export function changedFileEntries(
  paths: readonly string[],
  actions: ReportedFileActions | undefined,
  rootId?: string,
): HTMLElement[] {
  return paths.map((path) => {
    const text = el("bdi", { dir: "ltr" }, path);
    if (!actions) return el("span", { className: "changed-file truncate" }, text);
    const button = el(
      "button",
      {
        type: "button",
        value: path,
        className: "quiet changed-file truncate",
        title: "Open in Editor. Right-click for more.",
        onclick: (event) => {
          event.stopPropagation();
          actions.openReported(path, rootId);
        },
      },
      text,
    );
    button.addEventListener("contextmenu", (event) => {
      event.preventDefault();
      event.stopPropagation();
      const { clientX: x, clientY: y } = event;
      actions.menuForReported({ x, y }, path, rootId, button);
    });
    return button;
  });
}
