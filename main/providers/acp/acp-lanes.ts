import type { ChildProcess } from "node:child_process";
import { processEnd } from "../../../base/process-group";
import { createSerialQueue } from "../../../base/serial-queue";
import type { TurnOutcome } from "../../../common/conversations";
import type { ProviderTurn } from "../../agent/turns/provider-adapter";
import { type LineTransport, transportForChild } from "../line-transport";
import type { AcpClient } from "./acp-client";

/**
 * An agent takes some 200 MB, and its successor goes on from what is written down of the
 * conversation.
 */
const IDLE_LIMIT_MS = 30 * 60_000;

/** An agent's process, with the client that drives it. */
interface AcpAgent extends AcpClient {
  /** Settles when the process has gone, however that happened. */
  ended: Promise<void>;
}

export function driveAgent(
  child: ChildProcess,
  openClient: (transport: LineTransport) => AcpClient,
): AcpAgent {
  const gone = () => undefined;
  return { ...openClient(transportForChild(child)), ended: processEnd(child).then(gone, gone) };
}

/** What lives on from one turn of a conversation to the next. */
export type AcpLane<Session> = ReturnType<typeof createLane<Session>>;

function createLane<Session>() {
  let current: { agent: AcpAgent; setup: string } | undefined;
  let lastGone: Promise<void> | undefined;

  function end() {
    current?.agent.stop();
    if (current) lastGone = current.agent.ended;
    current = undefined;
  }

  return {
    /** What the agent has written down of the conversation, for this process or the next one. */
    session: undefined as Session | undefined,
    inTurn: createSerialQueue(),
    /** Ends the agent when no turn comes for long. */
    idleLimit: undefined as NodeJS.Timeout | undefined,
    end,
    /** Settles when the agent that was ended last has gone. */
    gone: async () => lastGone,
    /**
     * The running agent, when it is fit and was set up in the same way; otherwise it makes room for a
     * new one. Two at a time could change the same files.
     */
    async agent(setup: string, start: () => AcpAgent, signal: AbortSignal): Promise<AcpAgent> {
      if (current?.setup !== setup || !(await current.agent.isFit(signal))) end();
      await lastGone;
      signal.throwIfAborted();
      if (current) return current.agent;
      const started = { agent: start(), setup };
      current = started;
      // An agent that dies between two turns is replaced in the next.
      void started.agent.ended.then(() => {
        if (current === started) current = undefined;
      });
      return started.agent;
    },
  };
}

/** The agents of all conversations. */
export function createAcpLanes<Session>() {
  const lanes = new Map<string, AcpLane<Session>>();

  /**
   * Runs a turn, after the cancelled one before it has let go. `work` may throw when it finds that the
   * turn is cancelled.
   */
  function inLane(
    { conversationId, signal }: ProviderTurn,
    work: (lane: AcpLane<Session>) => Promise<TurnOutcome>,
  ): Promise<TurnOutcome> {
    const lane = lanes.get(conversationId) ?? createLane<Session>();
    lanes.set(conversationId, lane);
    return lane.inTurn(async () => {
      clearTimeout(lane.idleLimit);
      try {
        return await work(lane);
      } catch (failure) {
        if (signal.aborted) return "cancelled";
        throw failure;
      } finally {
        lane.idleLimit = setTimeout(lane.end, IDLE_LIMIT_MS).unref();
        // The conversation may have been let go meanwhile.
        if (lanes.get(conversationId) !== lane) lane.end();
      }
    });
  }

  /** Settles when the conversation's agent has gone. */
  async function release(conversationId: string): Promise<void> {
    const lane = lanes.get(conversationId);
    lane?.end();
    lanes.delete(conversationId);
    await lane?.gone();
  }

  return {
    inLane,
    release,
    stop() {
      for (const id of [...lanes.keys()]) void release(id);
    },
  };
}
