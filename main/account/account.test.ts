/*
 * Runs the whole account against a fake service and a temporary folder. `setUp` gives a test its
 * own folder and service, and `start` makes a new account over the same files, which stands for a
 * restart: what a second `start` still knows must have been on the disk. Tests steer the service
 * through `service.state`, where `reply` replaces an answer and `user` and `policy` set what it
 * tells. Many tests end with one more refresh, because a refresh token works once and so proves
 * that the newest one was kept.
 */
import { generateKeyPairSync } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { startAccountService, visitAsBrowser } from "../../test/fakes/account-service";
import { temporaryFolder } from "../../test/temporary-folder";
import { createTeamPolicyStore } from "../security/team-policy";
import { readTeamPolicyFields } from "../security/team-policy-fields";
import { type AccountInput, createAccount } from "./account";
import { createAccountFile } from "./account-file";
import { createAccountCredentials } from "./credential-store";

/**
 * A keyring that stays locked and yields nothing, for the tests that aren't about moving tokens
 * out of it.
 */
const NO_VAULT = {
  isUnlocked: () => false,
  copySecretForOperation: () => undefined,
  delete: () => Promise.reject(new Error("Locked")),
};
const BLOCKS_PUSHES = {
  id: "p1",
  version: 1,
  rules: [{ action_id: "git.push", decision: "BLOCK" as const }],
};

/** A user's computer, the account service, and Vantor as often as it is started. */
async function setUp() {
  const userDataRoot = temporaryFolder();
  const service = await startAccountService();
  onTestFinished(service.stop);
  // `questions` counts how often storage was asked for while it was closed, which stands for the
  // system's password prompt.
  const secretService = { isOpen: true, questions: 0, decrypted: [] as Uint8Array[] };
  const encryption = {
    async available() {
      if (!secretService.isOpen) secretService.questions += 1;
      return secretService.isOpen;
    },
    // XOR with the same byte undoes itself, so both directions share one formula: 0x41 becomes
    // 0x1b, and 0x1b becomes 0x41 again. It is enough to keep the plain tokens out of the files.
    encrypt: async (bytes: Uint8Array) => bytes.map((byte) => byte ^ 0x5a),
    async decrypt(bytes: Uint8Array) {
      const plain = bytes.map((byte) => byte ^ 0x5a);
      // This is the very array that the caller gets, not a copy, so a test can see later whether
      // the caller has wiped it.
      secretService.decrypted.push(plain);
      return plain;
    },
  };
  const teamPolicy = createTeamPolicyStore(userDataRoot, readTeamPolicyFields);
  const start = (options: Partial<AccountInput> = {}) =>
    createAccount({
      credentials: createAccountCredentials(userDataRoot, encryption),
      accountFile: createAccountFile(userDataRoot),
      teamPolicy,
      keyring: () => NO_VAULT,
      openBrowser: visitAsBrowser,
      origin: () => service.origin,
      ...options,
    });

  const accountPath = join(userDataRoot, "account.json");
  return {
    userDataRoot,
    service,
    secretService,
    teamPolicy,
    start,
    // Folders are listed too, and so are temporary files that were left behind.
    files: () => readdirSync(userDataRoot, { recursive: true }).map(String).sort(),
    /** As if an hour had gone by here. */
    expireAccessToken() {
      // Only the stored time moves into the past. The tokens stay good, so an account that reads
      // this file finds its access token due and can refresh it.
      const file = JSON.parse(readFileSync(accountPath, "utf8"));
      writeFileSync(accountPath, JSON.stringify({ ...file, accessExpiresAt: "2020-01-01T00:00Z" }));
    },
    /** A disk that takes no more of this file. */
    refuseWrites(name: string) {
      vi.spyOn(console, "warn").mockImplementation(() => undefined);
      onTestFinished(() => void vi.restoreAllMocks());
      // A folder now stands where the store would write its temporary file, so the write fails.
      // `recursive` also makes the parent folder when nothing has been stored yet.
      mkdirSync(join(userDataRoot, `${name}.tmp`), { recursive: true });
      return () => rmSync(join(userDataRoot, `${name}.tmp`), { recursive: true });
    },
    /** Holds the service's next answers to token requests back until they are let go. */
    holdTokens() {
      // The promise runs its callback at once, so `letGo` is the real resolver by the time it is
      // returned. The empty function only satisfies the type checker.
      let letGo: () => void = () => undefined;
      const held = new Promise<void>((resolve) => {
        letGo = resolve;
      });
      service.state.reply = async (path, form) => {
        if (path !== "/app/oauth/token") return undefined;
        // This comes before the wait: the service deals with the request when it arrives, and just
        // the answer is late. That is the case in which a used refresh token could be lost.
        const answer = service.giveTokens(form);
        await held;
        return answer;
      };
      return letGo;
    },
    // Sign-ins and refreshes both ask for tokens here, so after one sign-in the first refresh is
    // request number two.
    tokenRequests: () => service.seen.filter((path) => path.startsWith("/app/oauth/token")).length,
  };
}

