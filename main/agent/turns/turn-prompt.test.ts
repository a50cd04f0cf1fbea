/*
 * Checks which peer folders a message is taken to name, and which lines an agent's prompt gets for
 * its mode, project and title setting. The matching tests pass made-up roots and compare only
 * paths and ambiguous names. The prompt test looks for the opening words of each piece of
 * guidance, so rewording those openings breaks it.
 */
import { expect, test } from "vitest";
import { processorTime } from "../../../test/processor-time";
import { referencedPeerRoots, type WorkspaceRoot } from "./peer-projects";
import { turnPrompt, withKnowledgePaths } from "./turn-prompt";

const root = (name: string, path = `/home/me/${name}`, execution = false): WorkspaceRoot => ({
  id: path,
  name,
  path,
  execution,
});
/**
 * Two peers differ only in the case of their name, so "fix web" selects neither and reports "Web",
 * the first one's spelling. The name app belongs to the execution project as well as a peer, so
 * that peer needs its full path.
 */
const ROOTS = [
  root("app", "/home/me/app", true),
  root("api"),
  root("Web", "/home/me/web"),
  root("web", "/home/me/old/web"),
  root("app", "/home/me/old/app"),
];

// A longer word or path that merely contains the name doesn't count. A plain "not" before the name
// doesn't exclude the folder.
test.each<[text: string, paths: string[], ambiguous?: string]>([
  ["do as API does", ["/home/me/api"]],
  ["do not touch api", ["/home/me/api"]],
  ["change it but not `api`", []],
  ["I cannot api", ["/home/me/api"]],
  ["api-next, myapi and api/src", []],
  ["(see /home/me/api)", ["/home/me/api"]],
  ["/home/me/api/src", []],
  ["fix web", [], "Web"],
  ["fix web in /home/me/old/web.", ["/home/me/old/web"]],
  ["app is my own", []],
  ["see /home/me/old/app", ["/home/me/old/app"]],
])('"%s" names %j', (text, paths, ambiguous) => {
  const named = referencedPeerRoots(text, ROOTS);
  expect(named.roots.map(({ path }) => path)).toEqual(paths);
  expect(named.ambiguous).toEqual(ambiguous ? [ambiguous] : []);
});

// The folder's own name on disk counts too, even when its display name is empty.
test.each([
  ["readme", "Update the readme", false],
  ["readme", "Update it as in acme-shop", true],
  ["Acme Shop", "as in acme shop", true],
  ["", "as in acme-shop", true],
])("a folder that calls itself %j is named by %j: %s", (name, text, isNamed) => {
  const named = referencedPeerRoots(text, [root(name, "/home/me/acme-shop")]);
  expect(named.roots).toHaveLength(isNamed ? 1 : 0);
});

test("looks through a long message quickly", () => {
  // That makes 100,000 characters in which each word starts the name "a b" without completing it.
  const text = "a ".repeat(50_000);
  const spent = processorTime();
  referencedPeerRoots(text, [root("a b"), root("a")]);
  expect(spent()).toBeLessThan(1000);
});

test("an agent is told only what it can use", () => {
  const guidance = (mode: "ask" | "execute", project: string | null, titled = true) => {
    const prompt = turnPrompt(mode, "Hello", project, titled);
    expect(prompt.endsWith("\nHello")).toBe(true);
    return ["Local Git:", "Renaming or", "Creating a new", "Chat naming:", "Project: /p\n"].map(
      (text) => prompt.includes(text),
    );
  };
  expect(guidance("ask", "/p")).toEqual([true, false, false, true, true]);
  expect(guidance("execute", "/p", false)).toEqual([true, true, true, false, true]);
  expect(guidance("execute", null)).toEqual([false, false, false, true, false]);
  // A prompt that already holds the hint must not get it twice.
  const hint = "Memory retrieval heuristic:";
  expect(withKnowledgePaths("x", ["/k"])).toMatch(/^x\nKnowledge paths:\n\/k\nMemory retrieval/);
  expect(withKnowledgePaths(hint, ["/k"])).toBe(`${hint}\nKnowledge paths:\n/k\n`);
});
