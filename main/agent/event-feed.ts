import type { AgentEvent } from "../../common/agent-events";

/** Too short for anyone to notice, and long enough for some hundred lines. */
const GATHER_MS = 16;
const MAX_GATHERED = 64 * 1024;

/**
 * Agents can print faster than a window takes messages. Lines of one conversation that follow each
 * other at once become one event; anything else first lets them go.
 */
export function createEventFeed(send: (event: AgentEvent) => void) {
  const gathered = new Map<string, string>();
  let isTimed = false;

  function letGo(conversationId: string) {
    const text = gathered.get(conversationId);
    gathered.delete(conversationId);
    if (text !== undefined) send({ conversationId, kind: "text", text });
  }

  function letAllGo() {
    for (const id of gathered.keys()) letGo(id);
  }

  function emit(event: AgentEvent): void {
    const { conversationId } = event;
    if (event.kind !== "text") {
      letGo(conversationId);
      send(event);
      return;
    }
    const before = gathered.get(conversationId);
    gathered.set(conversationId, before === undefined ? event.text : `${before}\n${event.text}`);
    if ((before?.length ?? 0) > MAX_GATHERED) letGo(conversationId);
    if (isTimed) return;
    isTimed = true;
    setTimeout(() => {
      isTimed = false;
      letAllGo();
    }, GATHER_MS);
  }

  return { emit, letAllGo };
}
