/*
 * Runs the plug-in manager against files in a temporary folder, with requests going through the
 * same parsers that guard the real entry. Calling `open` again on a folder stands for a restart:
 * the new manager knows just what was saved and what the marketplace offers by then. Within one
 * manager a changed offer is seen after "refresh-marketplace". Most checks look at the answer of
 * an action and then at a snapshot or at the stored file, to show that both agree.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { PluginManagerQuery } from "../../common/plugins";
import { offerPlugins, TRACKER_CONNECTION } from "../../test/plugin-packages";
import { temporaryFolder } from "../../test/temporary-folder";
import { createPluginManager } from "./plugin-manager";
import { parsePluginManagerAction, parsePluginManagerQuery } from "./requests";

const PLAIN = "com.acme.plain";
const TRACKER = "com.acme.tracker";

/** As the page reaches it. */
function open(userDataRoot: string) {
  // The folder is named but not made, so a test has no bundled marketplace unless it creates one
  // here.
  const bundledRoot = join(userDataRoot, "bundled");
  const manager = createPluginManager({ userDataRoot, hostVersion: "0.5.5", bundledRoot });
  return {
    act(action: string, payload: unknown = {}) {
      const request = parsePluginManagerAction({ action, payload });
      return manager.action(request.action, request.payload);
    },
    look: (query: Partial<PluginManagerQuery> = {}) =>
      manager.snapshot(parsePluginManagerQuery(query)),
  };
}

/**
 * Reads from the disk each time, so it shows what was saved and not what a manager holds in
 * memory.
 */
const stored = (folder: string, name = "plugin-manager.json") =>
  JSON.parse(readFileSync(join(folder, name), "utf8"));

test("what is installed, updated and rolled back is there again after a restart", async () => {
  const folder = temporaryFolder();
  // `broken` has an entry point with nothing in it. It must not appear in the list, nor keep its
  // neighbour from appearing.
  offerPlugins(folder, { [PLAIN]: { name: "Plain" }, broken: { entrypoint: {} } });
  const first = open(folder);
  expect((await first.look()).plugins.map(({ id }) => id)).toEqual([PLAIN]);
  expect(await first.act("install", { id: PLAIN })).toMatchObject({ message: "Installed." });
  expect(await first.act("install", { id: PLAIN })).toMatchObject({ code: "already-installed" });
  expect(await first.act("update", { id: PLAIN })).toMatchObject({ code: "current" });

  const closing = { id: "close", title: "Close issues", risk: "write" };
  offerPlugins(folder, { [PLAIN]: { name: "Plain", version: "2.0.0", capabilities: [closing] } });
  // The first manager still holds the old offer. A new one reads the stored plug-in at 1.0.0 and
  // the offer at 2.0.0, which is what makes an update.
  const second = open(folder);
  // The installed version had no capabilities, so "close" is new access. That makes the condition
  // "review", which needs attention and names its button "Review Update".
  expect((await second.look({ tab: "attention" })).attention).toMatchObject([
    { affected: "Plain 2.0.0", action: "Review Update" },
  ]);
  expect(await second.act("update", { id: PLAIN })).toEqual({
    ok: false,
    code: "permission-review",
    message: [
      "Plain 2.0.0 requests new access:",
      "",
      "Close issues",
      "",
      "This permission was not requested by the installed version.",
    ].join("\n"),
  });
  // A refusal is not saved, and the file still holds what the install wrote.
  expect(stored(folder).installed).toMatchObject([{ version: "1.0.0" }]);
  expect(await second.act("update", { id: PLAIN, confirm: true })).toMatchObject({ ok: true });

  const third = open(folder);
  const detail = async () => (await third.look({ detail_id: PLAIN })).detail;
  // Details show the capabilities of the installed version, so "close" appears here once the
  // update has gone through.
  expect(await detail()).toMatchObject({
    version: "2.0.0",
    capabilities: [{ id: "close", state: "Requires Approval" }],
  });
  expect(await third.act("rollback", { id: PLAIN })).toMatchObject({ message: "Restored 1.0.0." });
  // One step back is all there is. The first rollback used up the earlier version, so the second
  // finds nothing.
  expect(await third.act("rollback", { id: PLAIN })).toMatchObject({ code: "no-rollback" });
  // `version` is what is installed and `latest` what the marketplace still offers, so the two
  // differ after a rollback.
  expect(await detail()).toMatchObject({ version: "1.0.0", latest: "2.0.0" });

  expect(await third.act("uninstall", { id: PLAIN })).toMatchObject({ code: "confirm" });
  expect(await third.act("uninstall", { id: PLAIN, confirm: true })).toMatchObject({ ok: true });
  // An exact comparison of the whole file: the uninstalled plug-in leaves no trace, and the policy
  // has the values that an empty store starts with.
  expect(stored(folder)).toEqual({
    schemaVersion: 1,
    host: "0.5.5",
    notify: true,
    auto_patch: false,
    installed: [],
  });
});

