import type { GuardedFrame } from "./guarded-frames";

/** The browser's own viewer is a page within the preview's frame. */
export interface PdfViewer {
  /** Called for each frame within the preview while it waits for its first script. */
  attached(frame: GuardedFrame): void;
  zoom(factor: number): void;
}

const LINK_BINDING = "vantorPdfLink";

/** A link in a document would lead the whole window there, or start the mail program. */
const TAKE_LINKS = `const take = async (...values) =>
  ${LINK_BINDING}(String(values.find((value) => value?.url !== undefined)?.url));
Object.assign(chrome.tabs, { create: take, update: take });`;

/**
 * A document's script could show one message after the other, and each takes the keyboard from whoever is
 * typing.
 */
const RUN_NO_SCRIPTS = `chrome.contentSettings.javascript.get = (_page, take) => take({ setting: "block" });`;

/** The viewer is there some moments after its frame, and zooms by itself when it has the document. */
const zoomTo = (factor: number) => `(async () => {
  for (let tries = 0; tries < 200; tries += 1) {
    const viewer = document.querySelector("pdf-viewer");
    if (viewer?.documentDimensions) return viewer.viewport.setZoom(${factor});
    await new Promise((later) => setTimeout(later, 50));
  }
})()`;

export function createPdfViewer(onLink: (url: string) => void): PdfViewer {
  let viewer: GuardedFrame | undefined;
  /** The viewer's own choice, until the user makes another. */
  let factor: number | undefined;

  return {
    attached(frame) {
      // Within it lies the frame with the document itself.
      if (frame.parent?.id !== frame.outerId) return;
      viewer = frame;
      const { session } = frame;
      session.on("Runtime.bindingCalled", ({ name, payload }) => {
        if (name === LINK_BINDING) onLink(payload);
      });
      session.tell("Runtime.addBinding", { name: LINK_BINDING });
      const start = [TAKE_LINKS, RUN_NO_SCRIPTS, factor === undefined ? "" : zoomTo(factor)];
      session.tell("Page.addScriptToEvaluateOnNewDocument", {
        source: `if (location.protocol === "chrome-extension:") { ${start.join("\n")} }`,
      });
    },
    zoom(wanted) {
      if (factor === undefined && wanted === 1) return;
      factor = wanted;
      viewer?.session.tell("Runtime.evaluate", { expression: zoomTo(wanted) });
    },
  };
}
