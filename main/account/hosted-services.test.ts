/*
 * Runs an account against a fake account service and checks what its hosted services answer, and
 * which requests they send. Every test starts with `signIn`, which gives it a folder and a service
 * of its own. It then steers the service through `service.state`, where `reply` takes the place of
 * the usual answers, and reads the requested paths from `service.seen`.
 */
import { expect, onTestFinished, test } from "vitest";
import { startAccountService, visitAsBrowser } from "../../test/fakes/account-service";
import { temporaryFolder } from "../../test/temporary-folder";
import { createTeamPolicyStore } from "../security/team-policy";
import { createAccount } from "./account";
import { createAccountFile } from "./account-file";
import { createAccountCredentials } from "./credential-store";

/** Somebody who has just signed in. */
async function signIn() {
  const userDataRoot = temporaryFolder();
  const service = await startAccountService();
  // Registered before the sign-in, so that the service is stopped even when signing in fails.
  onTestFinished(service.stop);
  // Stands in for encryption and decryption alike, as bytes that come back unchanged survive the
  // round trip.
  const same = async (bytes: Uint8Array) => bytes;
  const encryption = { available: async () => true, encrypt: same, decrypt: same };
  const account = createAccount({
    credentials: createAccountCredentials(userDataRoot, encryption),
    accountFile: createAccountFile(userDataRoot),
    teamPolicy: createTeamPolicyStore(userDataRoot),
    keyring: () => ({
      isUnlocked: () => false,
      copySecretForOperation: () => undefined,
      delete: () => Promise.reject(new Error("Locked")),
    }),
    openBrowser: visitAsBrowser,
    origin: () => service.origin,
  });
  await account.signIn();
  // Empties the list in place, so that tests count only what is requested after the sign-in.
  service.seen.length = 0;
  return { account, service };
}

const REJECTED = "Corvendex rejected the request.";

test("tells how the hosted services are, and drops what it doesn't know of them", async () => {
  const { account, service } = await signIn();
  const memory = { enabled: true, state: "degraded", reason: "health_failed", backendStatus: 503 };
  const access = { enabled: false, state: "unavailable" };
  // The reason "new" and the fractional status are fields the reader doesn't know, and they must
  // not cost the answer its two services.
  service.state.services = { memory, access: { ...access, reason: "new", backendStatus: 404.5 } };
  expect(await account.services()).toMatchObject({
    account: { state: "authenticated" },
    services: { memory, access },
  });
  // "ok" is no known state. One unreadable service is enough to reject the answer for both, though
  // the account stays signed in.
  service.state.services = { memory: { enabled: true, state: "ok" }, access };
  expect(await account.services()).toMatchObject({
    account: { state: "authenticated", message: REJECTED },
    services: null,
  });
});

test("renews the token once for all requests that needed a new one", async () => {
  const { account, service } = await signIn();
  // All five requests are now refused with their old token, yet they must share one renewal.
  // `seen` was emptied after the sign-in, so the single token path in it is that renewal.
  service.endAccessTokens();
  const answers = await Promise.all(Array.from({ length: 5 }, () => account.services()));
  for (const { services } of answers) expect(services).not.toBeNull();
  expect(service.seen.filter((path) => path.includes("token"))).toHaveLength(1);
});

test("ends the session when the service refuses new tokens too", async () => {
  const { account, service } = await signIn();
  // Refuses only the API paths. Renewing the token still works, so it is the second 401, given to
  // the fresh token, that ends the session.
  const refuse = (path: string) => (path.includes("/api/") ? { status: 401, body: {} } : undefined);
  service.state.reply = refuse;
  const expired = { state: "expired", message: "The session expired." };
  expect(await account.services()).toMatchObject({ account: expired, services: null });
  expect(await account.status()).toMatchObject(expired);
});

