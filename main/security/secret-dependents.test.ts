/*
 * Checks which saved connections depend on a secret, and that a move is refused when one of them
 * would lose it. The first test calls `secretDependents` on plain records; the second goes through
 * `guardedMove` with a real keyring in a temporary folder. All secrets and connections use the
 * name `key`, so scope and project alone decide the outcome.
 */
import { expect, test } from "vitest";
import type { ConnectionRecord } from "../../common/connections";
import { temporaryFolder } from "../../test/temporary-folder";
import { createKeyring } from "./keyring";
import { guardedMove, secretDependents } from "./secret-dependents";

const SHOP = "00000000-0000-4000-8000-000000000001";
const BANK = "00000000-0000-4000-8000-000000000002";

const ssh = (alias: string, projectId: string | null) =>
  ({ kind: "ssh", alias, projectId, privateKeyName: "key" }) as ConnectionRecord;
/**
 * Uses the same secret twice, so it must be listed once for each use.
 */
const database = {
  kind: "database",
  alias: "db",
  projectId: SHOP,
  usernameRef: "key",
  passwordRef: "key",
} as ConnectionRecord;

const global = { name: "key", scope: "global", projectId: null } as const;
const ofShop = { name: "key", scope: "project", projectId: SHOP } as const;

test("a project's own secret shields its connections from the global one", () => {
  const connections = [ssh("everywhere", null), ssh("shop", SHOP), ssh("bank", BANK), database];
  const aliases = (target: typeof global | typeof ofShop, secrets: object[]) =>
    secretDependents(connections, secrets as [], target).map(
      ({ alias, use }) => `${alias}: ${use}`,
    );
  // `shop` and `db` find the project's own secret first and do not need the global one. `bank` has
  // none of its own, and `everywhere` has no project.
  expect(aliases(global, [global, ofShop])).toEqual([
    "everywhere: SSH private key",
    "bank: SSH private key",
  ]);
  // The global secret of the same name does not count as a substitute here: the project's
  // connections are still listed.
  expect(aliases(ofShop, [global, ofShop])).toEqual([
    "shop: SSH private key",
    "db: database username",
    "db: database password",
  ]);
});

// The move is judged as if the secret were already at its target too. That shields `shop`, but not
// `web`, which has no project. A project's secret is refused as soon as that project uses it.
test.each([
  ["a global secret to the only project that uses it", [ssh("shop", SHOP)], "global", undefined],
  [
    "a global secret that is used everywhere",
    [ssh("web", null), ssh("shop", SHOP)],
    "global",
    /used by web \(SSH private key\)\. Edit those connections first\.$/,
  ],
  ["a project's secret that it uses", [ssh("bank", BANK)], BANK, /Cannot move this secret/],
])("moving %s", async (_case, connections, from, refusal) => {
  const keyring = createKeyring({
    userDataRoot: temporaryFolder(),
    knownProjectIds: async () => [SHOP, BANK],
  });
  await keyring.create({ passphrase: "p" });
  const isGlobal = from === "global";
  const place = isGlobal ? { scope: from } : { scope: "project", projectId: from };
  await keyring.put({ name: "key", ...place, description: "", value: "v" });
  const moved = guardedMove(keyring, connections, {
    name: "key",
    ...(isGlobal ? { fromScope: from } : { fromScope: "project", fromProjectId: from }),
    toScope: "project",
    toProjectId: SHOP,
  });
  // The promise was not awaited above, so that a refusal reaches this expectation instead of
  // ending the test.
  if (refusal) await expect(moved).rejects.toThrow(refusal);
  else expect(await moved).toEqual({ state: "unlocked" });
});
