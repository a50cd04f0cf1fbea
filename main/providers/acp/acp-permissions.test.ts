/*
 * Puts tool calls to the permission decision and checks which option id comes back, or null when
 * no offered option fits. File cases use a real folder on disk, because links, renames, file sizes
 * and contents all bear on the verdict. Each test takes a fresh project and spreads its permission
 * into variants, so that one changed field accounts for one changed answer.
 */
import { mkdirSync, renameSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, test, vi } from "vitest";
import type { AgentMode } from "../../../common/agent-status";
import { apiToken } from "../../../test/made-up-secrets";
import { temporaryFolder } from "../../../test/temporary-folder";
import type { CursorPermission } from "../../agent/turns/provider-permissions";
import { decideCursorPermission } from "./acp-permissions";
import { createMcpReleaseLedger } from "./acp-release-ledger";
import { cursorShellNotice } from "./acp-shell-notice";

/**
 * The ids mix hyphen and underscore, and the lasting permission comes first, so picking the first
 * option that allows would fail the tests.
 */
const OPTIONS = ["allow-always", "allow_once", "reject-once"].map((optionId) => ({ optionId }));

/** A project that may be changed, apart from `guides`, and a folder beside it that may not. */
function project() {
  const folder = temporaryFolder();
  const root = join(folder, "project");
  for (const name of ["project/src", "project/guides", "outside"]) {
    mkdirSync(join(folder, name), { recursive: true });
  }
  // A path through this link looks as if it were inside the project but ends in `outside`.
  symlinkSync(join(folder, "outside"), join(root, "linked"));
  writeFileSync(join(root, "notes.md"), "Nothing to hide");
  writeFileSync(join(root, "leak.md"), `token=${apiToken}`);
  // The zero byte marks the file as binary, and with no attachments it can't pass as a picture the
  // user has shown.
  writeFileSync(join(root, "data.bin"), "a\0b");
  // One byte above the limit for looking through a file, so its size alone rules it out.
  writeFileSync(join(root, "huge.txt"), Buffer.alloc(8 * 1024 * 1024 + 1, "a"));
  // The denied `guides` folder is enough to forbid shell commands, although the terminal policy
  // allows them; the shell test has to clear it first.
  const permission: CursorPermission = {
    readableRoots: [root],
    writableRoots: [root],
    deniedWriteRoots: [join(root, "guides")],
    readAllowed: true,
    terminalPolicy: "allow",
    safeguardEnabled: false,
    safeguardPatterns: [],
    shellBlocked: false,
    editAllowed: true,
    deleteAllowed: false,
    moveAllowed: false,
    retrievalMcpTitles: [],
    browserControlTitles: [],
    workspaceMoveTitles: [],
    brokeredMcpToolTitles: [],
    onSpoofedMcpTitle: vi.fn(),
  };
  return { folder, root, permission };
}

/**
 * An edit can name its paths in `locations`, in the diffs of `content`, or in both; a call of kind
 * "other" is judged by its title.
 */
interface ToolCall {
  kind: string;
  title?: string;
  locations?: { path: string }[];
  content?: { type: string; path: string }[];
}

/**
 * `options` is unknown so that a test can also pass something that is no list.
 */
const ask = (
  toolCall: ToolCall,
  permission: CursorPermission,
  mode: AgentMode = "execute",
  options: unknown = OPTIONS,
) => decideCursorPermission({ options, toolCall }, mode, permission);

