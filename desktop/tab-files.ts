import type { Protocol } from "devtools-protocol";
import type { BrowserSession } from "./browser-connection";
import type { WindowUi } from "./window-ui";

/** Lets the user choose what a page asks for, in Vantor's own dialog. */
export async function chooseTabFiles(
  session: BrowserSession,
  { mode, backendNodeId }: Protocol.Page.FileChooserOpenedEvent,
  ui: WindowUi,
) {
  if (backendNodeId === undefined) return;
  try {
    const { node } = await session.send("DOM.describeNode", { backendNodeId });
    const attributes = node.attributes ?? [];
    const accept = attributes[attributes.indexOf("accept") + 1] ?? "";
    const files = await ui.chooseFiles({
      kind: attributes.includes("webkitdirectory") ? "folder" : "open",
      title: "Choose for this page",
      button: "Choose",
      filters: filtersFor(attributes.includes("accept") ? accept : ""),
      multiple: mode === "selectMultiple",
      name: "",
      showHidden: false,
    });
    if (files.length > 0) await session.send("DOM.setFileInputFiles", { files, backendNodeId });
  } catch {
    // The page has gone on meanwhile.
  }
}

/** Pages name endings or kinds of files; kinds such as "image/*" leave the choice open. */
function filtersFor(accept: string) {
  const kinds = accept.split(",").map((kind) => kind.trim());
  const extensions = kinds.filter((kind) => kind.startsWith(".")).map((kind) => kind.slice(1));
  if (extensions.length === 0 || extensions.length < kinds.length) return [];
  return [
    { name: "What the page accepts", extensions },
    { name: "All files", extensions: ["*"] },
  ];
}
