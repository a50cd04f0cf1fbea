/*
 * Runs one scripted agent against a local SSH server and a database server, and checks what the
 * broker lets through. `saveSsh` stores a key and a connection through the page, and the id it
 * answers later ties the database connection to that server. Each turn starts with `send` and is
 * followed with `hear`, while `helpers` counts processes to show that a helper ends with its turn.
 */
import { execFileSync } from "node:child_process";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { SshConnectionRecord } from "../common/connections";
import { outFolder } from "./app";
import { hear, openChat, send } from "./chat-app";
import { startDatabaseServer } from "./fakes/database-server";
import { type SshServer, startSshServer } from "./fakes/ssh-server";

/**
 * The id under which `prepareHome` lists its only project. The key and both connections carry it,
 * to belong where the chat works.
 */
const PROJECT = "aaaaaaaa-0000-4000-8000-000000000000";

/** A connection "web" to this server, as the Security page saves it. */
async function saveSsh(page: Page, server: SshServer) {
  const key = { name: "web-key", scope: "project", projectId: PROJECT, description: "" } as const;
  const connection: Omit<SshConnectionRecord, "id"> = {
    kind: "ssh",
    alias: "web",
    projectId: PROJECT,
    enabled: true,
    permission: "auto",
    host: server.host,
    port: server.port,
    user: server.user,
    privateKeyName: key.name,
    pinnedHostKey: server.publicKey("ed25519"),
    terminalProfileId: null,
  };
  return page.evaluate(
    async ([secret, saved]) => {
      await vantor.keyring.create({ passphrase: "p" });
      await vantor.keyring.put(secret);
      // Only the running app knows its default profile, so the null in the record is replaced
      // here, just before saving.
      const { defaultProfileId: terminalProfileId } = await vantor.terminal.profiles();
      const [record] = await vantor.connections.save({ ...saved, terminalProfileId });
      return record?.id ?? "";
    },
    [{ ...key, value: server.privateKey }, connection] as const,
  );
}

/** Programs that stand beside running agents. */
function helpers() {
  const programs = execFileSync("ps", ["axww"], { encoding: "utf8" });
  // Splitting gives one piece more than there are matches, so without a helper this is 0. The `ww`
  // keeps `ps` from cutting long lines, which could lose the path.
  return programs.split(join(outFolder, "main", "helper.program.mjs")).length - 1;
}

test("an agent works on a saved server and its database, as far as the user allows it", {
  timeout: 120_000,
}, async () => {
  const { app } = await openChat({ isAllowed: true });
  const { page } = app;
  const server = await startSshServer();
  const sshConnectionId = await saveSsh(page, server);
  // Prints 42 and then fails on a missing file, so the answer has to carry the output as well as
  // exit code 1.
  const command = "echo $((40 + 2)); sleep 1; cat /nowhere";
  const ssh = { callTool: "vantor_ssh", with: { alias: "#web", command } };
  await send(app, "execute", ssh);
  const card = page.getByRole("group", { name: "Broker approval" });
  await card.getByLabel("Tool arguments").getByText(command).waitFor();
  await page.getByText("Vantor Broker (working)").waitFor();
  await expect.poll(helpers).toBe(1);
  await card.getByRole("button", { name: "Allow" }).press("Enter");
  await hear(app, '"exit_code":1,"stdout":"42\\n"');
  await hear(app, "Completed");
  await page.getByText("Vantor Broker Online").waitFor();
  await expect.poll(helpers).toBe(0);

  await send(app, "ask", ssh);
  await hear(app, "offered only in Execute mode");

  const { host, port, ...credentialInput } = await startDatabaseServer();
  const { username, password } = credentialInput;
  await page.evaluate((database) => vantor.connections.save(database as never), {
    kind: "database",
    alias: "sales",
    engine: "mysql",
    database: "shop",
    host,
    port,
    projectId: PROJECT,
    sshConnectionId,
    credentialInput: { username, password },
  });
  const query = { alias: "#sales", sql: "SELECT 6 * 7, DATABASE()" };
  // The refusal can be heard before its turn is over, and the next message has to wait for that.
  await expect
    .poll(() => page.evaluate(async () => (await vantor.agent.status()).state))
    .not.toBe("running");
  await send(app, "execute", { callTool: "vantor_query", with: query });
  await hear(app, '"rows":[["42","shop"]]');
});