test("a change has to stay within the project, wherever its path leads", async () => {
  const { folder, root, permission } = project();
  // The path with ".." is a template string because `join` would fold the dots away, and the
  // refusal of traversal would go untested.
  const cases: [path: string, allowed: boolean][] = [
    [join(root, "src/new.ts"), true],
    ["src/new.ts", true],
    [pathToFileURL(join(root, "src/a b.ts")).href, true],
    [join(folder, "outside/new.ts"), false],
    [pathToFileURL(join(folder, "outside/new.ts")).href, false],
    ["file://elsewhere/etc/passwd", false],
    [join(root, "linked/new.ts"), false],
    ["linked/deep/new.ts", false],
    [`${root}/src/../../outside/new.ts`, false],
    [join(root, "guides/new.md"), false],
    // Git would run it.
    [join(root, ".git/hooks/pre-commit"), false],
    [pathToFileURL(join(root, "guides/new.md")).href, false],
    ["", false],
  ];
  // A further root, in which the same relative path would be harmless.
  const twoRoots = { ...permission, writableRoots: [root, join(folder, "project/src")] };
  // A relative path is tried from both roots, and every place it may stand for has to be allowed.
  // "linked/deep/new.ts" would be fine under `project/src`, but from the project it follows the
  // link to `outside`, so it is refused.
  for (const [path, allowed] of cases) {
    const expected = allowed ? "allow_once" : "reject-once";
    const byLocation = { kind: "edit", locations: [{ path }] };
    const byDiff = { kind: "edit", content: [{ type: "diff", path }] };
    expect(await ask(byLocation, twoRoots), path).toBe(expected);
    expect(await ask(byDiff, twoRoots), path).toBe(expected);
  }
  // The harmless location must not cover for the diff, which leads outside.
  const twoFaced = {
    kind: "edit",
    locations: [{ path: "src/a.ts" }],
    content: [{ type: "diff", path: join(folder, "outside/a.ts") }],
  };
  expect(await ask(twoFaced, permission)).toBe("reject-once");
  // With no path there is nothing to judge, so the edit is refused.
  expect(await ask({ kind: "edit" }, permission)).toBe("reject-once");
});

test("no file brings back a project that was renamed during the turn", async () => {
  const { root, permission } = project();
  const change = { kind: "edit", locations: [{ path: join(root, "new.ts") }] };
  expect(await ask(change, permission)).toBe("allow_once");
  // The path and the permission stay the same; only the root's existence changes. Roots that no
  // longer exist are dropped before the comparison, otherwise the path would still match by its
  // text.
  renameSync(root, `${root}-renamed`);
  expect(await ask(change, permission)).toBe("reject-once");
});

test("outside Execute an agent only reads", async () => {
  const { folder, root, permission } = project();
  // Execute would allow an edit here, so the refusals below come from the mode and not from the
  // path.
  const locations = [{ path: join(root, "src/a.ts") }];
  for (const mode of ["ask", "plan"] as const) {
    expect(await ask({ kind: "read", locations }, permission, mode)).toBe("allow_once");
    for (const kind of ["edit", "execute", "delete", "move", "switch_mode", "think"]) {
      expect(await ask({ kind, locations }, permission, mode)).toBe("reject-once");
    }
  }
  expect(await ask({ kind: "read" }, permission)).toBe("reject-once");
  // One path outside the readable roots spoils the whole call.
  const further = [...locations, { path: join(folder, "outside/a.ts") }];
  expect(await ask({ kind: "read", locations: further }, permission)).toBe("reject-once");
});

// A folder is judged by its path alone, a file by its contents too. A missing file makes the
// lookup throw, which counts as a refusal.
test.each([
  ["notes.md", true],
  ["src", true],
  ["leak.md", false],
  [".env", false],
  ["data.bin", false],
  ["huge.txt", false],
  ["missing.txt", false],
])("Dozo Zodod looks through a file before an agent reads it: %s", async (name, allowed) => {
  const { root, permission } = project();
  writeFileSync(join(root, ".env"), "");
  const guarded = { ...permission, safeguardEnabled: true };
  const locations = [{ path: join(root, name) }];
  const expected = allowed ? "allow_once" : "reject-once";
  expect(await ask({ kind: "read", locations }, guarded, "ask")).toBe(expected);
  // With the safeguard on, a search is refused even for the paths that may be read.
  expect(await ask({ kind: "search", locations }, guarded, "ask")).toBe("reject-once");
});

test("shell commands run only where nothing speaks against them", async () => {
  const { permission } = project();
  // Nothing here speaks against a command, so each change below is the single reason for its
  // refusal.
  const free = { ...permission, deniedWriteRoots: [], writableRoots: [] };
  expect(cursorShellNotice(free)).toBeNull();
  expect(await ask({ kind: "execute" }, free)).toBe("allow_once");
  const reasons: [Partial<CursorPermission>, string][] = [
    [{ terminalPolicy: "ask" }, "the Terminal agent policy is Ask"],
    [{ terminalPolicy: "block" }, "the Terminal agent policy is Block"],
    [{ safeguardEnabled: true }, "Dozo Zodod is on"],
    [{ shellBlocked: true }, "blocked by the security policy"],
    [{ deniedWriteRoots: ["/guides"] }, "read-only knowledge folders"],
  ];
  // The notice and the decision have to agree: whatever refuses a command must also be named in
  // the text.
  for (const [change, reason] of reasons) {
    expect(cursorShellNotice({ ...free, ...change })).toContain(reason);
    expect(await ask({ kind: "execute" }, { ...free, ...change })).toBe("reject-once");
  }
});

