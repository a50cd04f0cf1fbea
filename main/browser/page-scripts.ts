import type { ViewFrame } from "../../desktop/embedded-views";
import type { ElementAction, FrameSnapshot } from "./in-page/page-elements";

/** Settles with nothing when the frame has gone, or is on its way to another document. */
interface FrameHands {
  snapshot(): Promise<FrameSnapshot | undefined>;
  nameOf(reference: string): Promise<string | undefined>;
  act(action: ElementAction, reference: string, value: string): Promise<string | undefined>;
  /** The browser's own name for the element. */
  objectOf(reference: string): Promise<string | undefined>;
}

/**
 * Reaches into one frame, in a world that its page neither sees nor changes. `script` is what
 * `in-page/agent-hands.ts` is built into; it begins anew in each document.
 */
export function handsIn(frame: ViewFrame, script: Promise<string>): FrameHands {
  async function evaluate(call: string, values: unknown[], returnByValue = true) {
    try {
      // The same name always leads to the same world, as long as the document lives.
      const world = { frameId: frame.id, worldName: "vantor-agent" };
      const { executionContextId } = await frame.send("Page.createIsolatedWorld", world);
      const { result, exceptionDetails } = await frame.send("Runtime.evaluate", {
        contextId: executionContextId,
        expression: `${await script}\n__vantorAgent.${call}(...${JSON.stringify(values)})`,
        returnByValue,
      });
      return exceptionDetails ? undefined : result;
    } catch {
      return undefined;
    }
  }
  const ask = async (call: string, ...values: unknown[]) => (await evaluate(call, values))?.value;

  return {
    snapshot: () => ask("snapshot"),
    nameOf: (reference) => ask("nameOf", reference),
    act: (...action) => ask("act", ...action),
    objectOf: async (reference) => (await evaluate("find", [reference], false))?.objectId,
  };
}