const ADA = {
  state: "authenticated",
  displayName: "Ada Example",
  organizationName: "Example Works",
  message: null,
};
const SIGNED_OUT = {
  state: "signed-out",
  displayName: null,
  organizationName: null,
  message: null,
};
const BOB = { display_name: "Bob", organization_name: "Other Works", organization_id: "ow" };

test("signs in with the browser and is still signed in after a restart", async () => {
  const { start, service, secretService, files, userDataRoot } = await setUp();
  const account = start();
  expect(await account.status()).toEqual(SIGNED_OUT);
  expect(await account.signIn()).toEqual(ADA);
  expect(await start().status()).toEqual(ADA);
  expect(await start().refresh()).toEqual(ADA);
  // Without this, the loop below would also pass if nothing had been decrypted.
  expect(secretService.decrypted.length).toBeGreaterThan(1);
  for (const token of secretService.decrypted) expect(token.every((byte) => byte === 0)).toBe(true);
  const stored = ["account-credentials/credentials.json", "account.json"].map((name) =>
    readFileSync(join(userDataRoot, name), "utf8"),
  );
  for (const secret of service.secrets) expect(stored.join("\n")).not.toContain(secret);

  // The sign-out is done by an account that has just started, so it has to work from the files
  // alone. The empty credentials folder may remain.
  expect(await start().signOut()).toEqual(SIGNED_OUT);
  expect(files()).toEqual(["account-credentials"]);
});

test("keeps the organisation's rules until the user signs out", async () => {
  const { start, service, teamPolicy } = await setUp();
  service.state.policy = BLOCKS_PUSHES;
  const account = start();
  await account.signIn();
  const rules = async () => [...(await teamPolicy.decisions())];
  expect(await rules()).toEqual([["git.push", "block"]]);

  service.state.policy = {
    ...BLOCKS_PUSHES,
    version: 2,
    rules: [{ action_id: "git.push", decision: "ASK" as "BLOCK" }],
  };
  expect(await account.backgroundRefresh()).toBe("refreshed");
  expect(await rules()).toEqual([["git.push", "ask"]]);

  // The next refresh is refused for good, which ends the session. After that `canRefresh` answers
  // false, so the second background refresh is skipped without asking the service.
  service.endRefreshTokens();
  expect(await account.backgroundRefresh()).toBe("expired");
  expect(await account.backgroundRefresh()).toBe("skipped");
  expect(await account.status()).toMatchObject({
    state: "expired",
    message: "The session expired.",
  });
  // An expired session keeps its policy: `forget` drops it only for a sign-out. Otherwise letting
  // a session run out would be a way round the rules.
  expect(await rules()).toEqual([["git.push", "ask"]]);

  await account.signOut();
  expect(await rules()).toEqual([]);
});

