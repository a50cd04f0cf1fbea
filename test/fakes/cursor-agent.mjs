// Stands in for Cursor's command line. Who is signed in stands in a file of the folder
// CURSOR_STATE, and what was done with it in another one, `log`. As an ACP agent it does what the
// prompt tells it: see `cursorScript` in `cursor-account-stage.ts`.
import fs, { appendFileSync, existsSync, rmSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { Readable, Writable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";

const folder = process.env.CURSOR_STATE;
const account = join(folder, "account");
const args = process.argv.slice(2);
/**
 * Written synchronously, so a line is in the file before the process can exit or freeze.
 */
const log = (text) => appendFileSync(join(folder, "log"), `${text}\n`);
log(args.join(" "));

const COMMANDS = {
  "--version": () => console.log("2025.09.03-0a1b2c"),
  // Prints a line of plain text before the JSON, so a caller has to find the object in the output.
  // The account file's existence alone decides the answer.
  status: () =>
    console.log(`Checking…\n${JSON.stringify({ isAuthenticated: existsSync(account) })}`),
  about: () =>
    console.log(JSON.stringify({ userEmail: "user@example.com", subscriptionTier: "Pro" })),
  models: () =>
    console.log("Available models\n\nauto - Auto\ngpt-5-high - GPT-5 High\ngrok - Grok"),
  // Without an account file this throws, so signing out twice fails the second time.
  logout: () => rmSync(account),
  // Puts the value of NO_OPEN_BROWSER into the address, which shows a test what the caller set. It
  // then looks every 50 ms for a file named browser in the state folder; creating that file is how
  // a test finishes the sign-in.
  async login() {
    console.log(`Open https://cursor.com/loginDeepControl?uuid=${process.env.NO_OPEN_BROWSER}`);
    while (!existsSync(join(folder, "browser"))) await wait(50);
    writeFileSync(account, "");
  },
  acp: () => serve(),
};
// A file named broken makes commands other than --version fail with code 1. The call is in the log
// by then.
if (existsSync(join(folder, "broken")) && args[0] !== "--version") process.exit(1);
await COMMANDS[args[0]]();

async function serve() {
  // Takes its time to load, which the other commands are spared.
  const { agent, methods, ndJsonStream } = await import("@agentclientprotocol/sdk");
  const cancelled = new AbortController();
  agent()
    .onRequest(methods.agent.initialize, () => ({
      protocolVersion: 1,
      authMethods: [{ id: "cursor_login", name: "Cursor" }],
    }))
    .onRequest(methods.agent.authenticate, () => ({}))
    .onRequest(methods.agent.session.new, ({ params }) => {
      log(`servers ${params.mcpServers.map(({ name }) => name).join()}`);
      const models = ["default[]", "gpt-5[reasoning=high]"].map((modelId) => ({ modelId }));
      return { sessionId: "session", models: { availableModels: models } };
    })
    .onRequest(
      "session/set_model",
      (params) => params,
      ({ params }) => {
        log(`model ${params.modelId}`);
        return {};
      },
    )
    .onRequest(methods.agent.session.prompt, ({ params, client }) =>
      act(params.prompt[0].text, client),
    )
    .onNotification(methods.agent.session.cancel, () => cancelled.abort())
    .connect(ndJsonStream(Writable.toWeb(process.stdout), Readable.toWeb(process.stdin)));
}

async function act(prompt, client) {
  // As JSON, a prompt of several lines takes one line of the log.
  log(`prompt ${JSON.stringify(prompt)}`);
  const update = (news) => client.notify("session/update", { sessionId: "session", update: news });
  const say = (text) =>
    update({ sessionUpdate: "agent_message_chunk", content: { type: "text", text } });

  // Takes what follows the last marker, up to the end of that line, so text around the script does
  // no harm: from "Hi", a line "cursor-script [{"say":"a"}]" and "Bye", it runs the one step that
  // says a. The script fits on one line because JSON escapes line breaks.
  for (const step of JSON.parse(prompt.split("cursor-script ").at(-1).split("\n")[0])) {
    if (step.say) await say(step.say);
    if (step.waitMs) await wait(step.waitMs);
    // Ends the process with the prompt unanswered.
    if (step.die) process.exit(1);
    // Stops the process without ending it: its pipes stay open, but nothing is answered until it
    // is continued or killed.
    if (step.freeze) process.kill(process.pid, "SIGSTOP");
    if (step.read) await say(await readEveryWay(step.read));
    if (step.use) {
      // What to write and which answers to offer are kept out of the tool call that the client
      // sees.
      const { write, options = ["allow-once", "reject-once"], ...toolCall } = step.use;
      const answer = await client.request("session/request_permission", {
        sessionId: "session",
        toolCall: { toolCallId: "tool", ...toolCall },
        options: options.map((optionId) => ({ optionId, name: optionId, kind: "allow_once" })),
      });
      // An outcome without a chosen option is reported as cancelled.
      const { optionId = "cancelled" } = answer.outcome;
      await say(`${optionId}\n`);
      // The id's beginning decides, since the options offered all have the same kind: allow-once
      // writes the file, reject-once does not.
      if (write && optionId.startsWith("allow")) writeFileSync(write, "written");
    }
  }
  return { stopReason: "end_turn" };
}

/**
 * Reads the file synchronously, by promise, by callback and as a stream, and joins the four texts
 * with line breaks. A file that holds "a" gives four lines of "a", so a way of reading that yields
 * something else stands out.
 */
async function readEveryWay(path) {
  const texts = [
    fs.readFileSync(path, "utf8"),
    await readFile(path, { encoding: "utf8" }),
    await new Promise((resolve) => fs.readFile(path, (_error, bytes) => resolve(`${bytes}`))),
    (await fs.createReadStream(path).toArray()).join(""),
  ];
  return texts.join("\n");
}
