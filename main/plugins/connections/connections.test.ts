/*
 * Runs the plug-in connections against probes that the tests control, with the file in a temporary
 * folder. `openConnections` creates and loads them, `addTo` makes a connection, and `connect`
 * takes one through draft, test and apply. Tests of what survives a restart save, then open a
 * second instance on the same folder. The clock is fixed at 5, so that `discovered_at` can be
 * compared exactly.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { TRACKER_CONNECTION } from "../../../test/plugin-packages";
import { temporaryFolder } from "../../../test/temporary-folder";
import { readConnectionTypes } from "../plugin-listing";
import { createPluginConnections } from "./connections";
import type { PluginProbe, PluginProbeResult } from "./probe";

const PLUGIN = "com.acme.tracker";
const types = readConnectionTypes([TRACKER_CONNECTION]);
/**
 * The second resource has no id, so `resourcesOf` drops it and only the board is expected later.
 */
const ready: PluginProbeResult = {
  ok: true,
  code: "",
  message: "Signed in.",
  identity: "user 7",
  granted_permissions: ["issues.read"],
  resources: [{ id: "board", name: "Board" }, { name: "without an id" }],
};
const failure = (code: string): PluginProbeResult => ({ ok: false, code, message: `${code}!` });

async function openConnections(probe?: PluginProbe, userDataRoot = temporaryFolder()) {
  // Only this one plug-in declares a connection type; any other id gets an empty list.
  const typesOf = (id: string) => (id === PLUGIN ? types : []);
  const connections = createPluginConnections({ userDataRoot, typesOf, probe, now: () => 5 });
  await connections.load();
  return { connections, userDataRoot };
}

type Connections = Awaited<ReturnType<typeof openConnections>>["connections"];

/**
 * Throws instead of returning the outcome, so a test that could not add its connection stops here
 * and not at a later, misleading expectation.
 */
function addTo(connections: Connections, name = "Work"): string {
  const outcome = connections.create(PLUGIN, "cloud", name);
  if (!outcome.ok || !outcome.id) throw new Error("Not added");
  return outcome.id;
}

const token = "keyring://tracker";
const draft = (connections: Connections, id: string, values: unknown = { token }) =>
  connections.setDraft(id, "token", values);

/**
 * Calls the probe twice, once for the test of the draft and once for applying it, so the probe has
 * to succeed both times.
 */
async function connect(connections: Connections, name?: string) {
  const id = addTo(connections, name);
  draft(connections, id);
  expect(await connections.testDraft(id)).toEqual({ ok: true });
  expect(await connections.apply(id)).toEqual({ ok: true });
  return id;
}

test.each<[unknown, string | undefined]>([
  [{ token }, undefined],
  [{ token: "$TRACKER_TOKEN", endpoint: "http://localhost:8080/api" }, undefined],
  [{ token, certificate: "only for another way to sign in" }, undefined],
  [{}, "Missing Access token."],
  [[], "Configuration must be an object."],
  [{ token: "abc" }, "Access token must be a Keyring or external credential reference."],
  [{ token: 7 }, "Access token must be a Keyring or external credential reference."],
  [{ token: null }, "Access token must be a text, number, or boolean value."],
  [{ token, user: "x" }, "Undeclared field user."],
  [{ token, region: "asia" }, "Region is not an allowed value."],
  [{ token, endpoint: `https://${"x".repeat(2048)}` }, "Server address is too long."],
  [{ token, endpoint: "http://192.168.0.7" }, "Endpoint must be https, or loopback http."],
  [
    { token, endpoint: "http://localhost.evil.example" },
    "Endpoint must be https, or loopback http.",
  ],
  [
    { token, endpoint: "http://localhost@evil.example" },
    "Endpoint must be https, or loopback http.",
  ],
  [
    Object.fromEntries(Array.from({ length: 65 }, (_, at) => [`field${at}`, ""])),
    "Configuration has too many fields.",
  ],
])("the draft %j is answered with %s", async (values, error) => {
  const { connections } = await openConnections();
  const id = addTo(connections);
  expect(draft(connections, id, values)).toEqual(error ? { ok: false, error } : { ok: true });
});

test("a draft works after a test of exactly that draft", async () => {
  // Holds the resolvers of probes that have not answered yet. `answer` resolves the oldest, so the
  // test decides what happens while a probe is still waiting.
  const answers: ((result: PluginProbeResult) => void)[] = [];
  const { connections } = await openConnections(
    () => new Promise((answer) => answers.push(answer)),
  );
  const answer = (result: PluginProbeResult) => answers.shift()?.(result);
  const untested = { ok: false, error: expect.stringMatching(/^Test the draft before/) };
  const id = addTo(connections);
  draft(connections, id);
  expect(await connections.apply(id)).toEqual(untested);

  const early = connections.testDraft(id);
  // Replaces the draft while the first one is being tested. The success that follows belongs to
  // the old draft, so applying the new one is still refused.
  draft(connections, id, { token: "$OTHER" });
  answer(ready);
  await early;
  expect(await connections.apply(id)).toEqual(untested);
  expect(connections.bindScope(id, "project")).toMatchObject({ ok: false });

  const right = connections.testDraft(id);
  answer(ready);
  await right;
  // Applying probes once more, with the configuration now in use, so it needs an answer of its
  // own.
  const applied = connections.apply(id);
  answer(ready);
  expect(await applied).toEqual({ ok: true });
  expect(connections.get(id)).toMatchObject({
    state: "ready",
    applied: { token: "$OTHER" },
    resources: [{ id: "board", kind: "", name: "Board" }],
    discovered_at: 5,
  });
  // The spaces are trimmed before the scope is stored.
  expect(connections.bindScope(id, " project ")).toEqual({ ok: true });

  // The connection is removed while its repair waits. The late success must neither bring it back
  // nor fill in its resources again.
  const repaired = connections.repair(id);
  connections.remove(id);
  answer(ready);
  expect(await repaired).toMatchObject({ ok: false });
  expect(connections.get(id)).toMatchObject({ state: "removed", resources: [], scopes: [] });
});

