/*
 * Draws what surrounds the text for the active tab: the tab strip, the path, the two toggles, the
 * state in the status line and the screen for no open tab. A render reads tabs and preferences
 * anew from the editor area; only the broker lock and the path last drawn are remembered here.
 * Unsaved marks are read from the tabs, where the area's own render puts them, so they are as
 * fresh as its last run.
 */
import { showDirectionControls } from "../../common/text-direction";
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { conflictStatusMessage } from "../shell/error-texts";
import { icon } from "../shell/icons";
import type { EditorArea } from "./editor-area";
import { statusButton } from "./editor-status";
import { hasText, isEditable, isPreviewable } from "./preview-mode";
import type { EditorTab } from "./tab-list";
import type { createTabStrip } from "./tab-strip";

/** All that stands around the text and follows the active tab. */
export function createEditorChrome(
  area: EditorArea,
  strip: ReturnType<typeof createTabStrip>,
  onReload: () => void,
) {
  const parts = elements({
    crumb: "#editor-crumb",
    /** Switches the file overview. */
    previewToggle: "button#preview-toggle",
    /** Switches between the source and the rendered document. */
    markdownToggle: "button#markdown-toggle",
    empty: "#editor-empty",
    emptyDefault: "#editor-empty-default",
    unlock: "#editor-unlock",
    brokerLock: "#editor-broker-lock",
  });
  const { tabs, status, hooks } = area;
  const reload = statusButton("reload", "Reload from disk", "Reload from disk", onReload);
  let brokerLocked = false;
  let crumbShown = "";

  /** The project and the path, for a tooltip. */
  function location({ session: { identity }, readOnly }: EditorTab) {
    const names = readOnly
      ? [identity.name]
      : [hooks.projectName(identity.rootId), ...segments(identity.relativePath)];
    return showDirectionControls(names.join(" / "));
  }

  function renderCrumb(tab: EditorTab | undefined) {
    const labels = !tab
      ? []
      : tab.readOnly
        ? [tab.session.identity.name]
        : segments(tab.session.identity.relativePath);
    const title = tab ? location(tab) : "";
    // The title counts too, since it holds the project name: the same path in another project has
    // equal labels but still has to be drawn anew. Otherwise the elements are left alone.
    const shown = JSON.stringify([labels, title]);
    if (shown === crumbShown) return;
    crumbShown = shown;
    const { crumb } = parts;
    crumb.replaceChildren(
      ...labels.flatMap((label, index) => {
        // For "src/app/main.ts" this makes five elements: two folders, the file, and a chevron
        // before each label but the first.
        const isFile = index === labels.length - 1;
        const className = isFile ? "editor-crumb-file" : "editor-crumb-folder";
        return [
          ...(index > 0 ? [chevron()] : []),
          el("span", { className }, showDirectionControls(label)),
        ];
      }),
    );
    crumb.title = title;
    crumb.ariaLabel = tab ? "File location" : null;
  }

  function renderToggles(tab: EditorTab | undefined) {
    const { previewToggle, markdownToggle } = parts;
    const hasOverview = tab !== undefined && hasText(tab);
    setAvailable(previewToggle, hasOverview);
    previewToggle.ariaPressed = String(hasOverview && area.preferences.showMinimap);
    const canSwitch = tab !== undefined && isPreviewable(tab);
    setAvailable(markdownToggle, canSwitch);
    // Pressed means that the source is seen, while the title names the other side: "Source" as
    // long as the rendered document is shown.
    markdownToggle.ariaPressed = String(canSwitch && !tab.preview);
    const rendered = tab?.session.filePreview ? "Preview" : "Markdown";
    markdownToggle.title = canSwitch && tab.preview ? "Source" : rendered;
    markdownToggle.ariaLabel = markdownToggle.title;
  }

  // The first case that fits wins. A tab with unsaved text whose file has changed on disk shows
  // the conflict, not "Unsaved changes", and a read-only tab shows no conflict at all.
  function renderState(tab: EditorTab | undefined) {
    if (!tab || tab.diagram) status.clearState();
    else if (tab.browser) status.setState(tab.browser.grantStatus, "info");
    else if (tab.readOnly) status.setState(readOnlyStatus(tab), "readonly");
    else if (tab.conflict) {
      const message = conflictStatusMessage(tab.conflict, { canSave: isEditable(tab) });
      // A missing file can't be read again, so the button comes with "changed" alone.
      status.setState(message, "error", ...(tab.conflict === "changed" ? [reload] : []));
    } else if (tab.unsaved) status.setState("Unsaved changes", "unsaved");
    else status.clearState();
  }

  function render() {
    const tab = tabs.active;
    strip.render(tabs.all, tab, (each) => ({
      name: showDirectionControls(each.session.identity.name),
      tooltip: location(each),
      dirty: each.unsaved,
      isWebPage: each.browser !== undefined,
    }));
    renderCrumb(tab);
    renderToggles(tab);
    renderState(tab);
    status.setHasDocument(tab !== undefined);
    parts.empty.hidden = tab !== undefined;
    // While locked, the unlock part shows if no tab is open and the broker lock part if one is;
    // unlocked, both are hidden.
    parts.emptyDefault.hidden = brokerLocked;
    parts.unlock.hidden = !brokerLocked || tab !== undefined;
    parts.brokerLock.hidden = !brokerLocked || tab === undefined;
  }

  return {
    render,
    setBrokerLocked(locked: boolean) {
      brokerLocked = locked;
      // The lock is known only here, so no change in the tabs would bring it on screen.
      render();
    },
  };
}

function setAvailable(button: HTMLButtonElement, isAvailable: boolean) {
  button.hidden = button.disabled = !isAvailable;
}

function segments(relativePath: string) {
  // Empty pieces are dropped, so "a//b" gives two labels and a slash at either end adds none.
  return relativePath.split("/").filter(Boolean);
}

function chevron() {
  // Decoration only: screen readers pass over it and read the labels.
  const separator = el("span", { className: "editor-crumb-separator", ariaHidden: "true" });
  separator.append(icon("chevron"));
  return separator;
}

function readOnlyStatus({ session }: EditorTab) {
  const { rootId } = session.identity;
  // The roots "plan" and "diff" are named as they are, as in "Read-only plan"; other roots give
  // "Read-only file".
  return `Read-only ${rootId === "plan" || rootId === "diff" ? rootId : "file"}`;
}
