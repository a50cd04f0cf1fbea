import { TASK_OUTPUT_CAP } from "../../common/tasks";
import { el } from "../shell/element";

/** In characters. Only the last block is laid out anew when text follows. */
const BLOCK_LENGTH = 8000;
const NEAR_END_PX = 24;

/**
 * Shows what a task prints, in blocks of whole lines. What comes within a frame is drawn together,
 * and the newest line stays in sight for whoever has not scrolled away from it.
 */
export function createTaskOutput(region: HTMLElement, output: HTMLElement) {
  let text = "";
  let waiting = "";
  let block: Text | undefined;

  function draw() {
    const isAtEnd = region.scrollHeight - region.scrollTop - region.clientHeight < NEAR_END_PX;
    while (waiting !== "") {
      block ??= beginBlock();
      const end = waiting.indexOf("\n", Math.max(0, BLOCK_LENGTH - block.length)) + 1;
      block.appendData(end === 0 ? waiting : waiting.slice(0, end));
      waiting = end === 0 ? "" : waiting.slice(end);
      if (end > 0) block = undefined;
    }
    if (isAtEnd) region.scrollTop = region.scrollHeight;
  }

  function beginBlock() {
    const content = document.createTextNode("");
    output.append(el("div", { className: "tasks-output-block" }, content));
    return content;
  }

  return {
    text: () => text,
    append(more: string) {
      const taken = more.slice(0, TASK_OUTPUT_CAP - text.length);
      if (taken === "") return;
      if (waiting === "") requestAnimationFrame(draw);
      text += taken;
      waiting += taken;
    },
    clear() {
      text = "";
      waiting = "";
      block = undefined;
      output.replaceChildren();
    },
  };
}
