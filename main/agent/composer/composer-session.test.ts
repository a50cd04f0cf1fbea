/*
 * Runs the composer session against real files in a temporary folder, with stubs for the desktop,
 * the open project and the open conversation. Most tests drop files, then look from the agent's
 * side: `preview` gives the text it would get, and `readRoots` the folders it may read. State is
 * changed between those steps through `place`, `picked` or the disk itself, because the session
 * asks for them afresh. The last test hands the session to a real agent host, which then does the
 * previewing, moving and committing.
 */
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { basename, join } from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import { displayAttachments } from "../../../common/user-display";
import { buildAnswerPayload } from "../../../page/chat/question-format";
import { openAgentHost } from "../../../test/agent-host-stage";
import { temporaryFolder } from "../../../test/temporary-folder";
import { type ComposerInput, createComposerSession } from "./composer-session";

/**
 * Twice as wide as the 1280 pixels expected of a thumbnail, so that scaling down shows; ten pixels
 * of height keep it cheap.
 */
const PICTURE = { create: { width: 2560, height: 10, channels: 3, background: "red" } } as const;

/**
 * `place` and `picked` are read when the session calls the stubs, so a test can switch project,
 * conversation or chosen files after the session exists. `more` is spread last and replaces a stub
 * entirely, in which case changing `place` may no longer have an effect.
 */
function openComposer(more: Partial<ComposerInput> = {}) {
  const folder = temporaryFolder();
  const userDataRoot = join(folder, "data");
  const place = { conversation: "chat", project: "app" };
  const picked: string[] = [];
  const composer = createComposerSession({
    userDataRoot,
    desktop: {
      openFile: async () => picked,
      readClipboardImage: async () => sharp(PICTURE).png().toBuffer(),
      focusedWindow: () => undefined,
      windows: () => [],
    },
    focusedProject: async () => ({ id: place.project, name: "App", path: join(folder, "app") }),
    focusedConversation: () => place.conversation,
    vaultFile: join(folder, "vault"),
    listSecrets: async () => [],
    skillRoots: async () => [],
    ...more,
  });
  // Files land beside the data folder, where `vaultFile` points too, so `file("vault")` creates
  // the very file that must not be attached.
  const file = (name: string, text: string | Uint8Array = "text") => {
    const path = join(folder, name);
    writeFileSync(path, text);
    return path;
  };
  /** What the agent is told of the files that go out with the next message. */
  const outgoing = async (conversationId = "chat") => {
    // A preview stages and forgets nothing, so a test may ask for it as often as it likes.
    const { text } = await composer.preview(conversationId, "Look");
    return displayAttachments(text);
  };
  return { composer, folder, userDataRoot, place, picked, file, outgoing };
}

test("an attached file goes out as a private copy that the agent may read", async () => {
  const { composer, file, outgoing } = openComposer();
  const source = file("Notes.MD", "Remember");
  // The number and the empty string are dropped from the payload without an error, which leaves
  // one file.
  expect(await composer.drop({ paths: [source, 7, ""] })).toMatchObject([{ label: "Notes.MD" }]);
  const [copy] = await outgoing();
  const [folder = ""] = await composer.readRoots("chat", "app");
  // The copy is named by its kind, a fresh id and the extension in lower case. "Notes.MD" itself
  // survives only as the label.
  expect(copy?.path).toMatch(/\/file-[0-9a-f-]{36}\.md$/);
  expect(copy?.path.startsWith(folder)).toBe(true);
  expect(readFileSync(copy?.path ?? "", "utf8")).toBe("Remember");
  // The mask cuts off the bits for the file type. What is left lets the owner read and write, and
  // nobody else do anything.
  expect(statSync(copy?.path ?? "").mode & 0o777).toBe(0o600);

  // What joins while the message is on its way waits for the next one.
  const { text } = await composer.preview("chat", "Look");
  // The text above was made before this file joined and doesn't name it, so committing that text
  // can't take it off the list.
  await composer.drop({ paths: [file("later.txt")] });
  composer.commit(text);
  expect(composer.list()).toMatchObject([{ label: "later.txt" }]);
});

