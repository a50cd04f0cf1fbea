import { existsSync, mkdirSync, readFileSync, rmdirSync, writeFileSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "../../test/temporary-folder";
import { createAugmentationSession } from "./augmentation";

const TOKEN = "made-up-token";
const tested = { credentialRef: "@typesafe-jev", model: "jev-latest", mode: "observe" };

/** A session with one secret, on a service that answers as told. */
async function openJev({
  folder = temporaryFolder(),
  unlocked = true,
  timeoutMs = 15_000,
  answer = (_request: IncomingMessage, response: ServerResponse): unknown => response.end("{}"),
} = {}) {
  const requests: { headers: IncomingMessage["headers"]; body: unknown; url?: string }[] = [];
  const server = createServer(async (request, response) => {
    const { headers, url = "" } = request;
    requests.push({ headers, url, body: JSON.parse(await text(request)) });
    answer(request, response);
  });
  await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const entry = { description: "", projectId: null };
  const keyring = {
    isUnlocked: () => unlocked,
    list: async () => [
      { ...entry, name: "mcp-chunk-0123456789abcdef-00", scope: "global" as const },
      { ...entry, name: "other", scope: "project" as const },
      { ...entry, name: "typesafe-jev", scope: "global" as const },
    ],
    copySecretForOperation: ({ name }: { name: string }) =>
      name === "typesafe-jev" ? Buffer.from(`${TOKEN}\n`) : undefined,
  };
  const session = createAugmentationSession({
    userDataRoot: folder,
    keyring: () => keyring,
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    openExternal: async () => undefined,
    timeoutMs,
  });
  const file = join(folder, "agent-augmentations.json");
  return { session, requests, folder, file, stored: () => JSON.parse(readFileSync(file, "utf8")) };
}

test("a test saves, asks once and switches Jev on; then each turn is told", async () => {
  const { session, requests, folder, stored } = await openJev();
  expect(await session.view()).toMatchObject({
    enabled: false,
    credentialRef: "@typesafe-jev",
    status: "not_configured",
    credentialNames: ["typesafe-jev"],
  });
  await session.observe("Nobody hears this");
  expect(await session.test(tested)).toMatchObject({
    ok: true,
    message: null,
    view: { enabled: true, status: "connected" },
  });
  await session.observe("Tidy up with api_key=abc please");
  expect(requests).toMatchObject([
    {
      url: "/v1/systemone",
      headers: { authorization: `Bearer ${TOKEN}`, "user-agent": "Vantor-Jev/1.0" },
      body: { model: "jev-latest", state: { task: "Vantor connection check" } },
    },
    { body: { state: { task: "Tidy up with [redacted] please", decision: "route" } } },
  ]);
  expect(JSON.stringify(stored())).not.toContain(TOKEN);
  const { session: next } = await openJev({ folder });
  expect(await next.view()).toMatchObject({ enabled: true, status: "connected" });
});

test("once it is switched off, Jev hears nothing more of what was said before", async () => {
  let isSlow = false;
  const answer = (_: IncomingMessage, response: ServerResponse) => isSlow || response.end("{}");
  const { session, requests } = await openJev({ answer });
  await session.test(tested);
  isSlow = true;
  const told = ["One", "Two", "Three"].map(session.observe);
  await expect.poll(() => requests).toHaveLength(2);
  expect(await session.save({ enabled: false })).toMatchObject({ view: { status: "connected" } });
  isSlow = false;
  await session.save({ enabled: true });
  await Promise.all([...told, session.observe("Four")]);
  const tasks = requests.map(({ body }) => (body as { state: { task: string } }).state.task);
  expect(tasks.slice(1)).toEqual(["One", "Four"]);
});

test.each<[string, Parameters<typeof openJev>[0], string]>([
  [
    "refuses",
    { answer: (_, response) => response.writeHead(401).end() },
    "TypeSafe rejected the Keyring credential.",
  ],
  [
    "leads elsewhere",
    { answer: (_, response) => response.writeHead(302, { location: "/" }).end() },
    "TypeSafe returned HTTP 302.",
  ],
  ["says nothing", { timeoutMs: 100, answer: () => undefined }, "TypeSafe did not respond."],
  ["hangs up", { answer: (request) => request.socket.destroy() }, "Could not connect to TypeSafe."],
])("tells of a service that %s", async (_case, options, detail) => {
  const { session } = await openJev(options);
  const view = { enabled: false, status: "error", detail };
  expect(await session.test(tested)).toMatchObject({ ok: false, message: null, view });
  await session.save({ enabled: true });
  await session.observe("Go on");
  expect(await session.view()).toMatchObject({ ...view, enabled: true });
});

test("an answer that never ends is as good as any", async () => {
  const { session } = await openJev({ answer: (_, response) => response.write("{") });
  expect(await session.test(tested)).toMatchObject({ ok: true });
});

test("sends nothing without an unlocked keyring that has the credential", async () => {
  const locked = await openJev({ unlocked: false });
  expect(await locked.session.test(tested)).toMatchObject({
    ok: false,
    message: "Unlock the app keyring in Settings → Security before testing.",
  });
  await locked.session.save({ enabled: true });
  await locked.session.observe("Go on");
  expect(await locked.session.view()).toMatchObject({
    enabled: true,
    detail: "Unlock the Keyring before using Jev.",
  });
  const other = await openJev();
  expect(await other.session.test({ ...tested, credentialRef: "gone" })).toMatchObject({
    view: { detail: "Keyring item was not found.", credentialRef: "@gone" },
  });
  expect(await other.session.test({ ...tested, credentialRef: " @ " })).toMatchObject({
    message: "Choose a Keyring credential first.",
  });
  expect([...locked.requests, ...other.requests]).toEqual([]);
});

test("a new credential makes the last result void, and none switches Jev off", async () => {
  const { session, stored } = await openJev();
  await session.test(tested);
  expect(await session.save({ credentialRef: " @typesafe-jev " })).toMatchObject({
    view: { status: "connected" },
  });
  expect(await session.save({ credentialRef: "other", model: "x", strange: 1 })).toMatchObject({
    view: { enabled: true, status: "configured", detail: "", model: "jev-latest" },
  });
  expect(await session.save({ enabled: true, credentialRef: "" })).toMatchObject({
    view: { enabled: false, status: "not_configured", credentialRef: "" },
  });
  expect(await session.save({ enabled: "yes" })).toMatchObject({
    ok: false,
    message: "Invalid augmentation settings.",
  });
  expect(Object.keys(stored().jev)).toEqual([
    "enabled",
    "credential_ref",
    "model",
    "mode",
    "status",
    "detail",
  ]);
});

test("a broken file is set aside, and a disk that takes nothing is told of", async () => {
  const { session, file } = await openJev();
  writeFileSync(file, "{");
  expect(await session.view()).toMatchObject({ status: "not_configured" });
  expect(existsSync(`${file}.bad`)).toBe(true);
  mkdirSync(file);
  expect(await session.save({ enabled: true })).toMatchObject({
    ok: false,
    message: "Could not save augmentation settings.",
    view: { enabled: false },
  });
  rmdirSync(file);
  expect(await session.save({ enabled: true })).toMatchObject({ ok: true });
});
