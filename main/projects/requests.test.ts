/*
 * Sends requests through the registered handlers as a page would, over real folders and a fake
 * desktop. One set of services, two windows and one temporary folder serve all tests, so projects
 * and messages pile up from test to test. Each test therefore uses folder names of its own and
 * looks for messages that concern them. `ask` speaks for one of the two pages, `received` collects
 * what each window is sent, and `state` decides how dialogs answer and holds the listeners for a
 * page that goes away.
 */
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import type { Answer, ChannelName, Payload } from "../../bridge/contract";
import { UNTITLED_DOCUMENT_ROOT_ID } from "../../common/documents";
import type { ProjectAccessPrompt } from "../../common/project-access";
import type { Desktop, DesktopWindow } from "../../desktop/desktop";
import { temporaryFolder } from "../../test/temporary-folder";
import { rememberPage } from "../core/app-sender";
import { enqueue } from "../core/global-queue";
import { answerRequest } from "../core/requests";
import { createServices } from "../services";
import { registerProjectRequests } from "./requests";

const PAGE = "https://vantor.internal/";
/**
 * Handed `afterAll`, because the folder is shared and has to outlive each single test.
 */
const base = temporaryFolder(afterAll);
// By the XDG convention configuration files go below this path. It is set before the services are
// created, so that they start with the temporary folder.
process.env.XDG_CONFIG_HOME = join(base, "config");

/** Two windows whose pages have the ids 1 and 2, and dialogs that answer `picked`. */
const state = {
  picked: [] as string[],
  choosing: undefined as Promise<string[]> | undefined,
  done: [] as string[],
  left: new Set<() => void>(),
};
/**
 * Nothing empties these lists, so a check has to look for something that its own test alone brings
 * about.
 */
const received: Record<number, [channel: string, payload: unknown][]> = { 1: [], 2: [] };
/**
 * Just the members needed here exist, hence the cast.
 */
const windows = [1, 2].map((pageId) => ({
  pageId,
  destroyed: false,
  send: (channel: string, payload: unknown) => void received[pageId]?.push([channel, payload]),
  // Listeners of both pages end up in one set. A test makes the pages go away by calling them.
  onPageDestroyed: (listener: () => void) => void state.left.add(listener),
})) as unknown as DesktopWindow[];
const services = createServices({
  windows: () => windows,
  // The second window has the focus, and it is also the one in which the access prompts below turn
  // up.
  focusedWindow: () => windows[1],
  // While `choosing` is set, the dialog stays open until that promise settles. Otherwise it
  // answers at once with `picked`.
  openFolder: async () => state.choosing ?? state.picked,
  writeClipboardText: async (text: string) => void state.done.push(`copied ${text}`),
  trash: async (path: string) => rmSync(path, { recursive: true }),
  openPath: async () => "No application",
} as unknown as Desktop);
registerProjectRequests(services);
rememberPage(PAGE);

/**
 * Takes the same way as a request from a page, parsing included. The sender is a main frame at the
 * remembered address, and page 1 unless another one is named.
 */
function ask<C extends ChannelName>(channel: C, payload?: Payload<C>, pageId = 1) {
  const window = windows.find((each) => each.pageId === pageId);
  const sender = { pageId, mainFrame: true, url: PAGE, window };
  return answerRequest(channel, payload, sender) as Promise<Answer<C>>;
}

/**
 * The request carries no path, as the folder comes from the dialog; `picked` must therefore be set
 * before asking. The new entry is taken from the end of the returned list. A folder that exists
 * already keeps its content.
 */
async function addFolder(channel: "vantor:projects:add" | "vantor:knowledge:add", name: string) {
  const path = join(base, name);
  mkdirSync(path, { recursive: true });
  state.picked = [path];
  return { path, id: (await ask(channel)).at(-1)?.id ?? "" };
}

/**
 * Well formed, but no folder is registered under it.
 */
const id = randomUUID();
/**
 * A well-formed revision; the same letters in upper case are refused below.
 */
