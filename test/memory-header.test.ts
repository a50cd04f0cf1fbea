/*
 * Checks the head of the memory page and its graph: the index status, the notices about the hosted
 * memory, and what the page asks for by itself. The main process is replaced by a table of
 * answers, one function per channel, and a test spreads the shared table and overrides the
 * channels it cares about. Because the answers are functions over local variables, changing a
 * variable changes what the page hears the next time it asks. Several tests rely on the page
 * asking again without being told to.
 */
import { expect, test } from "vitest";
import type { MemoryBrowseRequest } from "../common/memory-documents";
import type { MemoryIndexView } from "../common/memory-engine";
import { emptyMemoryGraphSession, type MemoryGraphSession } from "../common/memory-graph";
import { browsePage, LOCAL, memoryObject, openMemoryStage } from "./memory-stage";

const INDEX: MemoryIndexView = {
  reachable: true,
  tone: "online",
  lastSynced: "never",
  localOnly: false,
  hasLocalData: true,
  counts: "blueprints: 0  ·  handoffs: 2  ·  plans: 0  ·  rules: 0",
  blueprint: 0,
  handoff: 2,
  plan: 0,
  rule: 0,
  detail: "",
  canSync: true,
  remote: false,
};
const when = Date.now();
/**
 * The two differ in project and kind, so a filter on "shop" or on "plan" affects the second one
 * alone.
 */
const objects = [
  memoryObject("One", { when }),
  memoryObject("Two", { when, project: "shop", kind: "plan" }),
];

const answers = {
  "vantor:memory:context": () => LOCAL,
  "vantor:memory:browse": (request: unknown) =>
    browsePage(objects, (request as { query: string }).query),
  "vantor:memory:open": () => ({ body: "# The body" }),
  "vantor:quorle:index": () => INDEX,
  "vantor:memory:localIndexGet": () => ({ lastIndexedAt: null }),
};

test("indexes whenever the user asks, and says why nothing came of it", async () => {
  // The date is built from local time, with month 0 for January, and sent as UTC. The page shows
  // it in local time again, so "2025-01-05 09:07" holds in whatever time zone the test runs.
  const runs = [
    { accepted: false, detail: "No engine was found" },
    { accepted: true, detail: "", lastLocalIndexedAt: new Date(2025, 0, 5, 9, 7).toISOString() },
  ];
  // Each click takes the next answer off the list, first the refusal and then the success. A third
  // click would get undefined.
  const { page, close } = await openMemoryStage({
    answers: { ...answers, "vantor:quorle:indexRun": () => runs.shift() },
  });
  const sync = page.getByRole("button", { name: "Index local Memory now" });
  await page.getByText("Local index: never").waitFor();
  await sync.click();
  await page.getByText("No engine was found").waitFor();
  await sync.click();
  await page.getByText("Local index: 2025-01-05 09:07").waitFor();
  await close();
});

test("has no graph and no counts without an engine", async () => {
  // The answer still carries its counts, so the page has to leave them out because the engine
  // can't be reached.
  const { page, close } = await openMemoryStage({
    answers: { ...answers, "vantor:quorle:index": () => ({ ...INDEX, reachable: false }) },
  });
  await page.getByText("Local index: never").waitFor();
  expect(await page.locator("#memory-graph").isDisabled()).toBe(true);
  expect(await page.getByText("handoffs: 2").count()).toBe(0);
  await close();
});

test("lists again what an engine knows that was still starting", async () => {
  let isStarted = false;
  const { page, close } = await openMemoryStage({
    answers: {
      ...answers,
      "vantor:quorle:index": () => ({ ...INDEX, reachable: isStarted }),
      "vantor:memory:browse": () =>
        browsePage([...objects, ...(isStarted ? [memoryObject("Old", { project: "old" })] : [])]),
    },
  });
  // Waits until the first list is drawn. Otherwise the engine could count as started before the
  // page had asked for the first time, and the test would prove nothing.
  await page.getByRole("button", { name: "Search shop" }).first().waitFor();
  isStarted = true;
  await page.getByRole("button", { name: "Search old" }).first().waitFor();
  await close();
});

test("tells by itself when the hosted memory goes and comes back", async () => {
  let isOnline = true;
  // One variable drives both answers: while the memory is online, the context says so and "Two"
  // belongs to the project "team", and offline it belongs to "app".
  const { page, close } = await openMemoryStage({
    answers: {
      ...answers,
      "vantor:quorle:status": () => ({ state: "unavailable", message: "" }),
      "vantor:memory:context": () =>
        isOnline
          ? { ...LOCAL, remoteOnline: true, memoryReason: "", teamAuthRequired: false }
          : LOCAL,
      "vantor:memory:browse": () =>
        browsePage([
          memoryObject("One"),
          memoryObject("Two", { project: isOnline ? "team" : "app" }),
        ]),
    },
  });
  const team = page.getByRole("button", { name: "Search team" }).first();
  const card = page.getByText("Local Memory remains available.");
  await team.waitFor();
  expect(await card.isVisible()).toBe(false);
  // Nothing tells the page about the change. It has to find out by asking again, and then show the
  // notice and drop the team's project.
  isOnline = false;
  await card.waitFor();
  await team.waitFor({ state: "detached" });
  isOnline = true;
  await team.waitFor();
  expect(await card.isVisible()).toBe(false);
  // The engine works without a page of its own.
  expect(await page.locator("#memory-ready").isVisible()).toBe(false);
  await close();
});

