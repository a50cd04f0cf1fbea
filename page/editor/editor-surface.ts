/*
 * Brings the editor's regions in line with the active tab, and is run anew through render whenever
 * that may have changed. Source and preview exclude each other, and the minimap depends on the
 * source's last measured width. That width comes from a resize observer, which redraws the minimap
 * by itself.
 */
import { elements } from "../shell/elements";
import type { DocumentPreview } from "./document-preview";
import type { EditorArea } from "./editor-area";
import { minimapSurfaceVisible, type mountMinimap } from "./minimap";
import { isRendered } from "./preview-mode";
import type { EditorTab } from "./tab-list";

/** Shows the active tab as a text with its overview, as a rendered document or as a diagram. */
export function createEditorSurface(
  area: EditorArea,
  minimap: ReturnType<typeof mountMinimap>,
  preview: DocumentPreview,
) {
  const { source, splitRoot, divider, secondaryPane } = elements({
    source: "#editor-source",
    splitRoot: "#editor-split-root",
    divider: "#editor-split-divider",
    secondaryPane: "#editor-pane-secondary",
  });
  // Stays 0 until the observer has first measured the visible source.
  let width = 0;
  let showsSource = false;

  function render() {
    const tab = area.tabs.active;
    showsSource = tab !== undefined && !isRendered(tab);
    source.hidden = !showsSource;
    area.panes.primary.host.hidden = tab === undefined;
    renderSplit();
    renderMinimap(tab);
    // Undefined goes to the preview in two cases: the tab is shown as source, or there is no tab.
    preview.show(showsSource ? undefined : tab);
  }

  function renderSplit() {
    const { groupCount, horizontal } = area.split;
    const isSplit = groupCount > 1;
    // With two groups, horizontal gives "column" and otherwise "row"; a single group gives "none"
    // whatever the direction.
    splitRoot.dataset.orientation = isSplit ? (horizontal ? "column" : "row") : "none";
    divider.hidden = !isSplit;
    secondaryPane.hidden = !isSplit;
  }

  function renderMinimap(tab: EditorTab | undefined) {
    if (!tab) minimap.clear();
    else if (minimapSurfaceVisible(area.preferences.showMinimap, width, !showsSource)) {
      const { identity, current } = tab.session;
      const { rootId, relativePath, name } = identity;
      // The root is part of the key because two roots can hold the same relative path.
      minimap.show({ key: `${rootId}/${relativePath}`, name, doc: current.doc });
    } else minimap.hide();
  }

  new ResizeObserver(() => {
    // Hidden it has no width, and none is asked for.
    if (!showsSource) return;
    width = source.clientWidth;
    renderMinimap(area.tabs.active);
  }).observe(source);

  return { render };
}