const revision = "a".repeat(64);
const document = { rootId: id, relativePath: "a", text: "", revision, newline: "lf", bom: false };
const saveAs = { ...document, suggestedName: "a", openTabs: [] };
/**
 * The leading slash makes the tab invalid. One such tab is refused as a path, but 65 of them as a
 * document, so the length of the list is checked before its entries.
 */
const tab = { rootId: id, relativePath: "/a" };

// The text is part of each case because it tells which check has refused. As a parent folder,
// `a\b` and `a/../b` are both turned down, but with different messages and so at different points.
test.each<[ChannelName, unknown, string]>([
  ["vantor:projects:setVisible", { id, visible: 1 }, "Rejected project update"],
  ["vantor:projects:remove", { id: "7" }, "Rejected project update"],
  ["vantor:project-access:revoke", { id, capability: "own" }, "Rejected project access update"],
  ["vantor:project-access:status", { id }, "Rejected project access request"],
  ["vantor:files:list", { rootId: id, relativePath: "/etc" }, "Rejected files list"],
  [
    "vantor:files:create",
    { rootId: id, parentRelativePath: "a\\b", name: "a", directory: true },
    "Rejected file create",
  ],
  [
    "vantor:files:create",
    { rootId: id, parentRelativePath: "a/../b", name: "a", directory: true },
    "Rejected path",
  ],
  [
    "vantor:files:rename",
    { rootId: id, relativePath: "a", newName: "b/c" },
    "Enter a valid file or folder name.",
  ],
  ["vantor:files:resolve-reported", { paths: [] }, "Rejected path request"],
  ["vantor:files:resolve-reported", { paths: Array(41).fill("a") }, "Rejected path request"],
  ["vantor:files:resolve-reported", { paths: ["a".repeat(1025)] }, "Rejected path request"],
  ["vantor:markdown:image-read", { rootId: id, documentPath: 1, target: "a" }, "Rejected image"],
  [
    "vantor:markdown:image-read",
    { rootId: id, documentPath: "/a", target: "a" },
    "Rejected files list",
  ],
  ["vantor:documents:save", { ...document, revision: revision.toUpperCase() }, "Rejected document"],
  [
    "vantor:documents:save",
    { ...document, rootId: UNTITLED_DOCUMENT_ROOT_ID },
    "Rejected document",
  ],
  ["vantor:documents:saveAs", { ...saveAs, suggestedName: "a".repeat(257) }, "Rejected document"],
  ["vantor:documents:saveAs", { ...saveAs, openTabs: Array(65).fill(tab) }, "Rejected document"],
  ["vantor:documents:saveAs", { ...saveAs, openTabs: [tab] }, "Rejected files list"],
  ["vantor:documents:openLink", { rootId: id, fromRelativePath: "a", href: "\0" }, "Rejected link"],
  [
    "vantor:documents:pathAction",
    { rootId: id, relativePath: "a", action: "run" },
    "Rejected path action",
  ],
  ["vantor:knowledge:files", { id, relativePath: "a/./b" }, "Rejected knowledge request"],
  ["vantor:knowledge:remove", { id: "-".repeat(36) }, "Rejected knowledge request"],
  ["vantor:scope:addFolders", { draftId: id, tab: "all" }, "Rejected scope request"],
  ["vantor:scope:apply", { draftId: id }, "Rejected scope request"],
  ["vantor:estate:activate", { projectId: id, more: 1 }, "Rejected estate activate"],
])("%s refuses %o", async (channel, payload, refusal) => {
  // The cast lets payloads of the wrong shape past the type check, as their refusal at run time is
  // what is tested.
  await expect(ask(channel, payload as never)).rejects.toThrow(refusal);
});