test.each(["refresh", "signIn"] as const)(
  "%s follows whatever policy the organisation has, but none that is not sound",
  async (act) => {
    const { start, service, teamPolicy, userDataRoot } = await setUp();
    const { state } = service;
    state.policy = BLOCKS_PUSHES;
    const account = start();
    await account.signIn();
    const rules = async () => [...(await teamPolicy.decisions())].join();

    // The policy comes with another key and other rules under the same id and version, and is
    // still taken.
    state.signingKey = generateKeyPairSync("ed25519");
    const rulesFor = (action_id: string) => [{ action_id, decision: "BLOCK" as const }];
    state.policy = { ...BLOCKS_PUSHES, rules: rulesFor("git.commit") };
    expect(await account[act]()).toEqual(ADA);
    expect(await rules()).toBe("git.commit,block");
    state.policy = { id: "p2", version: 2, rules: rulesFor("git.status") };
    expect(await account[act]()).toEqual(ADA);
    expect(await rules()).toBe("git.status,block");

    // For the same id the version falls from 2 to 1. The policy is refused and the stored one goes
    // on, but the sign-in or refresh itself succeeds, with a message.
    state.policy = { id: "p2", version: 1, rules: rulesFor("git.push") };
    const refused = { ...ADA, message: "The account or its team policy could not be verified." };
    expect(await account[act]()).toEqual(refused);
    expect(await rules()).toBe("git.status,block");

    // Version 3 is newer than the stored 2, so the refusal below can only come from the envelope.
    // The same policy is taken later, once the envelope is whole.
    state.policy = { id: "p2", version: 3, rules: rulesFor("git.push") };
    state.tokenExtras = { policy_envelope: { schema_version: 1, key_id: "key 1" } };
    expect(await account[act]()).toMatchObject({ message: refused.message });
    expect(await rules()).toBe("git.status,block");
    // A refresh token works once: the one that came with the policy must have been kept.
    state.tokenExtras = {};
    expect(await account.refresh()).toEqual(ADA);
    expect(await rules()).toBe("git.push,block");

    // While it is damaged no agent works, and the chat names these two ways out.
    writeFileSync(join(userDataRoot, "team-policy.json"), "{");
    expect(await account[act]()).toEqual(ADA);
    expect(await rules()).toBe("git.push,block");
  },
);

test.each(["signOut", "signIn"] as const)(
  "a refresh answered after %s changes nothing",
  async (act) => {
    const { start, service, holdTokens, tokenRequests } = await setUp();
    const account = start();
    await account.signIn();
    const letGo = holdTokens();
    const refresh = account.refresh();
    // The refresh must have reached the service before the user acts; otherwise it might never be
    // sent, and no late answer would be tested.
    await vi.waitFor(() => expect(tokenRequests()).toBe(2));
    // The held request keeps its own wait. Taking `reply` away lets the token request of the
    // second sign-in be answered at once.
    service.state.reply = undefined;
    service.state.user = BOB;
    const after = await account[act]();
    letGo();
    // The refresh finds that another era has begun and reports how things stand now, not what its
    // own answer brought.
    expect(await refresh).toEqual(after);
    expect(await account.status()).toEqual(after);
    // A new account reads the files, which shows that the late answer didn't reach them either.
    expect(await start().status()).toEqual(after);
    expect(after.displayName).toBe(act === "signIn" ? "Bob" : null);
  },
);

test.each(["signOut", "signIn"] as const)(
  "a sign-in answered after %s changes nothing",
  async (act) => {
    const { start, service, holdTokens, tokenRequests } = await setUp();
    const account = start();
    const letGo = holdTokens();
    const first = account.signIn();
    // Once tokens are asked for, the browser has already come back, so a second sign-in isn't
    // refused as one too many.
    await vi.waitFor(() => expect(tokenRequests()).toBe(1));
    service.state.reply = undefined;
    service.state.user = BOB;
    const after = await account[act]();
    letGo();
    // What the first sign-in returns doesn't matter. It has to be finished, so that anything it
    // might still store would show in the status below.
    await first;
    expect(await account.status()).toEqual(after);
    expect(after.displayName).toBe(act === "signIn" ? "Bob" : null);
  },
);

test("a refresh that begins while a sign-in is being stored leaves it its tokens", async () => {
  const { start, userDataRoot } = await setUp();
  await start().signIn();
  const accountFile = createAccountFile(userDataRoot);
  const refreshes: Promise<unknown>[] = [];
  const account = start({
    accountFile: {
      ...accountFile,
      async save(file) {
        // The promise is collected, not awaited: a refresh waits for its turn behind the sign-in
        // that is calling this very function, so each would hold up the other.
        refreshes.push(account.refresh());
        // The pause lets the refresh read what is stored while the sign-in is only half written.
        await new Promise((resolve) => setTimeout(resolve, 50));
        await accountFile.save(file);
      },
    },
  });
  expect(await account.signIn()).toEqual(ADA);
  expect(await Promise.all(refreshes)).toEqual([ADA]);
  // This would fail if the refresh had used up the token that the sign-in was storing.
  expect(await start().refresh()).toEqual(ADA);
});