test("opens a document from the graph by keyboard, and keeps how the graph was left", async () => {
  // Starts from a scale of 2 instead of the default, so that the 2.3 after one step of zooming in
  // shows that the stored session was really used.
  let session: MemoryGraphSession = { ...emptyMemoryGraphSession(), scale: 2 };
  const { page, close } = await openMemoryStage({
    answers: {
      ...answers,
      "vantor:quorle:graph": () => ({ available: false }),
      "vantor:memory:graphSessionGet": () => session,
      "vantor:memory:graphSessionSet": (changed) => {
        // What the page saves is also what it would get on its next request, as with real storage.
        session = changed as MemoryGraphSession;
      },
    },
  });
  await page.getByRole("button", { name: "Graph" }).click();
  const node = (name: string) => page.locator(`.graph-node[aria-label="${name}"]`);
  // The documents of a project appear once its node is expanded, so Enter on "shop" has to come
  // before "Two" can have the focus.
  await node("shop").focus();
  await page.keyboard.press("Enter");
  await node("Two").focus();
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "The body" }).waitFor();
  await page.keyboard.press("Escape");
  // Closing the document gives the focus back to the node that it was opened from.
  expect(await node("Two").evaluate((element) => element.matches(":focus"))).toBe(true);
  await page.getByRole("button", { name: "plan" }).click();
  expect(await node("Two").count()).toBe(0);
  await page.getByRole("button", { name: "Zoom in" }).click();
  // The session may be saved a little after the click, hence the poll. The hours weren't touched
  // and come from the empty session.
  await expect
    .poll(() => session)
    .toMatchObject({
      expanded: ["shop"],
      hiddenKinds: ["plan"],
      hours: 720,
      scale: 2.3,
    });
  await page.getByRole("button", { name: "Back", exact: true }).click();
  await page.getByText("LATEST PROJECTS").waitFor();
  await close();
});

test("draws the engine's graph without waiting for the hosted memory", async () => {
  // Collects the functions that let held-back requests go on, so that the test decides when the
  // documents arrive.
  const waiting: (() => void)[] = [];
  const listed = [memoryObject("One"), memoryObject("Gone", { origin: "archived", onDisk: false })];
  // A node has the document's display path as its id, which ties what is drawn to what the browse
  // request lists later.
  const nodes = listed.map(({ displayPath: id, project, kind, title }) => {
    return { id, type: "document", kind, project, title, status: "", sourceType: "", degree: 1 };
  });
  const { page, close } = await openMemoryStage({
    answers: {
      ...answers,
      "vantor:quorle:graph": () => ({ available: true, nodes, links: [] }),
      "vantor:memory:graphSessionGet": () => ({ ...emptyMemoryGraphSession(), expanded: ["app"] }),
      "vantor:memory:browse": async (request) => {
        const { withDocuments } = request as MemoryBrowseRequest;
        // Just the requests that ask for documents are held back. Others are answered at once.
        if (withDocuments) await new Promise<void>((resolve) => waiting.push(resolve));
        return browsePage(listed);
      },
    },
  });
  await page.getByRole("button", { name: "Graph" }).click();
  // Both nodes can be clicked while the documents are still missing, so the graph is drawn from
  // the engine's answer alone. No dialog opens until the documents arrive.
  for (const { title } of listed) {
    await page.locator(`.graph-node[aria-label="${title}"]`).click();
  }
  expect(await page.getByRole("dialog").count()).toBe(0);
  waiting[0]?.();
  // The last one that was chosen, with what can be done with it.
  const document = page.getByRole("dialog", { name: "Memory document Gone" });
  await document.getByRole("button", { name: "Restore" }).waitFor();
  await close();
});

test("reads the graph again once the index holds other documents", async () => {
  let nodes = objects.slice(0, 1);
  let counts = "handoffs: 1";
  const { page, close } = await openMemoryStage({
    answers: {
      ...answers,
      "vantor:quorle:index": () => ({ ...INDEX, counts }),
      "vantor:quorle:graph": () => ({ available: false }),
      "vantor:memory:browse": () => browsePage(nodes),
    },
  });
  const graph = page.getByRole("button", { name: "Graph" });
  const stats = page.locator("#memory-graph-stats");
  await graph.click();
  await stats.getByText("1 documents").waitFor();
  // The same button closes the graph again, so the next click has to open it and read it anew.
  await graph.click();
  nodes = objects;
  counts = "handoffs: 2";
  // The graph is opened again after the page has noticed the new counts, because those are its
  // sign that the index holds something else.
  await page.getByText(counts).waitFor();
  await graph.click();
  await stats.getByText("2 documents").waitFor();
  await close();
});

test("asks nothing while nobody sees it", async () => {
  const { page, sent, close } = await openMemoryStage({ answers });
  await page.getByText("Local index: never").waitFor();
  // The first loading has to be over before the requests are counted, or a late one would be taken
  // for a request made while hidden.
  await page.getByText("LATEST PROJECTS").waitFor();
  await page.evaluate(`document.querySelector("#memory-region").hidden = true`);
  // Empties the array in place, because the stage goes on adding to this same one.
  sent.length = 0;
  // Even refreshes that are called for directly must send nothing while the region is hidden.
  await page.evaluate("Promise.all([panels.memoryPage.refresh(), panels.memoryChrome.refresh()])");
  // It would have looked again by then.
  await page.waitForTimeout(2500);
  expect(sent).toEqual([]);
  await close();
});