test("an open dialog holds nobody up", async () => {
  const { path, id: rootId } = await addFolder("vantor:projects:add", "busy");
  writeFileSync(join(path, "a.txt"), "");
  // The executor below runs at once, so `choose` is the real resolver before the first request is
  // sent.
  let choose = (_folders: string[]) => {};
  state.choosing = new Promise((resolve) => {
    choose = resolve;
  });
  // Not awaited: the dialog has to stay open while the next requests run.
  const adding = ask("vantor:projects:add");
  // `byteLength` belongs to the answer but not to a save request. The rest, revision included, is
  // sent back as it came.
  const { byteLength: _size, ...opened } = await ask("vantor:documents:open", {
    rootId,
    relativePath: "a.txt",
  });
  // Sent by the other page, so the dialog may block neither the window that opened it nor its
  // neighbour.
  await ask(
    "vantor:documents:save",
    { ...opened, rootId, relativePath: "a.txt", text: "saved" },
    2,
  );
  expect(readFileSync(join(path, "a.txt"), "utf8")).toBe("saved");
  // Cleared so that later dialogs answer from `picked` again.
  state.choosing = undefined;
  // Choosing nothing adds nothing, so the list has the same length as one asked for separately.
  choose([]);
  expect(await adding).toHaveLength((await ask("vantor:projects:list")).length);
});

test("a window does not hear of its own changes, the others do", async () => {
  const { path, id: rootId } = await addFolder("vantor:projects:add", "shared");
  await ask("vantor:files:create", {
    rootId,
    parentRelativePath: "",
    name: "mine",
    directory: false,
  });
  // Written past the request handlers, so no window counts as its author and page 1 hears of it
  // too.
  writeFileSync(join(path, "theirs"), "");
  const about = (pageId: number) => JSON.stringify(received[pageId]);
  await expect.poll(() => about(2)).toContain('"relativePath":"mine"');
  // Waiting for the later change gives the next line its meaning: page 1 has had news by then, so
  // the absence of `mine` is no mere delay.
  await expect.poll(() => about(1)).toContain('"relativePath":"theirs"');
  expect(about(1)).not.toContain('"relativePath":"mine"');

  await ask("vantor:files:trash", { rootId, relativePath: "mine" });
  expect(existsSync(join(path, "mine"))).toBe(false);
  const opening = ask("vantor:files:openInBrowser", { rootId, relativePath: "theirs" });
  await expect(opening).rejects.toThrow("The action could not be completed.");
});

test("a folder is in one scope alone, and comes back as the same one", async () => {
  const project = await addFolder("vantor:projects:add", "again");
  await expect(addFolder("vantor:knowledge:add", "again")).rejects.toThrow(
    "This folder is already in Workspace Scope. Remove it there before adding it to Knowledge Scope.",
  );
  await ask("vantor:projects:remove", { id: project.id });
  // The folder gets its former id back, so what refers to that id fits again after a removal.
  expect((await addFolder("vantor:projects:add", "again")).id).toBe(project.id);
  // Removed once more, since the knowledge list refuses a folder that is still a project.
  await ask("vantor:projects:remove", { id: project.id });

  const source = await addFolder("vantor:knowledge:add", "again");
  // Ids belong to a scope: the same path has a different one as a knowledge folder.
  expect(source.id).not.toBe(project.id);
  await expect(addFolder("vantor:projects:add", "again")).rejects.toThrow(
    "This folder is already in Knowledge Scope. Remove it there before adding it to Workspace Scope.",
  );
});

test("folders inside a project follow also what the window did to the project", async () => {
  // Three folders lie inside each other: the project `shop`, the knowledge folder `docs` in it,
  // and the project `api` within that.
  mkdirSync(join(base, "shop/docs/api"), { recursive: true });
  const { id: rootId } = await addFolder("vantor:projects:add", "shop");
  const { id } = await addFolder("vantor:knowledge:add", "shop/docs");
  const inner = await addFolder("vantor:projects:add", "shop/docs/api");
  // Page 1 makes this change through the outer project. It still has to be told about the two
  // inner folders, for which the change comes under another id.
  await ask("vantor:files:create", {
    rootId,
    parentRelativePath: "docs/api",
    name: "new.md",
    directory: false,
  });
  const told = ["vantor:knowledge:changed", { sourceIds: [id] }];
  await expect.poll(() => received[1]).toContainEqual(told);
  // A new file is reported as `rename`, the word that `fs.watch` has for names that appear or
  // vanish. `docs/api/new.md` of the outer project is `new.md` here.
  const change = { rootId: inner.id, kind: "rename", relativePath: "new.md" };
  // Compared as text, so that the change may arrive among others in one message. The order of the
  // keys counts for this.
  await expect.poll(() => JSON.stringify(received[1])).toContain(JSON.stringify(change));
});

