import type { McpToolDescriptor } from "../../agent/turns/provider-adapter";
import {
  externalMcpDynamicTools,
  nestedId,
  type Params,
  STARTUP_LIMIT_S,
  type ThreadPlace,
  threadParams,
} from "./codex-protocol";
import { CodexFailure, type CodexServer } from "./codex-server";

/** Each keeps its tool servers running. */
const MAX_AWAKE = 5;
/** The tool servers start first. */
const OPENING_LIMIT_MS = (STARTUP_LIMIT_S + 20) * 1000;

/** One conversation as Codex knows it. */
export interface CodexThread {
  readonly id: string;
  /** It has heard what was said so far. */
  isInformed: boolean;
}

/** What a thread is opened with. */
interface ThreadWish {
  place: ThreadPlace;
  /** Of outside servers. */
  tools: readonly McpToolDescriptor[];
  model: string | null;
}

interface Binding extends CodexThread {
  readonly place: string;
  readonly tools: string;
  isAsleep: boolean;
  /** Codex starts a tool server once for each thread, and never again when it has died. */
  hasLostServer: boolean;
}

/** Codex's threads by conversation. They live as long as Codex runs. */
export function createCodexThreads({ request }: Pick<CodexServer, "request">) {
  /** The one that was used last comes last. */
  const threads = new Map<string, Binding>();

  /** Ends its tool servers. What was said in it stays. */
  function putToSleep(thread: Binding) {
    if (thread.isAsleep) return;
    thread.isAsleep = true;
    request("thread/archive", { threadId: thread.id }).catch(() => undefined);
  }

  /** The conversation's thread. `onOpening` is called when it takes a new one. */
  async function open(
    conversationId: string,
    { place, tools, model }: ThreadWish,
    onOpening: () => void,
  ): Promise<CodexThread> {
    const dynamicTools = externalMcpDynamicTools(tools);
    const wanted = { place: JSON.stringify(place), tools: JSON.stringify(dynamicTools) };
    const known = threads.get(conversationId);
    const isSame = known?.place === wanted.place && known.tools === wanted.tools;
    if (isSame && !known.isAsleep && !known.hasLostServer) return keep(conversationId, known);
    onOpening();
    const params = threadParams(place, model);
    const opened =
      (known?.tools === wanted.tools && (await continued(known, params))) ||
      (await started(params, dynamicTools));
    if (known) putToSleep(known);
    return keep(conversationId, {
      ...wanted,
      ...opened,
      isAsleep: false,
      hasLostServer: false,
    });
  }

  function keep(conversationId: string, thread: Binding): Binding {
    threads.delete(conversationId);
    threads.set(conversationId, thread);
    for (const older of [...threads.values()].slice(0, -MAX_AWAKE)) putToSleep(older);
    return thread;
  }

  /**
   * A thread can't get other tool servers, but a new one that knows all that was said in it can. The
   * tools of outside servers stay what they were.
   */
  async function continued(thread: Binding, params: Params): Promise<CodexThread | undefined> {
    try {
      if (thread.isAsleep) await request("thread/unarchive", { threadId: thread.id });
      thread.isAsleep = false;
      const fork = { ...params, threadId: thread.id, excludeTurns: true };
      const id = nestedId(await request("thread/fork", fork, OPENING_LIMIT_MS), "thread");
      return id === undefined ? undefined : { id, isInformed: thread.isInformed };
    } catch (failure) {
      // Nothing has been said in it yet, or Codex has lost it.
      if (failure instanceof CodexFailure && failure.fault === "failed") return undefined;
      throw failure;
    }
  }

  async function started(params: Params, dynamicTools: readonly Params[]): Promise<CodexThread> {
    const thread = {
      ...params,
      serviceName: "vantor_gpt",
      ...(dynamicTools.length > 0 && { dynamicTools }),
    };
    const id = nestedId(await request("thread/start", thread, OPENING_LIMIT_MS), "thread");
    if (id === undefined) throw new CodexFailure("failed");
    return { id, isInformed: false };
  }

  /** Codex may still need the thread for a moment. */
  function release(conversationId: string, isFree: Promise<unknown>) {
    const thread = threads.get(conversationId);
    threads.delete(conversationId);
    if (thread) void isFree.then(() => putToSleep(thread));
  }

  return {
    open,
    release,
    /** A message did not get through: the next one takes along what was said before it. */
    miss(conversationId: string) {
      const thread = threads.get(conversationId);
      if (thread) thread.isInformed = false;
    },
    /** A tool server doesn't answer any more: the next turn gets new ones. */
    loseServer(conversationId: string) {
      const thread = threads.get(conversationId);
      if (thread) thread.hasLostServer = true;
    },
    releaseAll(isFree: Promise<unknown>) {
      for (const conversationId of [...threads.keys()]) release(conversationId, isFree);
    },
  };
}
