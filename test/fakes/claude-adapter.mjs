// Stands in for the program between Claude Code and the Agent Client Protocol. It notes in
// HOME/log what it is asked, and answers each prompt with "Done."; "die" and "wait" in a prompt are
// taken at their word. After "lose Claude Code" it lives on, but knows the session no more.
import { appendFileSync } from "node:fs";
import { join } from "node:path";
import { Readable, Writable } from "node:stream";
import { agent, methods, ndJsonStream } from "@agentclientprotocol/sdk";

const log = (...words) => appendFileSync(join(process.env.HOME, "log"), `${words.join(" ")}\n`);
log("start", process.env.CLAUDE_CODE_EFFORT_LEVEL ?? "");

let isLost = false;

const { session } = methods.agent;
/** With their environments as they came. */
const serverNames = ({ mcpServers }) =>
  mcpServers.map(({ name, env }) => [name, ...env.map(({ value }) => value)].join("=")).join();

agent()
  .onRequest(methods.agent.initialize, () => ({
    protocolVersion: 1,
    agentCapabilities: { mcpCapabilities: { http: true } },
  }))
  .onRequest(session.new, ({ params }) => {
    log("new", serverNames(params));
    return { sessionId: `session-${process.pid}` };
  })
  .onRequest(session.resume, ({ params }) => {
    log("resume", serverNames(params));
    return {};
  })
  .onRequest(session.setMode, ({ params }) => {
    if (isLost) throw new Error("Session not found");
    log("mode", params.modeId);
    return {};
  })
  .onRequest(session.setConfigOption, ({ params }) => {
    log("set", params.configId, params.value);
    return { configOptions: [] };
  })
  .onRequest(session.prompt, async ({ params, client }) => {
    if (isLost) throw new Error("Session not found");
    const [{ text }] = params.prompt;
    log("prompt", JSON.stringify(text));
    if (text.includes("die")) process.exit(1);
    if (text.includes("wait")) await new Promise(() => undefined);
    isLost = text.includes("lose Claude Code");
    const content = { type: "text", text: "Done." };
    const update = { sessionUpdate: "agent_message_chunk", content };
    await client.notify("session/update", { sessionId: params.sessionId, update });
    return { stopReason: "end_turn", usage: { inputTokens: 3, outputTokens: 2, totalTokens: 5 } };
  })
  .connect(ndJsonStream(Writable.toWeb(process.stdout), Readable.toWeb(process.stdin)));