test("a renamed file is followed in the other windows", async () => {
  const { id: rootId, path } = await addFolder("vantor:projects:add", "renames");
  writeFileSync(join(path, "a.md"), "");
  await ask("vantor:files:rename", { rootId, relativePath: "a.md", newName: "b.md" }, 1);
  // One change with both names, not a removal and a creation, so that a window can carry an open
  // file over to its new name.
  const change = { rootId, kind: "rename", relativePath: "b.md", relativePathPrevious: "a.md" };
  const told = ["vantor:fs:changed", { changes: [change] }];
  await expect.poll(() => received[2]).toContainEqual(told);
  // Page 2 has its message by now; page 1 made the change itself and gets no such message.
  expect(received[1]).not.toContainEqual(told);
});

test("the document that comes into sight is the one in use", async () => {
  const { id: rootId, path } = await addFolder("vantor:projects:add", "sight");
  writeFileSync(join(path, "a.md"), "text");
  const document = { rootId, relativePath: "a.md" };
  await ask("vantor:documents:open", document);
  const used: unknown[] = [];
  const ignore = () => undefined;
  // Collects the arguments of each call, so the expectation covers both the number of calls and
  // what they were given. The other callbacks are of no interest here.
  const changed = (...change: unknown[]) => used.push(change);
  services.documentFollowers.push({ opened: ignore, changed, saved: ignore, closed: ignore });
  await ask("vantor:projects:noteEditor", document);
  expect(used).toEqual([[document, "text"]]);
  // Taken off again, because later tests use the same services.
  services.documentFollowers.pop();
});

test("the chosen project keeps the focus until it is hidden or another one becomes primary", async () => {
  const first = await addFolder("vantor:projects:add", "first");
  const chosen = await addFolder("vantor:projects:add", "chosen");
  const host = services.requireAgentHost();
  // Asked anew at each check, as the status changes with the requests in between.
  const focus = () => host.status().focusedRootId;
  await host.focusGrant(chosen.id);
  writeFileSync(join(first.path, "a.md"), "");
  const document = { rootId: first.id, relativePath: "a.md" };
  await ask("vantor:documents:open", document);
  // Work in a document of another project does not move the focus away from the chosen one.
  expect((await ask("vantor:projects:noteEditor", document)).focusedRootId).toBe(chosen.id);
  await addFolder("vantor:projects:add", "another");
  // A newly added project does not take the focus either.
  expect(focus()).toBe(chosen.id);

  // Windows are told of jobs from then on.
  expect(await services.listJobs()).toEqual([]);
  const turn = { conversationId: randomUUID(), providerId: "claude", model: "", title: "Tidy up" };
  await services.requireJobs().begin({ ...turn, projectId: first.id });
  // Earlier tests have left projects in the list, so `first` moves to its front only here.
  // Becoming primary also takes the focus from the chosen project.
  await ask("vantor:projects:setPrimary", { id: first.id });
  expect(focus()).toBe(first.id);
  // The list of jobs is about the same project.
  await expect.poll(() => JSON.stringify(received[2])).toContain('"title":"Tidy up"');
  // Chosen again, since the step before has moved the focus. Hiding the chosen project must now
  // send it back to the primary one.
  await host.focusGrant(chosen.id);
  await ask("vantor:projects:setVisible", { id: chosen.id, visible: false });
  expect(focus()).toBe(first.id);
  // Hidden, it is still the first in the list, but nobody's primary one.
  await ask("vantor:projects:setVisible", { id: first.id, visible: false });
  // Visible projects are left from earlier steps, and the focus must not stay on the hidden one.
  expect(focus()).not.toBe(first.id);
  // This also shows the project again, so it can take the focus without a separate request.
  await ask("vantor:projects:setPrimary", { id: first.id });
  expect(focus()).toBe(first.id);
  await host.focusGrant(chosen.id);
  await ask("vantor:projects:remove", { id: chosen.id });
  // Removal works like hiding: the focus falls back to the primary project.
  expect(focus()).toBe(first.id);
});

