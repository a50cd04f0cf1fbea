import type { Extension } from "@codemirror/state";
import { EditorView, ViewPlugin } from "@codemirror/view";

const REST_MS = 500;
const AT_REST = "cm-at-rest";

/**
 * The caret blinks only once nothing has been typed for a moment. Blinking that starts anew with
 * every letter makes the browser work out the page's look twice and draw a second frame.
 */
export const restingCaret: Extension = [
  ViewPlugin.define(
    ({ scrollDOM }) => {
      let timer: ReturnType<typeof setTimeout> | undefined;
      function stir() {
        clearTimeout(timer);
        scrollDOM.classList.remove(AT_REST);
        timer = setTimeout(() => scrollDOM.classList.add(AT_REST), REST_MS);
      }
      stir();
      return {
        stir,
        update({ docChanged, selectionSet, focusChanged }) {
          if (docChanged || selectionSet || focusChanged) stir();
        },
        destroy: () => clearTimeout(timer),
      };
    },
    {
      // Also where they change nothing: whoever looks for the caret gets to see it blink.
      eventObservers: {
        keydown() {
          this.stir();
        },
        mousedown() {
          this.stir();
        },
      },
    },
  ),
  EditorView.theme({
    // The component sets the animation's name on the element itself.
    [`.cm-scroller:not(.${AT_REST}) > .cm-cursorLayer`]: { animationName: "none !important" },
    // While it blinks, the browser draws sixty frames a second. In the end it stands still, visible.
    ".cm-cursorLayer": { animationIterationCount: "10 !important" },
    // The browser's own is invisible here, and would blink for ever.
    ".cm-content": { caretAnimation: "manual" },
  }),
];