test("nobody agrees to new access that was not shown", async () => {
  const folder = temporaryFolder();
  const { act } = open(folder);
  const offer = async (version: string, ...domains: string[]) => {
    offerPlugins(folder, { [PLAIN]: { version, permissions: { network: { domains } } } });
    // Needed because the manager stays the same throughout. Without it, `act` would go on working
    // with the catalogue it read first.
    await act("refresh-marketplace");
  };
  await offer("1.0.0");
  await act("install", { id: PLAIN });
  await offer("1.1.0", "one.example");
  // Without `confirm` this only shows the review for one.example. That is what the user has seen
  // when 1.2.0 arrives.
  await act("update", { id: PLAIN });
  await offer("1.2.0", "one.example", "two.example");
  const agree = () => act("update", { id: PLAIN, confirm: true });
  // Refused in spite of `confirm`, since two.example has not been shown yet. This answer shows it,
  // so the very same request passes the second time.
  expect(await agree()).toMatchObject({
    code: "permission-review",
    message: expect.stringContaining("Network two.example"),
  });
  expect(await agree()).toMatchObject({ message: "Updated to 1.2.0." });
});

test("a version that wants a later Vantor leaves nothing behind once it is rolled back", async () => {
  const folder = temporaryFolder();
  offerPlugins(folder, { [PLAIN]: {} });
  await open(folder).act("install", { id: PLAIN });
  offerPlugins(folder, { [PLAIN]: { version: "1.1.0", vantor: { minimum_version: "9.0.0" } } });
  // No `confirm` is needed: the new version asks for no new access. That it wants Vantor 9.0.0
  // doesn't stop the update; it shows in the status afterwards.
  await open(folder).act("update", { id: PLAIN });

  const { act, look } = open(folder);
  const status = async () => (await look({ tab: "installed" })).plugins[0]?.status;
  expect(await status()).toBe("Installed · Incompatible");
  expect((await look({ tab: "attention" })).attention).toMatchObject([
    { happened: "Requires Vantor 9.0.0 or later.", affected: "Current version: 0.5.5" },
  ]);
  await act("rollback", { id: PLAIN });
  // The minimum version has to go back together with the rest. Had 9.0.0 stayed behind, the
  // plug-in would still be incompatible, and `classify` would say nothing of the update.
  expect(await status()).toBe("Installed · Update Available");
});

test("only trusted patches without new access are applied by themselves", async () => {
  const folder = temporaryFolder();
  const verified = { publisher: { name: "Acme", trust_claim: "verified" } };
  // Each entry but `patch` fails one condition. `minor` turns 1.0.1 into 1.1.1, `unverified` has
  // no publisher with a claim, and `wider` names a host after its version, so each new version
  // asks for one more.
  const offers = (version: string) => ({
    patch: { ...verified, version },
    minor: { ...verified, version: version.replace("0.", "1.") },
    unverified: { version },
    wider: { ...verified, version, permissions: { network: { domains: [`v${version}.example`] } } },
  });
  offerPlugins(folder, offers("1.0.1"));
  const { act, look } = open(folder);
  // Just the keys are wanted here, so the version may be empty.
  for (const id of Object.keys(offers(""))) await act("install", { id });
  // `minor` is set by hand because `offers` would give 1.1.2, a mere patch on 1.1.1. With 1.2.0
  // the step is a minor one.
  offerPlugins(folder, { ...offers("1.0.2"), minor: { ...verified, version: "1.2.0" } });
  await act("refresh-marketplace");
  const versions = async () =>
    (await look({ tab: "installed" })).plugins.map(({ version }) => version);
  // In the order of `offers`: patch, minor, unverified, wider.
  const before = ["1.0.1", "1.1.1", "1.0.1", "1.0.1"];
  expect(await versions()).toEqual(before);
  // A change of policy that leaves `auto_patch` off must not update anything.
  await act("update-policy", { notify: false });
  expect(await versions()).toEqual(before);
  // Switching it on takes effect at once, without another refresh. Only the first entry moves,
  // from 1.0.1 to 1.0.2.
  await act("update-policy", { auto_patch: true });
  expect(await versions()).toEqual(["1.0.2", ...before.slice(1)]);
});