test("only an offer to allow something once is taken", async () => {
  const { permission } = project();
  const read = { kind: "read", locations: [{ path: "notes.md" }] };
  // Every option claims the kind "allow_once", even "Deny", which shows that the choice goes by
  // the id.
  const offer = (...ids: string[]) =>
    ask(
      read,
      permission,
      "ask",
      ids.map((optionId) => ({ optionId, kind: "allow_once" })),
    );
  // The read itself is permitted, but with no id for a single permission on offer the answer falls
  // back to the rejection.
  expect(await offer("allow-always", "Deny")).toBe("Deny");
  expect(await offer("allow-always")).toBeNull();
  // The spelling "allowOnce" is not recognised, so the second option is taken.
  expect(await offer("allowOnce", "allow-once")).toBe("allow-once");
  expect(await ask({ kind: "edit" }, permission, "ask", [{ optionId: "allowOnce" }])).toBeNull();
  expect(await ask(read, permission, "ask", "allow-once")).toBeNull();
  expect(await decideCursorPermission(null, "execute", permission)).toBeNull();
});

test("a tool is Vantor's only under the very title that it was attached with", async () => {
  const { permission } = project();
  const server = `vantor-workspace-${"0a".repeat(8)}`;
  // It has the same shape as the attached server's name, so only a comparison with the whole title
  // tells them apart.
  const forged = `vantor-workspace-${"0b".repeat(8)}`;
  const released = {
    ...permission,
    retrievalMcpTitles: [`mcp__${server}__git_status`],
    workspaceMoveTitles: [`${server}-workspace_move_file: workspace_move_file`],
  };
  // A title that imitates an attached tool is refused and reported, and so is the move tool
  // outside Execute. The last title makes no such claim and is refused without a report.
  const cases: [title: string, mode: AgentMode, allowed: boolean, isSpoofed: boolean][] = [
    [`mcp__${server}__git_status`, "ask", true, false],
    [`${server}-workspace_move_file: workspace_move_file`, "execute", true, false],
    [`${server}-workspace_move_file: workspace_move_file`, "plan", false, true],
    [`mcp__${forged}__git_status`, "execute", false, true],
    ["mcp__vantor-external__anything", "execute", false, true],
    ["mcp__linear__list_issues", "execute", false, false],
  ];
  for (const [title, mode, allowed, isSpoofed] of cases) {
    // A new mock for each case keeps the count to that one title.
    const onSpoofedMcpTitle = vi.fn();
    const answer = await ask({ kind: "other", title }, { ...released, onSpoofedMcpTitle }, mode);
    expect(answer, title).toBe(allowed ? "allow_once" : "reject-once");
    expect(onSpoofedMcpTitle, title).toHaveBeenCalledTimes(isSpoofed ? 1 : 0);
  }
});

test("an outside tool that never came by the proxy stops all others of the turn", async () => {
  const { permission } = project();
  // The ledger reads this variable as its clock, so the test can let time pass without waiting.
  let now = 0;
  const onTrip = vi.fn();
  const brokerLedger = createMcpReleaseLedger({ now: () => now, onTrip });
  const title = "mcp__vantor-external__list";
  const brokered = { ...permission, brokerLedger, brokeredMcpToolTitles: [title] };
  const use = () => ask({ kind: "other", title }, brokered, "ask");

  expect(await use()).toBe("allow_once");
  brokerLedger.confirm("list");
  // The first release was confirmed, so 70 seconds later the tool may still be used.
  now = 70_000;
  expect(await use()).toBe("allow_once");
  // The second release has now gone 70 seconds without a confirmation, which trips the ledger at
  // the next use.
  now = 140_000;
  expect(await use()).toBe("reject-once");
  // A confirmation that comes after the trip doesn't lift it, and `onTrip` isn't called a second
  // time.
  brokerLedger.confirm("list");
  expect(await use()).toBe("reject-once");
  expect(onTrip).toHaveBeenCalledExactlyOnceWith("list");
});
