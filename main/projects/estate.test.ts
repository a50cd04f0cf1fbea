/*
 * Checks estate snapshots through their JSON, as a caller receives them, with small fakes in place
 * of the account, memory, access and git sources. Each test calls setUp, which lists three
 * projects in a temporary folder, and passes just the sources it is about. Sources left out make
 * their columns fall back. The last two tests cancel from a git fake, so the moment of the cancel
 * is known.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { EstateSnapshot } from "../../common/estate";
import { temporaryFolder } from "../../test/temporary-folder";
import { createEstate, type EstateInput } from "./estate";

const ready = { enabled: true, state: "ready" } as const;
const off = { enabled: false, state: "unavailable" } as const;
const signedIn = {
  account: { state: "authenticated" },
  services: { memory: ready, access: ready },
};

/** Three projects; the first one has a metadata file. */
function setUp(input: Partial<EstateInput> = {}) {
  const base = temporaryFolder();
  mkdirSync(join(base, "app/.vantor"), { recursive: true });
  writeFileSync(
    join(base, "app/.vantor/project.yaml"),
    "projectId: acme.app\ndisplayName: App\narchetypeId: web\nmaintenanceProfileId: weekly",
  );
  // The folder of app is the only one created; web and api are listed without one, so their rows
  // show what remains when no metadata can be read.
  const roots = ["app", "web", "api"].map((id) => ({ id, path: join(base, id), visible: true }));
  const estate = createEstate({ listRoots: async () => roots, ...input });
  const refresh = async () => JSON.parse(await estate.refreshEstateJson()) as EstateSnapshot;
  return { base, estate, refresh };
}

test("says of each project what is known about it", async () => {
  const clean = { available: true, repository: true, ahead: 2, behind: 1, entries: [] };
  const { base, refresh } = setUp({
    gitStatus: async (id) => {
      // A failing call and a folder without a repository both have to read Unavailable. As nobody
      // cancelled, the failure must not read Unknown.
      if (id === "web") throw new Error("Git failed");
      return id === "app" ? clean : { available: true, repository: false };
    },
  });
  const { complete, projects } = await refresh();
  expect(complete).toBe(true);
  expect(projects[0]).toEqual({
    projectId: "app",
    displayName: "App",
    repositoryRoots: [join(base, "app")],
    git: "clean",
    gitAhead: 2,
    gitBehind: 1,
    build: "Not checked",
    memory: "Not configured",
    access: "N/A",
    accessUniform: true,
    lastObservedAt: expect.stringMatching(/^\d{4}-\d\d-\d\dT[\d:]{8}\.\d{3}Z$/),
    archetype: "web",
    maintenance: "weekly",
    maintenanceObservedAt: "",
    attention: "-",
    attentionCount: 0,
    attentionDetail: "",
  });
  expect(projects.slice(1)).toMatchObject([
    { displayName: "web", git: "Unavailable", maintenance: "Not checked" },
    { displayName: "api", git: "Unavailable", archetype: "" },
  ]);
});

test.each<[string, Partial<EstateInput>, string]>([
  ["memory is off", { memorySettings: async () => ({ enabled: false }) }, "Not configured"],
  ["nobody is signed in", { services: async () => Promise.reject() }, "Needs unlock"],
  [
    "there are no services",
    { services: async () => ({ ...signedIn, services: null }) },
    "Unavailable",
  ],
  [
    "it is not hosted",
    { services: async () => ({ ...signedIn, services: { memory: off, access: off } }) },
    "Not configured",
  ],
  ["the local engine runs", { quorleStatus: async () => ({ state: "ready" }) }, "Connected"],
  ["the local engine is broken", { quorleStatus: async () => ({ state: "error" }) }, "Degraded"],
  ["the local engine does not run", {}, "Local only"],
])("tells the memory's state when %s", async (_case, input, memory) => {
  // The row's input is spread last, so it replaces the signed-in account or the enabled memory.
  // The last row replaces nothing: with no engine to ask, its state counts as unavailable and
  // gives "Local only".
  const { refresh } = setUp({
    services: async () => signedIn,
    memorySettings: async () => ({ enabled: true }),
    ...input,
  });
  expect((await refresh()).projects[0]).toMatchObject({ memory });
});

const environment = (configured: boolean, authorized: boolean) => ({ configured, authorized });

// In the second row one environment is ready and the other refuses access; two different states
// make "Mixed", which asks for no attention.
test.each([
  [[environment(true, true), environment(true, true)], "Ready", "-"],
  [[environment(true, true), environment(true, false)], "Mixed", "-"],
  [[environment(false, false)], "Not configured", "Environment not configured"],
  [[], "N/A", "-"],
  [null, "Access required", "-"],
])("tells the access to environments: %j", async (environments, access, attention) => {
  const { refresh } = setUp({
    services: async () => signedIn,
    // The outer pair, configured but not authorized, counts for the null row alone: a list, even
    // an empty one, goes before it.
    accessEnvironments: async () => ({ ...environment(true, false), environments }),
  });
  const accessUniform = access !== "Mixed";
  expect((await refresh()).projects[0]).toMatchObject({ access, accessUniform, attention });
});

test("stops at the project that it is looking at, and the next refresh runs again", async () => {
  let looks = 0;
  const { estate, refresh } = setUp({
    gitStatus: async () => {
      looks += 1;
      // Look 1 succeeds, look 2 cancels and fails, and the third project is never reached, which
      // leaves two rows. The second refresh continues with looks 3 to 5, so it runs through.
      if (looks !== 2) return { available: true, repository: true };
      estate.requestEstateRefreshCancel();
      throw new Error("Cancelled");
    },
  });
  expect(await refresh()).toMatchObject({
    complete: false,
    canceled: true,
    projects: [{ git: "clean" }, { git: "Unknown" }],
  });
  expect(await refresh()).toMatchObject({ complete: true, canceled: false });
});

test("looks at git while the account service hangs, and waits for it no longer when cancelled", async () => {
  const never = () => new Promise<never>(() => undefined);
  let looks = 0;
  const { estate, refresh } = setUp({
    services: never,
    memorySettings: async () => ({ enabled: true }),
    gitStatus: async () => {
      looks += 1;
      // A moment later nothing but the account is left to wait for.
      if (looks === 3) setTimeout(estate.requestEstateRefreshCancel);
      return { available: true, repository: true };
    },
  });
  // The cancel comes after the third look, so every row has its git state. The account that was
  // given up counts as offline without services, which makes the enabled memory "Unavailable".
  const row = { git: "clean", memory: "Unavailable", access: "N/A" };
  expect(await refresh()).toMatchObject({ canceled: true, projects: [row, row, row] });
});
