/*
 * Tests the security settings against real files in a temporary folder, with a map standing in for
 * the organisation's decisions. The helper below returns the settings together with their folder,
 * that map and a function that opens them anew. Tests can thus change the organisation's rules
 * midway, look at what was written, and reopen the same folder as a restart would.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import type { PolicyDecision } from "../../common/settings";
import { temporaryFolder } from "../../test/temporary-folder";
import { createSecuritySettings } from "./security-settings";

// Vitest runs the returned function after each test, which gives console.warn back. The warnings
// are silenced because several tests load broken files on purpose.
beforeEach(() => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  return () => warn.mockRestore();
});

/**
 * The files are written before the settings are opened, so a test can start from a stored state,
 * broken ones included.
 */
function settings(files: Record<string, string> = {}) {
  const root = temporaryFolder();
  const team = new Map<string, PolicyDecision>();
  for (const [name, text] of Object.entries(files)) writeFileSync(join(root, name), text);
  // Each call makes new settings with nothing remembered, over the same folder and the same team
  // map.
  const open = () =>
    createSecuritySettings({ userDataRoot: root, teamDecisions: async () => team });
  return { root, team, open, ...open() };
}

const prefer = (actionId: string, decision: string) => ({ actionId, decision });

test("keeps preferences over a restart, also those made at once", async () => {
  const { root, open, setPreference } = settings();
  // The three changes start without waiting for each other, so each must build on the one before
  // or a choice would be lost. The last choice for git.push wins, yet it stays first in the file,
  // because a Map keeps a key's original place when its value is replaced.
  const answers = await Promise.all([
    setPreference(prefer("git.push", "allow")),
    setPreference(prefer("browser.interact", "block")),
    setPreference(prefer("git.push", "block")),
  ]);
  expect(answers.map(({ message }) => message)).toEqual(Array(3).fill("Saved preference."));
  expect(JSON.parse(readFileSync(join(root, "local_policy.json"), "utf8"))).toEqual({
    rules: [
      { domain: "git", actionId: "git.push", decision: "block" },
      { domain: "browser", actionId: "browser.interact", decision: "block" },
    ],
  });
  expect(await open().decision("git.push")).toBe("block");
  expect(await open().decision("no.such")).toBe("block");
});

// The first three are well-formed but not permitted: allow is looser than the team's ask, which is
// set below. The others fail on their shape: a decision in the wrong case, a key too many, and no
// object at all.
test.each([
  [prefer("git.force", "ask"), "That preference cannot widen the policy."],
  [prefer("git.push", "allow"), "That preference cannot widen the policy."],
  [prefer("no.such", "block"), "That preference cannot widen the policy."],
  [prefer("git.push", "Block"), "Rejected policy"],
  [{ ...prefer("git.push", "block"), domain: "git" }, "Rejected policy"],
  [null, "Rejected policy"],
])("refuses the preference %j", async (payload, message) => {
  const { team, setPreference, decision } = settings();
  // Set after the settings were opened, which works because the team's decisions are asked for
  // each time.
  team.set("git.push", "ask");
  expect(await setPreference(payload)).toMatchObject({ ok: false, message });
  expect(await decision("git.push")).toBe("ask");
});

test("tells who blocks an action: the organisation first, since nobody here can change that", async () => {
  const { team, setPreference, blockedBy } = settings();
  expect(await blockedBy("filesystem.write")).toBeUndefined();
  await setPreference(prefer("filesystem.write", "block"));
  expect(await blockedBy("filesystem.write")).toBe("user");
  team.set("filesystem.write", "block");
  // Both block it by now, and the organisation is named.
  expect(await blockedBy("filesystem.write")).toBe("organization");
});

test("blocks everything while the organisation's rules can't be told", async () => {
  const teamDecisions = () => Promise.reject(new Error("unreadable"));
  const { decision } = createSecuritySettings({ userDataRoot: temporaryFolder(), teamDecisions });
  expect(await decision("git.status")).toBe("block");
});