test.each([
  ["AUTH", "authentication-required"],
  ["OFFLINE", "unreachable"],
  ["PERMISSION", "permission-denied"],
  ["ODD", "invalid"],
  ["crash", "degraded"],
])("after %s a working connection is %s and keeps what is known of it", async (code, state) => {
  // While this is undefined the probe throws, which stands for a client that crashes and gives no
  // answer at all.
  let result: PluginProbeResult | undefined = ready;
  const { connections } = await openConnections(() => {
    if (result) return result;
    throw new Error("The provider's client has crashed");
  });
  const id = await connect(connections);
  // Switched only after `connect`, so the failure meets a connection that already has an identity
  // and resources to keep.
  result = code === "crash" ? undefined : failure(code);
  expect(await connections.refreshDiscovery(id)).toMatchObject({ ok: false });
  expect(connections.get(id)).toMatchObject({
    state,
    identity: "user 7",
    applied: { token },
    resources: [{ id: "board" }],
  });
});

test("a disabled connection gets its projects back, whatever happened meanwhile", async () => {
  const { connections, userDataRoot } = await openConnections(() => ready);
  const id = await connect(connections);
  connections.bindScope(id, "project");
  connections.disableConnection(id);
  // The probe succeeds here, yet the connection has to stay disabled. The second disabling then
  // finds no bound scopes and must not overwrite the saved ones with an empty list.
  await connections.repair(id);
  connections.disableConnection(id);
  expect(connections.get(id)).toMatchObject({ state: "disabled", scopes: [] });
  await connections.save();

  // No probe is passed, so enabling has to work from the file alone, including the scopes put
  // aside before the restart.
  const { connections: later } = await openConnections(undefined, userDataRoot);
  later.enableConnection(id);
  expect(later.get(id)).toMatchObject({ state: "ready", scopes: ["project"], saved_scopes: [] });
});

test("a draft that was not applied is gone after a restart, and ids are never given again", async () => {
  const { connections, userDataRoot } = await openConnections(() => ready);
  const first = await connect(connections);
  // Both connections get the identity "user 7" from the same probe, which is what brings up the
  // warning.
  const second = await connect(connections, "Same account");
  expect(connections.get(second)?.warning).toMatch(/already uses this provider identity/);
  // This draft is never applied. `toStored` leaves drafts out, so the word "region" must not reach
  // the file.
  draft(connections, first, { token, region: "eu" });
  connections.remove(second);
  await connections.save();
  const file = join(userDataRoot, "plugin-connections.json");
  expect(readFileSync(file, "utf8")).not.toContain("region");

  const { connections: later } = await openConnections(undefined, userDataRoot);
  expect(later.list(PLUGIN).map(({ id }) => id)).toEqual([first]);
  // The removed `conn_2` is still in the file, so the highest number is 2 and the next id is
  // `conn_3`.
  expect(addTo(later)).toBe("conn_3");
});

test("a file that others have written holds no credential afterwards", async () => {
  const userDataRoot = temporaryFolder();
  const file = join(userDataRoot, "plugin-connections.json");
  // An unknown state is kept as text, while an unknown environment becomes "unknown". The
  // credential that is no reference and the list under `applied` are both dropped.
  const stored = {
    id: "conn_7",
    plugin_id: PLUGIN,
    state: "odd",
    environment: "moon",
    credential_refs: ["made-up-secret", token],
    applied: { password: "$REFERENCE", list: [] },
  };
  // The record with only an id names no plug-in, and 7 is no record, so neither is loaded.
  writeFileSync(file, JSON.stringify({ connections: [stored, { id: "conn_9" }, 7] }));
  const { connections } = await openConnections(undefined, userDataRoot);
  expect(connections.get("conn_7")).toMatchObject({
    state: "odd",
    environment: "unknown",
    credential_refs: [token],
    applied: { password: "$REFERENCE" },
  });
  expect(connections.diagnostics("conn_7")).toBe(
    `{"id":"conn_7","state":"odd","message":"","applied":{"password":"[redacted]"}}`,
  );
  // `conn_7` is found through its `credential_refs`, which still hold this reference after
  // loading.
  connections.forgetCredential(token);
  expect(connections.get("conn_7")?.state).toBe("authentication-required");
  // `conn_9` was never loaded and does not count, so the next id follows 7.
  expect(addTo(connections)).toBe("conn_8");
  // A blank file is read as one without connections and is no error.
  writeFileSync(file, "");
  expect((await openConnections(undefined, userDataRoot)).connections.list(PLUGIN)).toEqual([]);
});