test("answers to an agent's questions leave the files for the next message", async () => {
  const { composer, file, outgoing } = openComposer();
  await composer.drop({ paths: [file("a.txt")] });
  const question = { id: "q1", type: "free_form", prompt: "Why?", required: true } as const;
  const set = { introText: "", questions: [{ ...question, choices: [] }], autoResolved: [] };
  const answers = new Map([["q1", { choices: [], freeform: "Because" }]]);
  // Built by the page's own formatter, so that the session recognises the text as answers.
  const text = buildAnswerPayload(set, answers);
  // The text comes back without a list of files, so the commit below finds no attachment in it to
  // forget.
  expect(await composer.preview("chat", text)).toEqual({ text, error: null });
  composer.commit(text);
  expect(await outgoing()).toMatchObject([{ label: "a.txt" }]);
});

test("a removed file is out of the agent's reach", async () => {
  const { composer, file, outgoing } = openComposer();
  const [kept, removed] = await composer.drop({ paths: [file("a.txt"), file("b.txt")] });
  // The path must be read before the removal, since a preview no longer names the file afterwards.
  // Files keep the order in which they were added, so index 1 is b.txt.
  const { path = "" } = (await outgoing())[1] ?? {};
  expect(await composer.remove({ id: removed?.id })).toEqual([kept]);
  expect(() => statSync(path)).toThrow();
  // The conversation's folder stays readable, because a.txt is still in it.
  expect(await composer.readRoots("chat", "app")).toHaveLength(1);
});

test("files follow a conversation that goes on as another one", async () => {
  const { composer, file, outgoing, place } = openComposer();
  await composer.drop({ paths: [file("a.txt")] });
  const [before] = await outgoing();
  await composer.move("chat", "next");
  const [after] = await outgoing("next");
  expect(readFileSync(after?.path ?? "", "utf8")).toBe("text");
  expect(await composer.readRoots("next", "app")).toHaveLength(1);
  expect(await outgoing()).toEqual([]);
  // The first conversation's copy is deleted once the new one has its own.
  expect(() => statSync(before?.path ?? "")).toThrow();
  // The list follows the open conversation, so the file shows up only after switching to the one
  // it moved to.
  place.conversation = "next";
  expect(composer.list()).toMatchObject([{ label: "a.txt" }]);
});

// The paths are made by functions because they need the folder of a stage that exists only once
// the test runs. The third column is only a part of the error. The huge file has 10,485,761 bytes,
// one more than 10 MiB.
test.each<[string, (stage: ReturnType<typeof openComposer>) => string, string]>([
  ["an empty file", ({ file }) => file("a", ""), "the file is empty."],
  ["a folder", ({ folder }) => folder, "only files can be attached."],
  ["the vault", ({ file }) => file("vault"), "that file cannot be attached."],
  [
    "a link to the vault",
    ({ file, folder }) => {
      // The link has another path than the vault, so this passes only if links are resolved before
      // comparing.
      symlinkSync(file("vault"), join(folder, "link"));
      return join(folder, "link");
    },
    "that file cannot be attached.",
  ],
  [
    "a huge file",
    ({ file }) => file("a", new Uint8Array(10 * 1024 * 1024 + 1)),
    "exceeds the 10 MiB limit.",
  ],
])("%s is refused", async (_, make, message) => {
  const stage = openComposer();
  await expect(stage.composer.drop({ paths: [make(stage)] })).rejects.toThrow(message);
  // A refusal comes before the file is staged, so nothing is left in the list.
  expect(stage.composer.list()).toEqual([]);
});

test("a file's name makes no line of its own in the list that the agent gets", async () => {
  const { composer, file } = openComposer();
  // Unchanged, the line break would make the rest of the name look like a second entry, "- b.txt:
  // ..png".
  await composer.drop({ paths: [file("a.txt\n- b.txt: ..png")] });
  const { text } = await composer.preview("chat", "Look");
  expect(text.split("\n").at(-1)).toMatch(
    /^- a\.txt - b\.txt: \.\.png: .*\/file-[0-9a-f-]{36}\.png$/,
  );
  // What counts as an image is decided by the name: this one ends in .png, though it holds plain
  // text.
  expect(composer.list()).toMatchObject([{ image: true }]);
});

