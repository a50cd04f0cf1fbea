import { GUARD_WORLD, type ViewFrame } from "../../desktop/embedded-views";
import { ToolRefusal } from "../workspace-tools/changing-tool";
import type { ElementAction, FrameSnapshot } from "./in-page/page-elements";

/** Settles with nothing when the frame has gone, or is on its way to another document. */
interface FrameHands {
  /** "null" for a frame that belongs to no site. */
  origin(): Promise<string | undefined>;
  /** The same for the frame that the keyboard is in; empty when it can't be told. */
  keyboardOrigin(): Promise<string | undefined>;
  snapshot(): Promise<FrameSnapshot | undefined>;
  nameOf(reference: string): Promise<string | undefined>;
  act(action: ElementAction, reference: string, value: string): Promise<string | undefined>;
  /** The browser's own name for the element. */
  objectOf(reference: string): Promise<string | undefined>;
}

/**
 * Reaches into one frame, in a world that its page neither sees nor changes. `script` is what
 * `in-page/agent-hands.ts` is built into; it begins anew in each document. `requireRight` fails when
 * the agent may not go on.
 */
export function handsIn(
  frame: ViewFrame,
  script: Promise<string>,
  requireRight: () => Promise<unknown> = async () => undefined,
): FrameHands {
  async function evaluate(call: string, values: unknown[], returnByValue = true) {
    try {
      // The same name always leads to the same world, as long as the document lives.
      const world = { frameId: frame.id, worldName: GUARD_WORLD };
      const { executionContextId } = await frame.send("Page.createIsolatedWorld", world);
      // A page that was busy answers late.
      await requireRight();
      const { result, exceptionDetails } = await frame.send("Runtime.evaluate", {
        contextId: executionContextId,
        expression: `${await script}\n__vantorAgent.${call}(...${JSON.stringify(values)})`,
        returnByValue,
      });
      return exceptionDetails ? undefined : result;
    } catch (error) {
      if (error instanceof ToolRefusal) throw error;
      return undefined;
    }
  }
  const ask = async (call: string, ...values: unknown[]) => (await evaluate(call, values))?.value;

  return {
    origin: () => ask("origin"),
    keyboardOrigin: () => ask("keyboardOrigin"),
    snapshot: () => ask("snapshot"),
    nameOf: (reference) => ask("nameOf", reference),
    act: (...action) => ask("act", ...action),
    objectOf: async (reference) => (await evaluate("find", [reference], false))?.objectId,
  };
}
