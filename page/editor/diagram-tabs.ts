/*
 * Shows a diagram in a read-only tab of its own and follows links from the active tab. A diagram
 * has no place in a project, so its tab remembers the document it was opened from, and its links
 * are resolved against that `opener`. `openDiagramTab` records it, and `followLink` reads it back
 * through `documentOfLinks`.
 */
import { DIAGRAM_SOURCE_LIMIT } from "../markdown/diagram-source";
import { isSafeDiagramLink } from "../markdown/safe-links";
import { fileNameOf, sessionFromOpen } from "./document-session";
import type { EditorArea } from "./editor-area";
import type { OpenCommands } from "./open-commands";
import { NO_REVISION } from "./read-only-tabs";

/** Stands for a document where a link to the web has none: the main process wants to be told one. */
const NO_DOCUMENT = {
  rootId: "11111111-1111-4111-8111-111111111111",
  fromRelativePath: "diagram.md",
};

/** "Diagram: Sales", however the title was written. */
function diagramTabLabel(title: string): string {
  // The first trim lets the anchored pattern match: " diagram:  Sales" becomes "Sales". A title of
  // just "Diagram:" leaves nothing and gets the label "Diagram: Diagram".
  const name = title
    .trim()
    .replace(/^diagram:\s*/i, "")
    .trim();
  return `Diagram: ${name || "Diagram"}`;
}

/** Diagrams in a tab of their own, and the links of rendered documents. */
export function createDiagramTabs(area: EditorArea, { askForDocument, openLoaded }: OpenCommands) {
  const { tabs } = area;

  function documentOfLinks() {
    const { active } = tabs;
    if (!active) return undefined;
    return active.diagram ? active.diagram.opener : active.session.identity;
  }

  async function followLink(href: string) {
    const base = documentOfLinks();
    // Without a document to start from, a relative path or a "#" anchor leads nowhere.
    if (!base && (!isSafeDiagramLink(href) || href.startsWith("#"))) return;
    const from = base ? { rootId: base.rootId, fromRelativePath: base.relativePath } : NO_DOCUMENT;
    // Called before the wait, while the function it returns is asked after it, so the answer fits
    // the moment the document arrives.
    const isAwaited = askForDocument(href);
    const answer = await vantor.documents.openLink({ ...from, href });
    if (answer.kind === "external") return;
    const { relativePath, document } = answer;
    const identity = { rootId: from.rootId, relativePath, name: fileNameOf(relativePath) };
    openLoaded(identity, document, isAwaited());
  }

  return {
    followLink,
    openDiagramTab(title: string, source: string): void {
      if (source === "" || source.length > DIAGRAM_SOURCE_LIMIT) return;
      const name = diagramTabLabel(title);
      // Labels are compared in their final form, so "Sales" and "diagram: Sales" with one source
      // share a tab. That tab keeps its first opener.
      const same = tabs.all.find(
        ({ diagram, session }) => diagram?.source === source && session.identity.name === name,
      );
      if (same) {
        area.select(same);
        area.focus();
        return;
      }
      const { active } = tabs;
      const identity = { rootId: "diagram", relativePath: name, name };
      const shown = { text: source, revision: NO_REVISION, newline: "lf", bom: false } as const;
      const tab = area.makeTab(sessionFromOpen(identity, shown), { readOnly: true });
      const opener = active && !active.readOnly ? active.session.identity : undefined;
      // A diagram opened from a diagram inherits its return tab and opener. From another read-only
      // tab there is a return tab but no opener.
      tab.diagram = active?.diagram
        ? { ...active.diagram, source }
        : { source, returnTab: active, opener };
      area.add(tab);
      area.focus();
    },
  };
}