/** One turn that wants to read a project, and the prompts about it that window 2 was sent. */
function turnIn({ id: projectId, path: projectPath }: { id: string; path: string }, turnId = 1) {
  const project = { projectId, projectName: "Project", projectPath };
  // The project's id doubles as the conversation's, so each project has its own conversation, and
  // `turnId` tells the turns in it apart.
  return { conversationId: projectId, turnId, ...project, providerId: "claude", mode: "execute" };
}

function promptsAbout(projectId: string) {
  // The list also holds other messages and the prompts of other tests, so both the channel and the
  // project have to match.
  const prompts = (received[2] ?? []).filter(([name]) => name === "vantor:project-access:request");
  return prompts
    .map(([, prompt]) => prompt as ProjectAccessPrompt)
    .filter((prompt) => prompt.projectId === projectId);
}

async function allowOnce(project: { id: string; path: string }) {
  // Not awaited, because it settles only after the prompt has been answered.
  const allowed = services.requireProjectAccess().authorize(turnIn(project), "read");
  await expect.poll(() => promptsAbout(project.id)).toHaveLength(1);
  const requestId = promptsAbout(project.id)[0]?.requestId ?? "";
  const answer = { requestId, choice: "allow-once" } as const;
  // The promise travels inside an object. Returned bare from an async function, it would hold up
  // the caller until an answer that the caller has yet to give.
  return {
    allowed,
    // The page is left to the caller, so that a test can answer from the wrong one as well.
    answer: (pageId: number) => ask("vantor:project-access:respond", answer, pageId),
  };
}

test("only the page that was asked can answer about access", async () => {
  const project = await addFolder("vantor:projects:add", "guarded");
  const { allowed, answer } = await allowOnce(project);
  // The refused attempt does not use up the prompt: the answer of page 2 still counts afterwards.
  await expect(answer(1)).rejects.toThrow("Rejected project access response");
  await answer(2);
  expect(await allowed).toBe(true);
  // A prompt takes one answer; a second one is refused even from the right page.
  await expect(answer(2)).rejects.toThrow("Rejected project access response");

  // The permission was for turn 1 alone, so turn 2 prompts again and the count rises to two.
  const unanswered = services.requireProjectAccess().authorize(turnIn(project, 2), "read");
  await expect.poll(() => promptsAbout(project.id)).toHaveLength(2);
  // With the pages gone nobody can answer any more. The request then ends as a refusal and does
  // not wait for good.
  for (const leave of state.left) leave();
  expect(await unanswered).toBe(false);
});

test("a project that the list has lost can still be taken from its agents", async () => {
  // This id was never added, so the list of projects does not know it, yet access can be granted
  // for it.
  const project = { id: randomUUID(), path: base };
  const { allowed, answer } = await allowOnce(project);
  await answer(2);
  expect(await allowed).toBe(true);
  const removal = ask("vantor:projects:remove", { id: project.id });
  // The list refuses the unknown id, but the access must be withdrawn nonetheless. Withdrawal may
  // not depend on the success of the removal.
  await expect(removal).rejects.toThrow("Rejected project update");
  const { isAuthorized } = services.requireProjectAccess();
  expect(await isAuthorized(turnIn(project), "read")).toBe(false);
});