test("whatever happens at the same time, the user's last act counts", async () => {
  const { start, service } = await setUp();
  // Answers take up to 12 ms and acts follow each other within about 15 ms, so they overlap in
  // changing ways.
  const pause = (most: number) =>
    new Promise((resolve) => setTimeout(resolve, Math.random() * most));
  let browserCame: () => void = () => undefined;
  service.state.reply = async (path) => {
    if (path === "/app/authorize") browserCame();
    await pause(12);
    return undefined;
  };
  const account = start();
  const acts = ["signIn", "signOut", "refresh", "status", "backgroundRefresh", "services"] as const;
  for (let round = 1; round <= 15; round += 1) {
    const story: string[] = [];
    const all: Promise<unknown>[] = [];
    // Undefined means that no act of this round has decided anything, null that the user signed
    // out last, and a text is the name of the last sign-in that got through. A sign-in as "User
    // 3.2" followed by a sign-out and a refresh gives null.
    let last: string | null | undefined;
    for (let count = 1; count <= 8; count += 1) {
      const act = acts[Math.floor(Math.random() * acts.length)] ?? "status";
      const name = `User ${round}.${count}`;
      // The name is unique to the act, so the final status tells which sign-in has won.
      service.state.user = { ...BOB, display_name: name };
      story.push(`${act} (${name})`);
      const answer = account[act]();
      all.push(answer);
      if (act === "signOut") last = null;
      // Another sign-in is refused while the browser is waited for.
      if (act === "signIn") {
        const opened = new Promise<void>((resolve) => {
          browserCame = resolve;
        });
        // `opened` resolves to undefined, so a value here means that the sign-in was answered
        // before the browser came, and it doesn't count as the user's last word.
        const refusal = await Promise.race([answer, opened]);
        if (!refusal) last = name;
      }
      await pause(15);
    }
    await Promise.all(all);
    // The account carries its state over from the round before, about which this round has no
    // expectation.
    if (last === undefined) continue;
    // The order is random, so the story is the only record of what led to a failure.
    expect((await account.status()).displayName, story.join(", ")).toBe(last);
    expect((await start().status()).displayName, story.join(", ")).toBe(last);
  }
});

test("asks the service once for all who wait, and takes an answer that comes late", async () => {
  const { start, expireAccessToken, holdTokens, tokenRequests } = await setUp();
  await start().signIn();
  expireAccessToken();
  const letGo = holdTokens();
  // With a patience of 100 ms the three callers give up together, while the one request they share
  // goes on.
  const account = start({ patienceMs: 100 });
  const offline = { ...ADA, state: "offline", message: "Corvendex is offline." };
  const all = Promise.all([account.status(), account.refresh(), account.backgroundRefresh()]);
  expect(await all).toEqual([offline, offline, "offline"]);
  // The limit counts from the start of the refresh. Somebody who joins after 120 ms has max(0, 100
  // - 120) = 0 ms left and hears at once that the service is offline.
  expect(await account.status()).toEqual(offline);
  letGo();
  await vi.waitFor(async () => expect(await account.status()).toEqual(ADA));
  // A refresh token works once: had the answer been lost, this one would end the session.
  expect(await account.refresh()).toEqual(ADA);
  // One request for the sign-in, one for the refresh that everybody shared, and one for the last
  // refresh.
  expect(tokenRequests()).toBe(3);
});

test("tells soon how things stand, however long a refresh takes", async () => {
  const { start, expireAccessToken, holdTokens } = await setUp();
  await start().signIn();
  expireAccessToken();
  const letGo = holdTokens();
  const account = start();
  const refresh = account.refresh();
  // `status` waits 3 seconds at most and `refresh` 15, so the status comes first although both
  // wait for the same request. Giving up doesn't cancel it, and the earlier caller still gets the
  // real answer.
  expect(await Promise.race([refresh, account.status()])).toMatchObject({ state: "offline" });
  letGo();
  expect(await refresh).toEqual(ADA);
  expect(await account.status()).toEqual(ADA);
});