test("twenty files are enough for one message", async () => {
  const { composer, picked, file } = openComposer();
  // Picked files are not cut to twenty beforehand, as dropped ones are. They are staged one by
  // one, so the first 20 are in when the twenty-first throws.
  picked.push(...Array.from({ length: 25 }, (_, index) => file(`${index}.txt`)));
  await expect(composer.pick()).rejects.toThrow("too many attachments.");
  expect(composer.list()).toHaveLength(20);
});

test("a folder in which something is amiss is withheld from the agent", async () => {
  const { composer, file, outgoing, place } = openComposer();
  await composer.drop({ paths: [file("a.txt"), file("b.txt")] });
  const { path = "" } = (await outgoing())[0] ?? {};
  // A folder belongs to a conversation and a project together, so the right conversation with
  // another project gets nothing.
  expect(await composer.readRoots("chat", "web")).toEqual([]);
  place.project = "web";
  await expect(composer.drop({ paths: [file("c.txt")] })).rejects.toThrow("does not match");
  rmSync(path);
  // A link now sits where the copy was and leads out of the folder. That withholds the whole
  // folder, although b.txt is untouched.
  symlinkSync(file("private.txt"), path);
  expect(await composer.readRoots("chat", "app")).toEqual([]);
  // With the copy gone, one missing file is enough to stop the message.
  rmSync(path);
  expect(await composer.preview("chat", "Look")).toMatchObject({
    error: "Could not attach files.",
  });
});

test("when one file can't go along to another conversation, all of them stay", async () => {
  const { composer, file, outgoing } = openComposer();
  await composer.drop({ paths: [file("one.txt"), file("two.txt")] });
  const [, second] = await outgoing();
  // The second file is spoilt, not the first, so that one.txt has already been copied when the
  // move fails and that copy has to be taken back.
  rmSync(second?.path ?? "");
  symlinkSync(file("elsewhere.txt"), second?.path ?? "");
  await expect(composer.move("chat", "next")).rejects.toThrow("Could not attach files.");
  expect(composer.list().map(({ label }) => label)).toEqual(["one.txt", "two.txt"]);
  expect(await composer.readRoots("next", "app")).toEqual([]);
});

test("a file that is removed while it goes along stays out of the agent's reach", async () => {
  const { composer, file, outgoing } = openComposer();
  const [removed] = await composer.drop({ paths: [file("one.txt"), file("two.txt")] });
  // Not awaited on purpose: the move has noted both files and is still reading the first when the
  // removal takes it off the list.
  const moved = composer.move("chat", "next");
  await composer.remove({ id: removed?.id });
  await moved;
  const [kept] = await outgoing("next");
  const [folder = ""] = await composer.readRoots("next", "app");
  // Only the kept copy and the manifest are there, so nothing of the removed file was left behind
  // in the new folder.
  expect(readdirSync(folder).sort()).toEqual([basename(kept?.path ?? ""), "manifest.json"].sort());
});

test("shows small pictures of what was attached, also before there were folders", async () => {
  const { composer, file, userDataRoot } = openComposer();
  const [pasted] = await composer.pasteImage();
  // The name makes this an image in the list, but its bytes can't be decoded, so it gets no
  // thumbnail below.
  const [, notes] = await composer.drop({ paths: [file("notes.png", "no picture")] });
  const former = "11111111-0000-4000-8000-000000000000";
  const attachments = join(userDataRoot, "attachments");
  // The older layout: a picture directly in the attachments folder, with its conversation noted in
  // owners.json. Writing a file makes no folders, so the session must have made this one already.
  writeFileSync(join(attachments, "owners.json"), JSON.stringify({ [former]: "chat" }));
  writeFileSync(join(attachments, `paste-${former}.png`), await sharp(PICTURE).png().toBuffer());
  const ids = [pasted?.id ?? "", notes?.id ?? "", former, "no id"];
  const pictures = await composer.thumbnails({ conversationId: "chat", ids });
  // Four ids give three answers. "no id" gets none at all, while the undecodable file is reported
  // as unavailable.
  expect(pictures.map(({ available }) => available)).toEqual([true, false, true]);
  const { width } = await sharp(pictures[0]?.bytes).metadata();
  expect(width).toBe(1280);
  // The ids are right but belong to another conversation, so no picture is handed out.
  const strangers = await composer.thumbnails({ conversationId: "other", ids });
  expect(strangers.some(({ available }) => available)).toBe(false);
  expect(await composer.thumbnails({ conversationId: "a/b", ids })).toEqual([]);
});

