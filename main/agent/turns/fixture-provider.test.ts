/*
 * Runs small scripts through a whole agent host in place of an agent, and checks what the user is
 * told. Each script is written to a temporary folder and started by the fixture launch; the last
 * test calls the line parser directly, without a host.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openAgentHost } from "../../../test/agent-host-stage";
import { temporaryFolder } from "../../../test/temporary-folder";
import type { McpTurnSession } from "./agent-host-inputs";
import { parseProviderMcpCall } from "./fixture-provider";

async function runScript(script: string, mcp?: Partial<McpTurnSession>) {
  const path = join(temporaryFolder(), "agent.cjs");
  writeFileSync(path, script);
  const session = { stop: () => undefined, preamble: "", lockedNotice: false, ...mcp };
  const stage = await openAgentHost({
    inputs: {
      fixture: () => ({ kind: "fixture", script: path, behavior: "echo" }),
      ...(mcp && { prepareMcp: async () => session }),
    },
  });
  await stage.host.send({ mode: "ask", text: "Hello there" });
  await stage.settled();
  // The first two things told are dropped, so the tests compare only what follows them.
  return stage.told().slice(2);
}

test("a script gets the prompt and answers on both streams, in whole lines", async () => {
  const heard = await runScript(`
    let prompt = "";
    process.stdin.on("data", (piece) => { prompt += piece; });
    process.stdin.on("end", () => {
      process.stdout.write("He");
      setTimeout(() => {
        process.stdout.write("llo\\r\\n" + /Hello there/.test(prompt));
        process.stderr.write("\\n" + process.argv[2]);
        process.exitCode = 3;
      }, 30);
    });`);
  // Sorted, because the order between the two streams is not fixed. The last pieces, "true" and
  // "echo", have no line end and come out only when the script has ended.
  expect(heard.slice(0, -2).sort()).toEqual(["text: ", "text: Hello", "text: echo", "text: true"]);
  expect(heard.slice(-2)).toEqual(["exit: Exited 3", "status: Failed"]);
});

test("a script can call the turn's tools", async () => {
  const script = `console.log('vantor-mcp {"name":"find","arguments":{"what":"tea"}}')`;
  const call = async (name: string, args: object) => {
    // The script does not wait for its answer, so the turn has to hold its end back until this
    // late call is done.
    await new Promise((later) => setTimeout(later, 100));
    return { ok: true, text: `${name} ${JSON.stringify(args)}` };
  };
  const heard = await runScript(script, { tools: () => [], call });
  expect(heard).toEqual(['text: find {"what":"tea"}', "exit: Exited 0", "status: Completed"]);
});

// The padded row is still valid JSON: only its length rules it out.
test.each([
  ['{"name":"find","arguments":{}}', true],
  ['{"name":"fi.nd","arguments":{}}', false],
  ['{"name":"find","arguments":[]}', false],
  ['{"name":"find","arguments":{},"more":1}', false],
  [`{"name":"find","arguments":{}}${" ".repeat(16_000)}`, false],
  ["find", false],
])("%.40s is a call: %s", (json, isCall) => {
  expect(parseProviderMcpCall(`vantor-mcp ${json}`) !== undefined).toBe(isCall);
});
