import type { BrowserSession } from "./browser-connection";
import type { FrameReport } from "./frame-reports";

type Input = Extract<FrameReport, { kind: "key" | "press" | "activity" }>;

const REPEAT: Record<Input["kind"], string> = {
  key: `function (event) { this.dispatchEvent(new KeyboardEvent("keydown", event)); }`,
  press: `function (event) {
    this.dispatchEvent(new PointerEvent("pointerdown", event));
    this.dispatchEvent(new MouseEvent("click", event));
  }`,
  // The page takes no event of a script for a user, and this says that there is one.
  activity: "function () { vantor.keyring.noteActivity(); }",
};

export const isRepeated = (report: FrameReport): report is Input => report.kind in REPEAT;

/**
 * Repeats on a frame's element what happened within the frame: the page's own listeners do the rest.
 * Shortcuts work there, and a press closes menus.
 */
export async function repeatInPage(page: BrowserSession, frameId: string, input: Input) {
  const { backendNodeId } = await page.send("DOM.getFrameOwner", { frameId });
  const { object } = await page.send("DOM.resolveNode", { backendNodeId });
  if (object.objectId === undefined) return;
  await page.send("Runtime.callFunctionOn", {
    objectId: object.objectId,
    functionDeclaration: REPEAT[input.kind],
    arguments: [{ value: { ...input, bubbles: true, cancelable: true, composed: true } }],
    userGesture: input.kind !== "activity",
  });
  page.tell("Runtime.releaseObject", { objectId: object.objectId });
}
