/*
 * Sends requests through answerRequest as the app's page would, and checks the answers, the events
 * that reach the window and the state of the services. The desktop is made of small fakes: picked
 * holds what the file dialog returns, power the listeners for power events, and received what was
 * sent to the one window. The tests share these and one keyring, which beforeAll creates. Their
 * order matters, as the lock tests leave it unlocked for the later ones that store secrets.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { Answer, ChannelName, Payload } from "../../bridge/contract";
import type { ConnectionRecord } from "../../common/connections";
import type { Desktop, DesktopWindow, PowerEvent } from "../../desktop/desktop";
import { liveValue } from "../../test/made-up-secrets";
import { temporaryFolder } from "../../test/temporary-folder";
import { rememberPage } from "../core/app-sender";
import { registerCoreRequests } from "../core/core-requests";
import { answerRequest } from "../core/requests";
import { createServices } from "../services";
import { approvalText } from "./approval-text";
import { registerSecurityRequests } from "./requests";

const PAGE = "https://vantor.internal/";
const base = temporaryFolder(afterAll);
// Set before the services are created; the import test later searches this folder for the secret.
process.env.XDG_CONFIG_HOME = join(base, "config");

const picked: string[] = [];
const received: [channel: string, payload: unknown][] = [];
const power = new Map<PowerEvent, () => void>();
const window = { send: (...event: [string, unknown]) => void received.push(event) };
const services = createServices({
  windows: () => [window as unknown as DesktopWindow],
  // Empties the list: a picked path is returned once, and with none the dialog counts as
  // cancelled.
  openFile: async () => picked.splice(0),
  onPower: (event: PowerEvent, listener: () => void) => void power.set(event, listener),
} as unknown as Desktop);
registerCoreRequests(services, async () => false);
registerSecurityRequests(services);
rememberPage(PAGE);

/**
 * Speaks as the main frame of a page; another url plays a page that is not the app's own.
 */
function ask<C extends ChannelName>(channel: C, payload?: Payload<C>, url = PAGE) {
  const sender = { pageId: 1, mainFrame: true, url, window: undefined };
  return answerRequest(channel, payload, sender) as Promise<Answer<C>>;
}

function states() {
  return received
    .filter(([channel]) => channel === "vantor:keyring:state")
    .map(([, status]) => (status as { state: string }).state);
}

const passphrase = "p";
beforeAll(async () => {
  await services.startAutomaticLocks();
  await ask("vantor:keyring:create", { passphrase });
});

test("a lock reaches every window, and takes approvals and a chosen key along", async () => {
  const request = {
    jobId: "job",
    conversationId: "",
    capability: "c",
    connection: "",
    actionClass: "a",
    ...approvalText("drop"),
  };
  // Not awaited yet, because the answer depends on the decision made below.
  const outcome = services.approvals.request(request, 10_000);
  const [card] = await ask("vantor:agent:approvals");
  const decision = { approvalId: card?.approvalId ?? "", allow: true, applyToJob: true };
  expect(await ask("vantor:agent:approval-decide", decision)).toBe(true);
  // The second request gets no decision of its own before its short limit of 10: its "allow" comes
  // from applyToJob.
  expect([await outcome, await services.approvals.request(request, 10)]).toEqual([
    "allow",
    "allow",
  ]);
  const attachment = services.sshKeyStaging.stage("key", "key.pem", "ssh-rsa");

  for (const event of ["suspend", "lock-screen", "resume"] as const) {
    await ask("vantor:keyring:status");
    received.length = 0;
    // The states are read right after this call, so the lock has to be announced before the
    // listener returns.
    power.get(event)?.();
    expect(states()).toEqual(["locked"]);
    await ask("vantor:keyring:unlock", { passphrase });
    expect(states()).toEqual(["locked", "unlocked"]);
  }
  expect(services.sshKeyStaging.peek(attachment)).toBeUndefined();
  // The same request was allowed above for the whole job; now it times out, so the lock has ended
  // that approval.
  expect(await services.approvals.request(request, 10)).toBe("timed_out");
});

test("a flood of questions reaches the windows in a few lists", async () => {
  const lists = () => received.filter(([channel]) => channel === "vantor:agent:approvals-event");
  const all = new AbortController();
  const request = {
    jobId: "",
    conversationId: "",
    capability: "c",
    connection: "",
    actionClass: "a",
  };
  // Approvals still open from earlier would be in the lists too, so the counts below start from
  // here.
  const before = (await ask("vantor:agent:approvals")).length;
  received.length = 0;
  for (let count = 0; count < 500; count += 1) {
    void services.approvals.request({ ...request, preview: `${count}` }, 10_000, all.signal);
    // Pauses after requests 0, 100, 200, 300 and 400 let the event loop turn, so that lists can go
    // out in between and the flood isn't a single burst.
    if (count % 100 === 0) await new Promise(setImmediate);
  }
  await expect.poll(() => lists().at(-1)?.[1]).toHaveLength(before + 500);
  all.abort();
  await expect.poll(() => lists().at(-1)?.[1]).toHaveLength(before);
  expect(lists().length).toBeLessThan(50);
});