// A bare 503 means offline. A 401 with an HTML body is not the service's own word, so it must not
// end the session. A 503 with an error code shows that the service was reached, so the account
// keeps its state and has no message.
test.each([
  ["is overloaded", { status: 503, body: {} }, "offline", "Corvendex is offline."],
  ["has a page before it", { status: 401, body: "<html>" }, "authenticated", REJECTED],
  [
    "says what is wrong",
    { status: 503, body: { error: { code: "in_repair" } } },
    "authenticated",
    null,
  ],
])("stays signed in while the service %s", async (_case, reply, state, message) => {
  const { account, service } = await signIn();
  service.state.reply = () => reply;
  const answer = await account.services();
  expect(answer).toMatchObject({ account: { state, message }, services: null });
  expect(answer.failure).toBeDefined();
  // Only whether the services are there again is asked for while offline.
  service.seen.length = 0;
  // Memory searches stop before sending unless the account is "authenticated", hence no request in
  // the offline case and one in the others.
  await account.searchWorkspaceMemoryDetailed("x");
  expect(service.seen).toHaveLength(state === "offline" ? 0 : 1);
  // `services()` also asks while offline, and its success is what brings the state back to
  // "authenticated".
  service.state.reply = undefined;
  expect((await account.services()).services).not.toBeNull();
  expect((await account.status()).state).toBe("authenticated");
});

test("tells nothing about an account that was signed out meanwhile", async () => {
  const { account, service } = await signIn();
  // Resolves once the request has arrived, so that the sign-out surely falls into the middle of
  // it. The reply itself never settles: `answer` can only end because signing out aborts the
  // request.
  const asked = new Promise<void>((resolve) => {
    service.state.reply = () => {
      resolve();
      return new Promise(() => undefined);
    };
  });
  const answer = account.services();
  await asked;
  await account.signOut();
  expect(await answer).toMatchObject({ account: { state: "signed-out" }, services: null });
});

test("searches hosted memory", async () => {
  const { account, service } = await signIn();
  service.state.memory = [
    { id: "1", project: "app", title: "Colours of the app" },
    { id: "2", project: "web", title: "Colours of the web" },
  ];
  const ids = (rows: { id: string }[] | null) => rows?.map(({ id }) => id);
  expect(ids((await account.memorySearch({ query: "Colours" })).results)).toEqual(["1", "2"]);
  expect(ids(await account.searchProjectMemory("Colours", "web"))).toEqual(["2"]);
  expect(ids((await account.searchWorkspaceMemoryDetailed("app")).candidates)).toEqual(["1"]);
  expect(ids((await account.projectMemoryContext("app")).candidates)).toEqual(["1"]);

  // The failure has no message, so the standard one is expected, and the row of project "web" is
  // dropped because "app" was asked for.
  service.state.reply = () => ({ status: 200, body: { ok: false, results: [{ project: "web" }] } });
  expect(await account.searchProjectMemoryDetailed("x", "app")).toEqual({
    ok: false,
    message: "Memory unavailable",
    candidates: [],
  });
});

test("sends nothing for a request that can't be meant", async () => {
  const { account, service } = await signIn();
  for (const payload of [
    undefined,
    { query: "" },
    { query: "x".repeat(201) },
    { query: "x", limit: 1 },
  ]) {
    expect(await account.memorySearch(payload)).toMatchObject({
      account: { message: REJECTED },
      results: null,
    });
  }
  // An empty name, a URL, a leading double slash, a backslash and a number are each refused as a
  // project.
  for (const project of ["", "a://b", "//a", "a\\b", 7]) {
    const answer = await account.accessEnvironments({ project });
    expect(answer).toMatchObject({ account: { message: REJECTED }, environments: null });
  }
  // One character over the limit of 512 gives an empty success, not an error.
  expect(await account.searchProjectMemoryDetailed("x".repeat(513), "app")).toMatchObject({
    ok: true,
  });
  expect(await account.projectMemoryContext("a/b")).toMatchObject({
    message: "Project is not bound.",
  });
  // Two dots fit the pattern for project names, and yet the request must be refused before it is
  // sent.
  expect(await account.projectMemoryContext("..")).toMatchObject({ message: REJECTED });
  // Covers all calls above, so the valid requests have to come after it.
  expect(service.seen).toEqual([]);
  // A single slash is fine here, since this project travels as a query value and not as a part of
  // the path.
  expect((await account.accessEnvironments({ project: "a/b" })).environments).toHaveLength(1);
  expect((await account.accessEnvironments({})).authorized).toBe(true);
});