test("completes files, secrets, connections and skills", async () => {
  const { composer, folder } = openComposer({
    // The same name in three scopes: only the global one and that of the open project, app, may be
    // offered. The connections below are set up alike.
    listSecrets: async () => [
      { name: "token", scope: "global", projectId: null, description: "" },
      { name: "token", scope: "project", projectId: "app", description: "" },
      { name: "token", scope: "project", projectId: "web", description: "" },
    ],
    loadConnections: async () =>
      [null, "app", "web"].map((projectId) => ({
        id: "",
        alias: "db",
        host: "",
        port: 1,
        enabled: true,
        kind: "ssh",
        user: "",
        privateKeyName: "",
        pinnedHostKey: "",
        permission: "deny",
        terminalProfileId: null,
        projectId,
      })),
    skillRoots: async () => [{ path: join(folder, "skills"), attribution: "Global" }],
  });
  for (const path of [
    "app/src/readme.md",
    "app/my readme.md.txt",
    "app/node_modules/x/readme.md",
  ]) {
    // Joining ".." to a file's path gives its folder, such as app/src for app/src/readme.md.
    mkdirSync(join(folder, path, ".."), { recursive: true });
    writeFileSync(join(folder, path), "");
  }
  mkdirSync(join(folder, "skills/tidy"), { recursive: true });
  // The file is empty, so the skill's name can only come from its folder.
  writeFileSync(join(folder, "skills/tidy/SKILL.md"), "");
  const inserts = async (kind: string, query: string) =>
    (await composer.complete({ kind, query })).map(({ insert }) => insert);
  // Neither the leading space nor the capitals prevent a match, and the file in node_modules is
  // left out.
  expect(await inserts("file", " README.md")).toEqual(['@"src/readme.md"', '@"my readme.md.txt"']);
  expect(await inserts("vault", "tok")).toEqual(["$token", "$app:token"]);
  expect(await inserts("connection", "")).toEqual(["#db [Global]", "#db [App]"]);
  expect(await inserts("skill", "TID")).toEqual(["/tidy\u2063"]);
  // An unknown kind gives no rows instead of an error.
  expect(await inserts("files", "")).toEqual([]);
  expect(await inserts("file", "x".repeat(201))).toEqual([]);
});

test("the agent of another provider can read what was attached for the first one", async () => {
  const stage = await openAgentHost();
  const { composer, file, place } = openComposer({
    userDataRoot: stage.userDataRoot,
    // The open conversation must be the host's own, or files would be staged for a chat that the
    // host never sends.
    focusedConversation: () => stage.host.status().conversationId,
  });
  stage.inputs.attachments = composer;
  const { conversationId } = await stage.host.send({ mode: "ask", text: "Hello" });
  await stage.settled();
  // Set before the drop, because a file is bound to the project that is open when it is added.
  place.project = (await stage.projectRoots.loadProjects())[0]?.id ?? "";
  await composer.drop({ paths: [file("a.txt")] });
  // Changing the provider makes the next message start another conversation, so the file has to
  // move before it goes out.
  stage.agent.choose("claude");
  const moved = await stage.host.send({ mode: "ask", text: "Read this" });
  await stage.settled();
  expect(moved.conversationId).not.toBe(conversationId);
  // Takes the path from the list in the text that the agent really received.
  const [, path = ""] = /^- a\.txt: (.*)$/m.exec(stage.agent.turns.at(-1)?.text ?? "") ?? [];
  const { conversations } = await stage.host.history();
  const { projectId } = conversations.at(-1) ?? {};
  const [readable = ""] = await composer.readRoots(moved.conversationId, projectId ?? "");
  expect(path.startsWith(`${readable}/`)).toBe(true);
  expect(readFileSync(path, "utf8")).toBe("text");
  // The message went out, so its file no longer waits, though its copy is still there to read.
  expect(composer.list()).toEqual([]);
});