test("locks after the chosen minutes without activity", async () => {
  vi.useFakeTimers();
  try {
    await ask("vantor:settings:patch", { keyringIdleLockMinutes: 5 });
    vi.advanceTimersByTime(4 * 60_000);
    await ask("vantor:keyring:activity");
    // Stops one millisecond before five minutes have passed since the activity. Without that
    // activity the lock would have come one minute into this step.
    vi.advanceTimersByTime(5 * 60_000 - 1);
    expect(services.requireKeyring().isUnlocked()).toBe(true);
    // Anybody else's word doesn't count.
    await ask("vantor:keyring:activity", undefined, "https://elsewhere.example/");
    // The call from elsewhere must not restart the five minutes, or the keyring would still be
    // open after this.
    vi.advanceTimersByTime(1);
    expect(services.requireKeyring().isUnlocked()).toBe(false);
    vi.useRealTimers();
    await ask("vantor:settings:patch", { keyringIdleLockMinutes: 0 });
    await ask("vantor:keyring:unlock", { passphrase });
    vi.useFakeTimers();
    vi.advanceTimersByTime(24 * 60 * 60_000);
    // 0 turns the idle lock off: a whole day passes and nothing locks.
    expect(services.requireKeyring().isUnlocked()).toBe(true);
  } finally {
    // Needed after a failed check too, or the later tests would run on a clock that stands still.
    vi.useRealTimers();
  }
});

test("imports a .env file that the user picks", async () => {
  const path = join(base, "prod.env");
  writeFileSync(path, `DB_PASSWORD='${liveValue}'\nOTHER=1`);
  const target = { scope: "global" } as const;
  expect(await ask("vantor:keyring:import", target)).toMatchObject({ cancelled: true });
  picked.push(path);
  expect(await ask("vantor:keyring:import", target)).toEqual({
    imported: 2,
    skipped: 0,
    cancelled: false,
  });
  // A text in the payload would take the place of the file that the user picks, so the whole
  // request is refused.
  const smuggled = { ...target, text: "A=1" };
  await expect(ask("vantor:keyring:import", smuggled)).rejects.toThrow("Rejected keyring request");

  // Neither the page nor any file learns the value.
  expect(JSON.stringify([received, await ask("vantor:security:summary")])).not.toContain(liveValue);
  const userData = join(base, "config");
  const files = readdirSync(userData, { recursive: true, withFileTypes: true });
  for (const file of files.filter((each) => each.isFile())) {
    // Without an encoding the file is read as a Buffer, so this looks for the bytes of the value,
    // in binary files too.
    expect(readFileSync(join(file.parentPath, file.name)).includes(liveValue)).toBe(false);
  }
});

test("keeps secrets that connections use, until the user has seen them", async () => {
  const web = { kind: "ssh", alias: "web", privateKeyName: "KEY", projectId: null };
  // Replaces the loader on the shared services; the end of the test sets it to an empty list for
  // what follows.
  services.loadConnections = async () => [web as ConnectionRecord];
  const secret = { name: "KEY", scope: "global" } as const;
  await ask("vantor:keyring:put", { ...secret, description: "", value: "v" });
  expect(await ask("vantor:keyring:dependents", secret)).toEqual([
    { alias: "web", kind: "ssh", use: "SSH private key" },
  ]);
  await expect(ask("vantor:keyring:delete", secret)).rejects.toThrow(
    "Cannot delete this secret: it is used by web (SSH private key). Edit those connections first, or confirm the deletion in Security.",
  );
  const confirmed = { ...secret, acknowledgeDependents: true };
  expect(await ask("vantor:keyring:delete", confirmed)).toEqual({ state: "unlocked" });
  services.loadConnections = async () => [];
});

test("scans the granted folders anew when the safeguard changes", async () => {
  const project = join(base, "project");
  mkdirSync(project);
  writeFileSync(join(project, "a.env"), `API_KEY=${liveValue}`);
  await services.projectRoots.addProjectRoot(project);
  await ask("vantor:safeguard-scope:rescan", {});
  const summary = () => ask("vantor:safeguard-scope:summary");
  // The scan may end after the rescan request is answered, so the summary is polled.
  await expect.poll(summary).toMatchObject({ fileCount: 1 });
  await ask("vantor:security:safeguard-set", { enabled: false });
  await expect.poll(summary).toMatchObject({ visible: false });
});