test("what security has disabled is enabled once the user has read why", async () => {
  const folder = temporaryFolder();
  offerPlugins(folder, { [PLAIN]: { name: "Plain" } });
  await open(folder).act("install", { id: PLAIN });
  const store = stored(folder);
  // The mark is written into the file by hand, between two managers. It has to be there before the
  // next one answers its first request, as the store is read at that point.
  Object.assign(store.installed[0], { security_disabled: true, security_reason: "It read a key." });
  writeFileSync(join(folder, "plugin-manager.json"), JSON.stringify(store));

  const { act, look } = open(folder);
  const { attention } = await look({ tab: "attention" });
  expect(attention).toMatchObject([{ happened: "It read a key.", action: "View Security Event" }]);
  // Without `acknowledge` the answer carries the reason, so the refusal itself is where the user
  // reads it.
  const refusal = await act("enable", { id: PLAIN });
  expect(refusal).toMatchObject({ ok: false, code: "security-review" });
  expect(refusal.message).toContain("It read a key.");
  expect(await act("enable", { id: PLAIN, acknowledge: true })).toMatchObject({ ok: true });
  expect((await look({ tab: "attention" })).attention).toEqual([]);
});

test("a risk that nobody knows keeps a plug-in out, and names its place", async () => {
  const folder = temporaryFolder();
  // The first capability gives no risk, which is allowed. "admin" is the second, hence index 1 in
  // the message.
  const capabilities = [{ id: "a" }, { id: "b", risk: "admin" }];
  offerPlugins(folder, { [PLAIN]: { capabilities } });
  const { act } = open(folder);
  const { message } = await act("install", { id: PLAIN });
  expect(message).toContain("Field: capabilities[1].risk");
  // Saving follows only an action that succeeded, so after a refused install the file doesn't even
  // exist.
  expect(readdirSync(folder)).not.toContain("plugin-manager.json");
  expect(await act("install", { id: "other" })).toMatchObject({ ok: false });
});

test("Vantor's own marketplace counts where the user's offers nothing", async () => {
  const folder = temporaryFolder();
  const { act, look } = open(folder);
  expect(await act("refresh-marketplace")).toMatchObject({
    message: "Plugin marketplace refreshed. No local marketplace manifest is available.",
  });
  mkdirSync(join(folder, "bundled"));
  offerPlugins(join(folder, "bundled"), { [PLAIN]: {} });
  const own = join(folder, "bundled/plugin-marketplace.json");
  // The manifest has one name in the user's folder and another in the bundled one, so its text is
  // copied under the second name.
  writeFileSync(join(folder, "bundled/marketplace.json"), readFileSync(own));
  // The user's marketplace does exist now, but its one entry is broken. The bundled plug-in has to
  // show all the same.
  offerPlugins(folder, { other: { entrypoint: {} } });
  await act("refresh-marketplace");
  expect((await look()).plugins.map(({ id }) => id)).toEqual([PLAIN]);
  // With the bundled folder gone, only the broken entry is left, so there is nothing to install. A
  // search that finds nothing gets a text of its own.
  rmSync(join(folder, "bundled"), { recursive: true });
  await act("refresh-marketplace");
  expect((await look()).browse_message).toBe("No plugins are ready to install.");
  expect((await look({ search: "x" })).browse_message).toMatch(/^No plugins found/);
});

// Either file is enough to shut the whole manager, whether its text is no JSON or its version is
// not 1.
test.each([
  ["plugin-manager.json", "{", "was corrupt (invalid JSON)"],
  ["plugin-manager.json", `{"schemaVersion":2}`, "uses an unsupported schema version"],
  ["plugin-connections.json", `{"schemaVersion":2}`, "uses an unsupported schema version"],
])("a broken %s (%s) is kept, and all stays shut until the next start", async (name, text, why) => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, name), text);
  const { act, look } = open(folder);
  await expect(look()).rejects.toThrow(why);
  // The second request fails for the same reason as the first, although the first has already put
  // the broken file aside. It must not start over with an empty store.
  await expect(act("refresh-marketplace")).rejects.toThrow(why);
  // Exactly one file is left, the copy, with its text unchanged. The original name is free, so the
  // next manager starts empty.
  const [copy = "", ...others] = readdirSync(folder);
  expect(others).toEqual([]);
  expect(readFileSync(join(folder, copy), "utf8")).toBe(text);
  expect(await open(folder).look()).toMatchObject({ plugins: [] });
});