test("documents of a knowledge folder can be read until the folder is removed", async () => {
  const { path, id: source } = await addFolder("vantor:knowledge:add", "guides");
  writeFileSync(join(path, "a.md"), "text");
  const ref = { id: source, relativePath: "a.md" };
  // Opening gives the document a root id with which the ordinary document requests work.
  const { rootId, relativePath } = await ask("vantor:knowledge:open", ref);
  // Both pages get the same root id, so they speak of one document.
  expect((await ask("vantor:knowledge:open", ref, 2)).rootId).toBe(rootId);
  // Page 2 closes its view, and the document must stay readable for page 1.
  await ask("vantor:documents:close", { rootId, relativePath }, 2);
  const opened = await ask("vantor:documents:open", { rootId, relativePath });
  expect(opened.text).toBe("text");
  const save = { ...opened, rootId, relativePath, text: "more" };
  const { byteLength: _size, ...request } = save;
  // The text and revision are those just read, so the refusal is about the folder: its documents
  // can be read but not saved.
  await expect(ask("vantor:documents:save", request)).rejects.toThrow("Rejected path");
  await ask("vantor:knowledge:remove", { id: source });
  // The root id leads nowhere once the folder is removed, though the file itself is still there.
  await expect(ask("vantor:documents:open", { rootId, relativePath })).rejects.toThrow(
    "Rejected path",
  );
  expect(readFileSync(join(path, "a.md"), "utf8")).toBe("text");
});

test("a folder that leaves the scope takes its access and its documents along", async () => {
  const project = await addFolder("vantor:projects:add", "leaving");
  const source = await addFolder("vantor:knowledge:add", "leaving-too");
  writeFileSync(join(source.path, "a.md"), "");
  const { rootId } = await ask("vantor:knowledge:open", { id: source.id, relativePath: "a.md" });
  const { allowed, answer } = await allowOnce(project);
  await answer(2);
  expect(await allowed).toBe(true);

  let draft = await ask("vantor:scope:begin");
  const { draftId } = draft;
  // Rows are addressed by a token from the draft, not by the id of the folder.
  const token = (rows: typeof draft.workspace, name: string) =>
    rows.find((row) => row.name === name)?.token ?? "";
  for (const [tab, name] of [
    ["workspace", "leaving"],
    ["knowledge", "leaving-too"],
  ] as const) {
    // Each removal answers with the changed draft, and the next token is taken from that one. The
    // lists themselves stay as they are until the draft is applied.
    draft = await ask("vantor:scope:remove", { draftId, tab, token: token(draft[tab], name) });
  }
  expect(await ask("vantor:scope:apply", { draftId })).toMatchObject({
    applied: true,
    error: null,
  });
  const { isAuthorized } = services.requireProjectAccess();
  expect(await isAuthorized(turnIn(project), "read")).toBe(false);
  // The project loses its access, and the knowledge folder the grant under which its document was
  // opened.
  expect(services.fileDocumentGrants.has(rootId)).toBe(false);
});

test("a scope that was discarded while it waited for its turn is not applied", async () => {
  await addFolder("vantor:projects:add", "kept");
  const before = await ask("vantor:projects:list");
  const { draftId, workspace } = await ask("vantor:scope:begin");
  const token = workspace[0]?.token ?? "";
  await ask("vantor:scope:remove", { draftId, tab: "workspace", token });
  let finish = () => {};
  const held = new Promise<void>((resolve) => {
    finish = resolve;
  });
  // This task does not end until `finish` is called and so keeps the queue busy; applying the
  // scope has to wait behind it.
  const other = enqueue("other", () => held);
  const applying = ask("vantor:scope:apply", { draftId });
  // Attached before anything can refuse the request, since a rejection without a handler would be
  // reported as an error of its own.
  const refused = expect(applying).rejects.toThrow("Rejected scope request");
  // Awaited while the queue is still held, so cancelling must not wait for a turn itself; the test
  // would hang here.
  await ask("vantor:scope:cancel", { draftId });
  finish();
  await other;
  // The draft was valid when the request was sent, so it has to be looked up again when its turn
  // comes.
  await refused;
  expect(await ask("vantor:projects:list")).toEqual(before);
});
