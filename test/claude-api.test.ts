/*
 * Lets the app talk to a local server in place of Anthropic's API and checks what its tools do to
 * real files. Each request for a message takes the next entry of `steps`, which asks for one tool;
 * the app runs it and sends the result with the next request. Later steps read that result, so
 * their order matters.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startApp } from "./app";
import { prepareHome } from "./chat-app";
import { type ApiRequest, startAnthropicApi } from "./fakes/anthropic-api";

const KEY = ["sk-ant", "made-up-key-1234"].join("-");

/** The fields of the newest tool's answer. */
function lastResult({ body }: ApiRequest) {
  // The newest message holds the tool result, whose content is JSON in a string.
  return JSON.parse(body.messages.at(-1).content[0].content);
}

const use = (name: string, input: object) => ({
  body: { content: [{ type: "tool_use", id: name, name, input }], stop_reason: "tool_use" },
});

test("with an API key Claude reads and changes a project through Vantor's own tools", async () => {
  const settings = { defaultProvider: "claude-api" };
  const { home, project, userData } = await prepareHome({ isAllowed: true, settings });
  writeFileSync(join(project, "notes.txt"), "one\n");
  const handoff = "handoff/app/monday.md";

  // A new file is written with "missing" as its expected hash. The existing one needs the hash
  // that the read just before it returned.
  const steps = [
    () => use("workspace_search", { query: "one" }),
    () =>
      use("workspace_write_file", {
        path: handoff,
        content: "# Monday\n",
        expected_sha256: "missing",
      }),
    () => use("workspace_read_file", { path: "notes.txt" }),
    (request: ApiRequest) =>
      use("workspace_write_file", {
        path: "notes.txt",
        content: "two\n",
        expected_sha256: lastResult(request).sha256,
      }),
    (request: ApiRequest) => {
      const text = `Saved ${lastResult(request).bytes} bytes.`;
      return { body: { content: [{ type: "text", text }] } };
    },
  ];
  const models = { body: { data: [{ id: "claude-new", display_name: "Claude New" }] } };
  // Model lists don't use up a step. Requests after the last step get the list too.
  const { address, requests } = await startAnthropicApi((request) =>
    request.url.startsWith("/v1/models") ? models : (steps.shift()?.(request) ?? models),
  );
  const app = await startApp({ home, env: { VANTOR_ANTHROPIC_ADDRESS: address } });
  onTestFinished(app.stop);
  const { page } = app;
  // The keyring has to exist before the key is connected.
  await page.evaluate(async (key) => {
    await vantor.keyring.create({ passphrase: "a long passphrase" });
    await vantor.agent.claudeApiConnect({ key });
  }, KEY);
  await expect.poll(() => page.inputValue("#agent-model")).toBe("claude-new");

  await page.selectOption("#agent-mode", "execute");
  await page.fill("#agent-prompt", "Count on");
  await page.press("#agent-prompt", "Enter");
  // "Failed" ends the wait as well, so a broken turn shows up in the file checks below. "two" and
  // its line break make 4 bytes.
  await expect.poll(() => page.innerText("#agent-thread")).toMatch(/Saved 4 bytes|Failed/);
  expect(readFileSync(join(project, "notes.txt"), "utf8")).toBe("two\n");
  // The handoff path leads to the app's own data, not into the project.
  expect(readFileSync(join(userData, ".vantor", handoff), "utf8")).toBe("# Monday\n");
  // Three messages are the prompt, the first tool call and its result, so this request carries the
  // search.
  const searched = requests.find(({ body }) => body?.messages?.length === 3);
  expect(lastResult(searched as ApiRequest)).toMatchObject({ count: 1, redacted: false });
  expect(app.output()).not.toContain(KEY);

  // The key is out of reach while the keyring is locked.
  await page.fill("#agent-prompt", "Go on");
  const canSend = () => page.isEnabled("#agent-send");
  await expect.poll(canSend).toBe(true);
  await page.evaluate(() => vantor.keyring.lock());
  await expect.poll(canSend).toBe(false);
  await page.evaluate(() => vantor.keyring.unlock({ passphrase: "a long passphrase" }));
  await expect.poll(canSend).toBe(true);
});
