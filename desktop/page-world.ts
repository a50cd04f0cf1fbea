import type { BrowserSession } from "./browser-connection";

interface PageWorldInput {
  session: BrowserSession;
  mainFrameId: string;
  name: string;
  /** Leaves an object under that name. */
  script: Promise<string>;
  global: string;
}

type Values<T> = T extends (...values: infer V) => unknown ? V : never;
type Answer<T> = T extends (...values: never) => infer A ? Awaited<A> : never;

export interface PageWorld<T> {
  call<O extends keyof T>(operation: O, ...values: Values<T[O]>): Promise<Answer<T[O]>>;
  /** For what nobody waits for: a page that is gone by then is no failure. */
  tell<O extends keyof T>(operation: O, ...values: Values<T[O]>): void;
  isOpen(): boolean;
}

/**
 * A script beside the page's own, in a world into which these have no way. It begins with the first
 * call, and anew in each page that the window shows.
 */
export function createPageWorld<T>(input: PageWorldInput): PageWorld<T> {
  const { session, mainFrameId, name, script, global } = input;
  let world: Promise<number> | undefined;
  session.on("Runtime.executionContextsCleared", () => {
    world = undefined;
  });

  async function open(): Promise<number> {
    const { executionContextId } = await session.send("Page.createIsolatedWorld", {
      frameId: mainFrameId,
      worldName: name,
    });
    await session.send("Runtime.evaluate", {
      expression: await script,
      contextId: executionContextId,
    });
    return executionContextId;
  }

  const call: PageWorld<T>["call"] = async (operation, ...values) => {
    world ??= open().catch((error) => {
      // The page may have been on its way to another one.
      world = undefined;
      throw error;
    });
    const { result, exceptionDetails } = await session.send("Runtime.callFunctionOn", {
      executionContextId: await world,
      functionDeclaration: `function (...values) { return ${global}.${String(operation)}(...values); }`,
      arguments: values.map((value) => ({ value })),
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description);
    return result.value;
  };

  return {
    call,
    tell: (...order) => void call(...order).catch(() => undefined),
    isOpen: () => world !== undefined,
  };
}
