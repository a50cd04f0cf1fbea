import type { Extension } from "@codemirror/state";
import { EditorView, ViewPlugin } from "@codemirror/view";

const REST_MS = 500;
const AT_REST = "cm-at-rest";

/**
 * The caret blinks only once nothing has been typed for a moment. Blinking that starts anew with
 * every letter makes the browser work out the page's look twice and draw a second frame.
 */
export const restingCaret: Extension = [
  ViewPlugin.define(({ scrollDOM }) => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    function stir() {
      clearTimeout(timer);
      scrollDOM.classList.remove(AT_REST);
      timer = setTimeout(() => scrollDOM.classList.add(AT_REST), REST_MS);
    }
    stir();
    return {
      update({ docChanged, selectionSet }) {
        if (docChanged || selectionSet) stir();
      },
      destroy: () => clearTimeout(timer),
    };
  }),
  EditorView.theme({
    // The component sets the animation's name on the element itself.
    [`.cm-scroller:not(.${AT_REST}) > .cm-cursorLayer`]: { animationName: "none !important" },
  }),
];
