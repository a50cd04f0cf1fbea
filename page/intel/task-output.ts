import { TASK_OUTPUT_CAP } from "../../common/tasks";
import { el } from "../shell/element";

/** In characters. Only the last block is laid out anew when text follows. */
const BLOCK_LENGTH = 8000;
/** A line that is longer goes on in another block, where it seems to wrap. */
const LONGEST_BLOCK = 2 * BLOCK_LENGTH;
const NEAR_END_PX = 24;

/**
 * Shows what a task prints, in blocks of lines. What comes within a frame is drawn together,
 * and the newest line stays in sight for whoever has not scrolled away from it.
 */
export function createTaskOutput(region: HTMLElement, output: HTMLElement) {
  let text = "";
  let waiting = "";
  let block: Text | undefined;
  let followsEnd = true;
  let lastTop = 0;

  function draw() {
    while (waiting !== "") {
      block ??= beginBlock();
      const room = LONGEST_BLOCK - block.length;
      const lineEnd = waiting.indexOf("\n", Math.max(0, BLOCK_LENGTH - block.length)) + 1;
      const end = lineEnd === 0 ? room : Math.min(lineEnd, room);
      block.appendData(waiting.slice(0, end));
      if (waiting.length >= end) block = undefined;
      waiting = waiting.slice(end);
    }
    showEnd();
  }

  function showEnd() {
    if (followsEnd) region.scrollTop = region.scrollHeight;
  }

  function beginBlock() {
    const content = document.createTextNode("");
    output.append(el("div", { className: "tasks-output-block" }, content));
    return content;
  }

  region.addEventListener("scroll", () => {
    const { clientHeight, scrollHeight, scrollTop } = region;
    const isAtEnd = scrollHeight - scrollTop - clientHeight < NEAR_END_PX;
    // What moves below the reader is no wish to stay where they are.
    if (isAtEnd || scrollTop < lastTop) followsEnd = isAtEnd;
    lastTop = scrollTop;
  });
  // Blocks find their height when they come into sight, and the panel may have been hidden.
  const sizes = new ResizeObserver(showEnd);
  sizes.observe(region);
  sizes.observe(output);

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
      followsEnd = true;
      output.replaceChildren();
    },
  };
}