test("filters and the search choose among what a tab shows", async () => {
  const folder = temporaryFolder();
  const vantor = { publisher: { name: "Vantor", trust_claim: "first-party" } };
  offerPlugins(folder, {
    [PLAIN]: { ...vantor, categories: ["Databases"] },
    [TRACKER]: { connections: [TRACKER_CONNECTION], capabilities: [{ id: "a", group: "Issues" }] },
  });
  const { act, look } = open(folder);
  const found = async (query: Partial<PluginManagerQuery>) =>
    (await look(query)).plugins.map(({ id }) => id);
  expect(await found({ filter: "first-party" })).toEqual([PLAIN]);
  expect(await found({ filter: "third-party" })).toEqual([TRACKER]);
  expect(await found({ filter: "category:Databases" })).toEqual([PLAIN]);
  // The word occurs only as the group of a capability and in other case, so the search covers
  // both.
  expect(await found({ search: "ISSUES" })).toEqual([TRACKER]);
  expect(await found({ search: "secrets" })).toEqual([TRACKER]);

  const answer = await act("install", { id: TRACKER });
  // The tracker comes with a connection type, and the answer asks for the next step at once.
  expect(answer).toMatchObject({ message: "Installed. Configure now?" });
  await act("install", { id: PLAIN });
  await act("disable", { id: PLAIN });
  const installed = (filter: string) => found({ tab: "installed", filter });
  // The tracker requires a connection and has none, which is the condition "setup".
  expect(await installed("needs-setup")).toEqual([TRACKER]);
  expect(await installed("disabled")).toEqual([PLAIN]);
  expect(await installed("update")).toEqual([]);
  // A plug-in the user has disabled needs no attention, so only the tracker is listed. It was
  // offered without a name and goes by its id.
  expect((await look({ tab: "attention" })).attention).toMatchObject([
    { title: TRACKER, happened: "This plugin still needs a connection.", action: "Configure" },
  ]);
});

test("without a way to test, a connection keeps its references and is never applied", async () => {
  const folder = temporaryFolder();
  offerPlugins(folder, { [TRACKER]: { connections: [TRACKER_CONNECTION] } });
  // `open` passes no probe, so the manager takes NO_PROBE and no test can succeed.
  const { act } = open(folder);
  await act("install", { id: TRACKER });
  const { id: connection_id } = await act("add-connection", {
    plugin_id: TRACKER,
    type: "cloud",
    name: " Work ",
  });
  const draft = (token: string) =>
    act("set-draft", { connection_id, auth: "token", values: { token } });
  // What was typed is refused, and the message doesn't repeat it. The stored file is searched for
  // it further down.
  expect(await draft("made-up-secret")).toEqual({
    ok: false,
    code: "draft-rejected",
    message: "Access token must be a Keyring or external credential reference.",
  });
  expect(await draft("keyring://tracker")).toMatchObject({ ok: true });
  const reason = "No provider probe is registered. The saved configuration was kept.";
  expect(await act("test-connection", { connection_id })).toMatchObject({ message: reason });
  // The draft has not passed a test, so it isn't applied, though its values stay.
  expect(await act("apply-connection", { connection_id })).toMatchObject({ code: "apply-failed" });
  // Production asks for a confirmation first; "test" below goes through without one.
  expect(await act("set-environment", { connection_id, environment: "production" })).toMatchObject({
    code: "confirm",
  });
  await act("set-environment", { connection_id, environment: "test" });

  const again = open(folder);
  const { detail } = await again.look({ detail_id: TRACKER, connection_id });
  // All of this comes from the files, by way of a new manager. The state "unreachable" counts as
  // broken, which gives the plug-in its status, and the name has lost its outer blanks.
  expect(detail).toMatchObject({
    status: "Installed · Needs Attention",
    connections: [
      {
        name: "Work",
        state: "unreachable",
        environment: "test",
        health: reason,
        open: true,
        credentials: [{ ref: "keyring://tracker" }],
        fields: [{ id: "token", secret: true }, { id: "endpoint" }, { id: "region" }],
      },
    ],
  });
  expect(readFileSync(join(folder, "plugin-connections.json"), "utf8")).not.toContain("made-up");

  const attention = async () => (await again.look({ tab: "attention" })).attention;
  expect(await attention()).toMatchObject([{ title: "Work", happened: reason }]);
  // A disabled plug-in is judged before its connections are looked at, so the connection's trouble
  // is no longer reported.
  await again.act("disable", { id: TRACKER });
  await again.act("repair-connection", { connection_id });
  expect(await attention()).toEqual([]);
});

test("a request without an action is refused, and an unknown one is answered", async () => {
  expect(() => parsePluginManagerAction({ action: "" })).toThrow("Rejected plugin action");
  const { act } = open(temporaryFolder());
  // "toString" is a name that every plain object inherits. It must be answered like any other
  // unknown action.
  expect(await act("toString")).toEqual({
    ok: false,
    message: "Unsupported plugin action: toString",
  });
});