// Trouble that may pass counts as offline, and an answer that can't be used as an error. Neither
// may end the session.
test.each([
  ["hangs up", { status: 503, body: "" }, "offline"],
  ["is overloaded", { status: 429, body: {} }, "offline"],
  ["sends a page", { status: 200, body: "<html>" }, "error"],
  ["leads elsewhere", { status: 302, headers: { location: "http://127.0.0.1:1/" } }, "error"],
  ["sends something else", { status: 200, body: { token_type: "bearer" } }, "error"],
  ["suspends the organisation", { status: 403, body: { error: "org_suspended" } }, "error"],
])("stays signed in while the service %s", async (_case, reply, state) => {
  const { start, service, files } = await setUp();
  const account = start();
  await account.signIn();
  const before = files();
  service.state.reply = () => reply;
  expect(await account.refresh()).toMatchObject({ state });
  // This compares names only. That the stored token still works is shown by the refresh at the
  // end.
  expect(files()).toEqual(before);
  service.state.reply = undefined;
  expect(await account.refresh()).toEqual(ADA);
});

test("uses new tokens that a full disk doesn't take, and writes them with the next", async () => {
  const { start, expireAccessToken, refuseWrites } = await setUp();
  const account = start();
  await account.signIn();
  expireAccessToken();
  const names = ["account-credentials/credentials.json", "account.json"];
  const free = names.map(refuseWrites);
  const unsaved = { ...ADA, message: "Could not store the account." };
  expect(await account.refresh()).toEqual(unsaved);
  expect(await account.status()).toEqual(unsaved);
  // The token used here came with the refresh before and is in no file, so it must have been kept
  // in memory.
  expect(await account.refresh()).toEqual(unsaved);
  for (const mend of free) mend();
  expect(await account.refresh()).toEqual(ADA);
  expect(await start().refresh()).toEqual(ADA);
});

test("leaves nothing of a sign-in that can't be stored", async () => {
  const { start, service, files, refuseWrites } = await setUp();
  service.state.policy = BLOCKS_PUSHES;
  // Only this file refuses to be written, so credentials and policy that could be stored have to
  // be taken back.
  const mend = refuseWrites("account.json");
  const account = start();
  const failed = { ...SIGNED_OUT, state: "error", message: "Could not store the account." };
  expect(await account.signIn()).toEqual(failed);
  // The error belongs to the attempt. Afterwards the account is simply signed out.
  expect(await account.status()).toEqual(SIGNED_OUT);
  // The blocking folder has to go first, or it would be listed among the files.
  mend();
  expect(files()).toEqual(["account-credentials"]);
});

test("a sign-in that a full disk doesn't take leaves the organisation's rules as they were", async () => {
  const { start, service, teamPolicy, refuseWrites } = await setUp();
  service.state.policy = BLOCKS_PUSHES;
  await start().signIn();
  // Each round blocks another file, so the old policy has to survive wherever the storing breaks
  // off.
  for (const name of ["team-policy.json", "account.json", "account-credentials/credentials.json"]) {
    const mend = refuseWrites(name);
    // The first four letters of the file name, such as "team", make an id that differs from "p1",
    // so a policy wrongly kept would show.
    service.state.policy = { id: name.slice(0, 4), version: 1, rules: BLOCKS_PUSHES.rules };
    expect(await start().signIn()).toMatchObject({ message: "Could not store the account." });
    mend();
    const stored = await teamPolicy.load();
    // A policy that can't be loaded gives false here, which fails as well.
    expect(stored.state === "valid" && stored.policy.policyId, name).toBe("p1");
  }
});

test("a clock that is put right while the service answers keeps nobody waiting", async () => {
  const { start, teamPolicy } = await setUp();
  await start().signIn();
  const realNow = Date.now;
  // The clock is two hours slow: 7,200,000 ms. An expiry reckoned on it as one hour ahead lies an
  // hour in the past as soon as `clear` puts the clock right, in the midst of storing. Starting
  // and awaiting another refresh at that point would wait for itself.
  const clock = vi.spyOn(Date, "now").mockImplementation(() => realNow() - 7_200_000);
  onTestFinished(() => clock.mockRestore());
  const clear = async () => {
    clock.mockRestore();
    await teamPolicy.clear();
  };
  const account = start({ teamPolicy: { ...teamPolicy, clear } });
  expect(await account.refresh()).toEqual(ADA);
  expect(await account.status()).toEqual(ADA);
});

test("changes nothing for somebody who never signed in, and asks for no password", async () => {
  const { start, secretService, tokenRequests, files } = await setUp();
  secretService.isOpen = false;
  const account = start();
  expect(await account.refresh()).toEqual(SIGNED_OUT);
  expect(await account.status()).toEqual(SIGNED_OUT);
  expect(await account.backgroundRefresh()).toBe("skipped");
  expect(await account.signOut()).toEqual(SIGNED_OUT);
  // Even the sign-out leaves no trace: no question, no request, and not so much as an empty
  // folder.
  expect([secretService.questions, tokenRequests(), files()]).toEqual([0, 0, []]);
});

