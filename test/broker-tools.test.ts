import { execFileSync } from "node:child_process";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { SshConnectionRecord } from "../common/connections";
import { type App, outFolder } from "./app";
import { hear, openChat, send } from "./chat-app";
import { type SshServer, startSshServer } from "./fakes/ssh-server";

const PROJECT = "aaaaaaaa-0000-4000-8000-000000000000";

/** A connection "web" to this server, as the Security page saves it. */
async function saveSsh({ page }: App, server: SshServer, other: Partial<SshConnectionRecord> = {}) {
  const key = { name: "web-key", scope: "project", projectId: PROJECT, description: "" } as const;
  await page.evaluate(
    async ([key, connection]) => {
      await vantor.keyring.create({ passphrase: "p" });
      await vantor.keyring.put(key);
      const { defaultProfileId: terminalProfileId } = await vantor.terminal.profiles();
      await vantor.connections.save({ ...connection, terminalProfileId });
    },
    [
      { ...key, value: server.privateKey },
      {
        ...{ kind: "ssh", alias: "web", projectId: PROJECT, enabled: true, permission: "auto" },
        ...{ host: server.host, port: server.port, user: server.user, privateKeyName: key.name },
        ...{ pinnedHostKey: server.publicKey("ed25519"), terminalProfileId: null, ...other },
      } satisfies Omit<SshConnectionRecord, "id">,
    ] as const,
  );
}

const ssh = (command: string) => ({
  ...{ callTool: "vantor_ssh", with: { alias: "#web", command } },
});

/** Programs that stand beside running agents. */
const helpers = () =>
  execFileSync("ps", ["axww"], { encoding: "utf8" }).split(
    join(outFolder, "main", "helper.program.mjs"),
  ).length - 1;

test("an agent runs a command on a saved server when the user allows it", async () => {
  const { app } = await openChat({ isAllowed: true });
  const server = await startSshServer();
  await saveSsh(app, server);
  await send(app, "execute", ssh("echo $((40 + 2)); sleep 1; cat /nowhere"));
  const card = app.page.getByRole("group", { name: "Broker approval" });
  await card.getByText("echo $((40 + 2)); sleep 1; cat /nowhere").waitFor();
  expect(helpers()).toBe(1);
  await card.getByRole("button", { name: "Allow" }).press("Enter");
  await hear(app, '"exit_code":1,"stdout":"42\\n"');
  await hear(app, "Completed");
  await expect.poll(helpers).toBe(0);

  await expect.poll(helpers).toBe(0);

  await send(app, "ask", ssh("true"));
  await hear(app, "offered only in Execute mode");
});