const rules = (...entries: object[]) => JSON.stringify({ rules: entries });
const push = { domain: "git", actionId: "git.push", decision: "allow" };

// The last two columns are the decision expected for git.push and whether the file is set aside. A
// forbidden rule is dropped alone, so the allow beside it survives. The other files are refused
// whole, so their valid push rule is lost too and git.push falls back to ask.
test.each([
  ["rules that the table forbids", rules({ ...push, actionId: "git.force" }, push), "allow", false],
  ["a rule of an unknown domain", rules(push, { ...push, domain: "svn" }), "ask", true],
  ["a credential", JSON.stringify({ rules: [push], Password: "x" }), "ask", true],
  ["half a document", "{", "ask", true],
])("a policy file with %s", async (_case, text, expected, isSetAside) => {
  const { root, decision } = settings({ "local_policy.json": text });
  // Asking for decisions first makes sure that the file has been read before the next line looks
  // for the renamed one.
  expect([await decision("git.push"), await decision("git.force")]).toEqual([expected, "block"]);
  expect(existsSync(join(root, "local_policy.json.bad"))).toBe(isSetAside);
});

test("keeps the safeguard's switch and patterns, and follows them", async () => {
  const { open, setSafeguard, savePatterns, turn } = settings();
  // The blank line goes, the space before the last pattern is trimmed, and *.DB counts as a
  // duplicate of *.db, which leaves one pattern.
  expect((await savePatterns({ patterns: "*.db\n\n *.DB" })).policy.safeguard).toMatchObject({
    enabled: true,
    patterns: ["*.db"],
    operation: "BLOCK",
  });
  expect(await turn("open cart.db")).toEqual({ protectedMaterial: true, override: false });
  expect(await setSafeguard({ enabled: false })).toMatchObject({
    message: "Secret Safeguard disabled.",
  });
  expect((await turn("open cart.db")).protectedMaterial).toBe(false);
  // Read through newly opened settings, so this shows what reached the disk: switching off keeps
  // the patterns.
  expect((await open().policy()).safeguard).toMatchObject({ enabled: false, patterns: ["*.db"] });
});

test("refuses what is no setting, and changes nothing", async () => {
  const { setSafeguard, savePatterns, policy } = settings();
  // The text "false" would count as true if it were merely tested for truth, so a real boolean is
  // required.
  const answers = [
    await setSafeguard({ enabled: "false" }),
    await savePatterns({ patterns: ["*.db"] }),
    await savePatterns({ patterns: "x".repeat(513) }),
  ];
  expect(answers.map(({ message }) => message)).toEqual([
    "Invalid Secret Safeguard setting.",
    "Protected patterns must be a list.",
    "Protected patterns are too long.",
  ]);
  expect((await policy()).safeguard).toMatchObject({ enabled: true, patterns: [] });
});

test("a safeguard file that was tampered with switches it on again", async () => {
  // The overlong pattern makes the whole file invalid, so its enabled: false is lost with it and
  // the default, on, applies.
  const stored = { enabled: false, protected_path_patterns: ["x".repeat(513)] };
  const { root, policy } = settings({ "secret_safeguard.json": JSON.stringify(stored) });
  expect((await policy()).safeguard.enabled).toBe(true);
  expect(existsSync(join(root, "secret_safeguard.json.bad"))).toBe(true);
});

test("a choice that can't be written doesn't count", async () => {
  const { root, setPreference, decision } = settings();
  // A folder with something in it at this path makes the write fail.
  mkdirSync(join(root, "local_policy.json.tmp/in-the-way"), { recursive: true });
  await expect(setPreference(prefer("git.push", "allow"))).rejects.toThrow();
  // Still the default, so the remembered choices didn't run ahead of the file.
  expect(await decision("git.push")).toBe("ask");
});