test("asks for the system's password once, and again when the user wants something", async () => {
  const { start, secretService } = await setUp();
  await start().signIn();
  secretService.isOpen = false;
  const account = start();
  const message =
    "Your sign-in is kept in the system's keyring, which is locked. “Refresh Team” in the account settings tries again.";
  const locked = { ...SIGNED_OUT, message, isLocked: true };
  const refused = { ...SIGNED_OUT, state: "error" };
  for (const _again of [1, 2, 3]) expect(await account.status()).toEqual(locked);
  expect(await account.backgroundRefresh()).toBe("skipped");
  // Three looks and a background refresh share one question. Only the refresh that the user asks
  // for puts it again.
  expect(secretService.questions).toBe(1);
  expect(await account.refresh()).toEqual(locked);
  expect(secretService.questions).toBe(2);
  const notStored = { ...refused, message: "Could not store the account." };
  expect(await account.signIn()).toEqual(notStored);
  const unavailable = "Secure credential storage is unavailable on this system.";
  expect(await account.reauthenticate()).toEqual({ ...refused, message: unavailable });
  secretService.isOpen = true;
  // The same account goes on with the tokens from before, so the failed attempts have not
  // overwritten them.
  expect(await account.refresh()).toEqual(ADA);
});

test("moves tokens of an earlier version out of the keyring when it is open", async () => {
  const { start, service, userDataRoot } = await setUp();
  const first = start();
  await first.signIn();
  // This relies on the order in which the fake service lists its secrets; the first one isn't
  // needed.
  const [, access = "", refresh = ""] = service.secrets;
  // `account.json` stays, so the names are still known and only the tokens are missing.
  rmSync(join(userDataRoot, "account-credentials"), { recursive: true });
  const vault = new Map([
    ["corvendex.access", access],
    ["corvendex.refresh", refresh],
  ]);
  const keyring = (isOpen: boolean) => () => ({
    isUnlocked: () => isOpen,
    copySecretForOperation: ({ name }: { name: string }) => Buffer.from(vault.get(name) ?? ""),
    delete: async (secret: unknown) => vault.delete((secret as { name: string }).name) as never,
  });
  // A closed keyring is left as it is, and its tokens can still be moved at a later start.
  expect(await start({ keyring: keyring(false) }).status()).toEqual(SIGNED_OUT);
  const account = start({ keyring: keyring(true) });
  // Two callers at once must both see the moved tokens, and neither may find the keyring half
  // emptied.
  expect(await Promise.all([account.status(), account.status()])).toEqual([ADA, ADA]);
  expect(vault.size).toBe(0);
  // This start has the keyring that yields nothing, so the token can only come from the new store.
  expect(await start().refresh()).toEqual(ADA);
});

test("quitting waits a moment for a refresh, which would be lost", async () => {
  const { start, holdTokens, tokenRequests } = await setUp();
  const account = start();
  await account.signIn();
  const letGo = holdTokens();
  void account.refresh();
  await vi.waitFor(() => expect(tokenRequests()).toBe(2));
  // The answer arrives after `dispose` has been called. Had it not waited, the old token would be
  // used up and its successor stored nowhere.
  setTimeout(letGo, 50);
  await account.dispose();
  expect(await start().refresh()).toEqual(ADA);
});

test("keeps a broken credential file and stays shut until the restart", async () => {
  const { start, userDataRoot, files } = await setUp();
  await start().signIn();
  writeFileSync(join(userDataRoot, "account-credentials/credentials.json"), '{"version":2}');
  const account = start();
  const message = "Account credential storage requires recovery. The original data was preserved.";
  // The second look gets the same error although the broken file has been moved aside, so a
  // missing file isn't mistaken for a signed-out user in this run.
  for (const _again of [1, 2])
    expect(await account.status()).toMatchObject({ state: "error", message });
  expect(await account.reauthenticate()).toMatchObject({ state: "error", message });
  await expect(account.refresh()).rejects.toThrow("was corrupt (invalid schema)");
  expect(files().join()).toMatch(/credentials\.json\.bad-/);
  // After the restart no credential file is in place, so the user can sign in afresh.
  expect(await start().status()).toEqual(SIGNED_OUT);
});
