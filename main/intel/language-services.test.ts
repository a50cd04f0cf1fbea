/*
 * Runs the language services as a whole against fake server programs, from opened documents to the
 * marks, statuses and answers that come back. Each test builds its own app, usually ties a fake
 * server to a slot, and then acts through the document follower, the language features or the
 * servers themselves. Servers start and answer in their own time, so most results are polled. What
 * a fake server received is the evidence for what it was told and in which order.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { GRANT, installFakeServer, openProjects, PAGE } from "../../test/language-servers";

/**
 * Read afresh at each call, so that it can be polled while messages still arrive.
 */
const methods = (server: ReturnType<typeof installFakeServer>) =>
  server.received().map(({ method }) => method);

test("starts a server with the first document and answers for two projects", async () => {
  const app = openProjects(["one", "two"]);
  const server = installFakeServer(app.folder, "server");
  await app.use("typescript", server);
  const one = app.open("a.ts", "const first = mistake;\nfirst");
  const two = app.open("b.tsx", "let second;\nsecond", app.projects[1]);

  await expect.poll(() => app.marks.get("a.ts")?.diagnostics).toHaveLength(1);
  expect(app.marks.get("a.ts")).toMatchObject({ rootId: one.rootId, slot: "typescript" });
  // Positions count from zero and the end is exclusive: "const first = " takes 14 characters, and
  // the 7 of "mistake" end at 21.
  expect(app.marks.get("a.ts")?.diagnostics[0]).toEqual({
    message: "This is a mistake",
    severity: 1,
    source: "fake",
    code: "7",
    line: 0,
    character: 14,
    endLine: 0,
    endCharacter: 21,
  });
  const { languageFeatures } = app;
  await expect
    .poll(() => languageFeatures.hover({ ...two, line: 1, character: 0 }))
    .toEqual({ blocks: [{ kind: "plaintext", value: "second" }] });
  // The target names the root of the second project, so one server's answers are led back to the
  // project that the document belongs to.
  await expect
    .poll(() => languageFeatures.define({ ...two, line: 1, character: 0 }))
    .toEqual({ targets: [{ ...two, line: 0, character: 4 }] });
  await expect
    .poll(() => languageFeatures.references({ ...one, line: 1, character: 0 }))
    .toEqual({
      targets: [
        { ...one, line: 0, character: 6 },
        { ...one, line: 1, character: 0 },
      ],
    });
  // This file was never opened: its slot follows from its name.
  expect(languageFeatures.hints({ relativePath: "x.js" })).toEqual({
    slot: "typescript",
    completionTriggerCharacters: ["."],
  });
  // A single "initialize" shows that both projects share one server process.
  expect(methods(server).filter((method) => method === "initialize")).toHaveLength(1);
  const opened = server.received().filter(({ method }) => method === "textDocument/didOpen");
  // Both documents go to the same slot, but the ending decides the language id that the server is
  // told.
  expect(opened.map(({ params }) => params?.textDocument)).toMatchObject([
    { languageId: "typescript", version: 1 },
    { languageId: "typescriptreact", version: 1 },
  ]);
});

test("tells the server of changes, saves and the end of a document, in order", async () => {
  const app = openProjects();
  const server = installFakeServer(app.folder, "server");
  await app.use("css", server);
  const document = app.open("a.scss", "one");
  // The server is still starting: it gets the newest text, and that it was saved.
  app.follower.changed(document, "two mistake");
  app.follower.saved(document);
  await expect.poll(() => app.marks.get("a.scss")?.diagnostics).toHaveLength(1);
  app.follower.changed(document, "three");
  // The same text again must not reach the server: the list below has one change for these two
  // calls.
  app.follower.changed(document, "three");
  app.follower.saved(document);
  await expect.poll(() => app.marks.get("a.scss")?.diagnostics).toHaveLength(0);
  app.follower.closed(document);
  await expect.poll(() => methods(server).at(-1)).toBe("textDocument/didClose");

  // The first two messages are the handshake of the protocol, "initialize" and "initialized".
  const told = server.received().slice(2);
  expect(told.map(({ method }) => method)).toEqual([
    "textDocument/didOpen",
    "textDocument/didSave",
    "textDocument/didChange",
    "textDocument/didSave",
    "textDocument/didClose",
  ]);
  // The text "one" was replaced before the server was ready, so it was never sent. Versions count
  // what the server was told, not what the user typed: the newest text opens as version 1.
  expect(told[0]?.params?.textDocument).toMatchObject({ text: "two mistake", version: 1 });
  expect(told[2]?.params).toMatchObject({
    textDocument: { version: 2 },
    contentChanges: [{ text: "three" }],
  });
});

// Each row has the end of the test's name, the document text that makes the fake server misbehave,
// and the message that the user gets.
test.each([
  ["dies", "crash()", "Language server exited"],
  ["breaks the protocol", "babble()", "Language server sent an invalid message"],
  ["asks what can't be answered", "ramble()", "Language server is unavailable"],
])("a server that %s costs its own slot alone", async (_case, command, message) => {
  const app = openProjects();
  const broken = installFakeServer(app.folder, "broken");
  await app.use("python", broken);
  await app.use("json", installFakeServer(app.folder, "sound"));
  const kept = app.open("kept.json", "kept");
  const document = app.open("a.py", "mistake");
  // Waiting for this mark shows that the server was running, so that the empty list further down
  // means the failure cleared it.
  await expect.poll(() => app.marks.get("a.py")?.diagnostics).toHaveLength(1);

  app.follower.changed(document, command);
  // The sound one may still be starting, and tell so later.
  const failed = { state: "error", message, slot: "python" };
  await expect.poll(() => app.statuses).toContainEqual(failed);
  expect(app.marks.get("a.py")?.diagnostics).toEqual([]);
  await expect
    .poll(() => app.languageFeatures.hover({ ...kept, line: 0, character: 0 }))
    .not.toBeNull();

  // Only the user starts it again, and it then finds the documents that are still open.
  app.open("b.py", "");
  // Opening a document starts a server that is merely stopped, but not one that has failed.
  expect(app.phase("python")).toBe("error");
  // Changed while no server runs. The restarted one must answer from this text, and not from the
  // one that brought its predecessor down.
  app.follower.changed(document, "mended");
  await app.languageServers.restart("python");
  await expect.poll(() => app.phase("python")).toBe("active");
  await expect
    .poll(() => app.languageFeatures.hover({ ...document, line: 0, character: 0 }))
    .toEqual({ blocks: [{ kind: "plaintext", value: "mended" }] });
});

test("files outside the projects take no place that a server has for documents", async () => {
  const app = openProjects();
  await app.use("markdown", installFakeServer(app.folder, "server"));
  // As many documents as a server keeps at a time: in the next test the 33rd costs the first its
  // place.
  for (let number = 0; number < 32; number += 1) {
    app.follower.opened({ rootId: GRANT, relativePath: `${number}.md` }, "");
  }
  const document = app.open("a.md", "text");
  await expect
    .poll(() => app.languageFeatures.hover({ ...document, line: 0, character: 0 }))
    .toEqual({ blocks: [{ kind: "plaintext", value: "text" }] });
});

test("of many documents the server knows those that were used last", async () => {
  const app = openProjects();
  const server = installFakeServer(app.folder, "server");
  await app.use("markdown", server);
  // The documents are numbered 0 to 32. With room for 32, opening the last one pushes out number
  // 0, the one that was used longest ago.
  const [first, second, ...others] = Array.from({ length: 33 }, (_, number) =>
    app.open(`${number}.md`, `text${number}`),
  );
  const newest = others.at(-1);
  // Array elements may be undefined to the type checker; this narrows all three for the calls
  // below.
  if (!first || !second || !newest) throw new Error("No documents");
  const hover = (document: typeof first) =>
    app.languageFeatures.hover({ ...document, line: 0, character: 0 });
  // Once the newest document is answered, the server is ready. A null for the first then means
  // that the document is unknown, not that the server is still starting.
  await expect.poll(() => hover(newest)).not.toBeNull();
  expect(await hover(first)).toBeNull();

  // The user comes back to it.
  app.follower.changed(first, "again");
  await expect
    .poll(() => hover(first))
    .toEqual({ blocks: [{ kind: "plaintext", value: "again" }] });
  // The return of number 0 took the place of number 1, by then the one used longest ago.
  expect(await hover(second)).toBeNull();
  // The one close belongs to number 1. Number 0 lost its place before the server was ready to be
  // told of it, so there was nothing to close.
  expect(methods(server).filter((method) => method === "textDocument/didClose")).toHaveLength(1);
});

test("a document that has become small enough is known to its server again", async () => {
  const app = openProjects();
  await app.use("css", installFakeServer(app.folder, "server"));
  const document = app.open("a.css", "small");
  await expect.poll(() => app.phase("css")).toBe("active");
  const position = { ...document, line: 0, character: 0 };
  // "é" takes two bytes in UTF-8, so this text has 1,048,576 characters but 2,097,152 bytes.
  app.follower.changed(document, "é".repeat(1024 * 1024));
  expect(await app.languageFeatures.hover(position)).toBeNull();
  // The document was not closed or opened again: a change alone must bring it back.
  app.follower.changed(document, "again");
  await expect
    .poll(() => app.languageFeatures.hover(position))
    .toEqual({ blocks: [{ kind: "plaintext", value: "again" }] });
});

test("a server that answers nothing keeps nobody waiting", async () => {
  const app = openProjects();
  const server = installFakeServer(app.folder, "server", { mute: ["textDocument/hover"] });
  await app.use("html", server);
  const document = app.open("a.html", "text");
  await expect.poll(() => app.phase("html")).toBe("active");
  const position = { ...document, line: 0, character: 0 };
  const hovers = Array.from({ length: 17 }, () => app.languageFeatures.hover(position));
  // The last of the 17 is awaited by itself and must come to null, although the server never
  // answers a hover.
  expect(await hovers[16]).toBeNull();
  expect(await Promise.all(hovers)).toEqual(Array(17).fill(null));
  // The silent hovers must not use up the server for other requests: a completion still gets
  // through.
  await expect
    .poll(() => app.languageFeatures.complete(position))
    .toMatchObject({ items: [{ label: "text" }] });
  const cancelled = methods(server).filter((method) => method === "$/cancelRequest");
  // Requests that were given up are also cancelled at the server. The bound is 16 and not 17,
  // which leaves room for a hover that was never sent.
  expect(cancelled.length).toBeGreaterThanOrEqual(16);
});

test("only the newest completion of a document is answered, and none for an older text", async () => {
  const app = openProjects();
  await app.use("css", installFakeServer(app.folder, "server"));
  const document = app.open("a.css", "novel colour");
  await expect.poll(() => app.phase("css")).toBe("active");
  // "colour" starts at 6, so character 8 lies inside it, after "co".
  const position = { ...document, line: 0, character: 8 };
  const completeTwice = async () => {
    // The server answers whatever it was asked before, wanted or not.
    await expect.poll(() => app.languageFeatures.hover(position)).not.toBeNull();
    // Both are asked before either is answered. The first is overtaken and gives null, which the
    // optional chaining below turns into undefined; the second gives the words of the document.
    const answers = [1, 2].map(() => app.languageFeatures.complete(position));
    return (await Promise.all(answers)).map((answer) => answer?.items.map(({ label }) => label));
  };
  // A busy machine may be too slow for the first time.
  await expect.poll(completeTwice).toEqual([undefined, ["colour", "novel"]]);
  const late = app.languageFeatures.complete(position);
  // The text changes while the completion is under way, so its answer would belong to a text that
  // is gone.
  app.follower.changed(document, "other");
  expect(await late).toBeNull();
});

test("a folder in place of a program is no server", async () => {
  const app = openProjects();
  const bin = join(app.projects[0]?.path ?? "", "node_modules/.bin/intelephense");
  // Makes a folder with the very name that the search looks for in the project's packages.
  mkdirSync(bin, { recursive: true });
  const start = app.languageServers.start({ slot: "php", manual: true });
  // Set up before the question is answered, so that the rejection already has a handler when it
  // comes. It is awaited further down.
  const refused = expect(start).rejects.toThrow("Language server is unavailable");
  await expect.poll(() => app.questions).toHaveLength(1);
  // The user agrees, and the start must fail all the same, because a folder can't be run.
  app.answerServerConsent(app.questions[0]?.requestId ?? "", true, PAGE);
  await refused;
  // Nothing was run, so the slot goes back to "stopped" and does not show an error.
  expect(app.phase("php")).toBe("stopped");
});

test("tells why a server did not start", async () => {
  const app = openProjects();
  const text = "x".repeat(300);
  await app.use("php", installFakeServer(app.folder, "server", { initializeError: text }));
  app.open("a.php", "");
  // The server's own reason is passed on, cut from 300 characters to 200.
  await expect
    .poll(() => app.statuses)
    .toEqual([{ state: "error", message: "x".repeat(200), slot: "php" }]);
});

test("stops a server by request, and one that does not listen by force", async () => {
  const app = openProjects();
  const polite = installFakeServer(app.folder, "polite");
  await app.use("json", polite);
  await app.use("html", installFakeServer(app.folder, "stubborn", { stubborn: true }));
  app.open("a.json", "mistake");
  app.open("a.html", "");
  await expect.poll(() => [app.phase("json"), app.phase("html")]).toEqual(["active", "active"]);
  await expect.poll(() => app.marks.get("a.json")?.diagnostics).toHaveLength(1);
  // Where other programs run it may be too slow, and is ended by force as well.
  await expect
    .poll(async () => {
      // Each round starts the server anew. After a round in which it was ended by force, the next
      // one can still show the polite end.
      await app.languageServers.start({ slot: "json", manual: true });
      await expect.poll(() => app.phase("json")).toBe("active");
      await app.languageServers.stop("json");
      return methods(polite).slice(-2);
    })
    .toEqual(["shutdown", "exit"]);
  expect(app.marks.get("a.json")?.diagnostics).toEqual([]);
  // The html server is still active, so the page is told "running" although the json server has
  // just stopped. The stop of html, the last one, is then told as "stopped".
  expect(app.statuses.at(-1)).toEqual({ state: "running", slot: "json" });
  await app.languageServers.stop("html");
  expect(app.statuses.at(-1)).toEqual({ state: "stopped", slot: "html" });
});

test("a start that is stopped before its program runs starts nothing", async () => {
  const app = openProjects();
  const server = installFakeServer(app.folder, "server");
  await app.use("json", server);
  // Not awaited, so that the stop comes while the start is still under way.
  const starting = app.languageServers.start({ slot: "json", manual: true });
  await app.languageServers.stop("json");
  // The start must resolve here: a rejection would fail the test, as being stopped is no error.
  await starting;
  expect(app.phase("json")).toBe("stopped");
});

test("a new project gets a new server, which knows both", async () => {
  const app = openProjects(["one", "two"]);
  // Takes the second project out of the app, so that it can be added later as a new one.
  const [second] = app.projects.splice(1);
  const server = installFakeServer(app.folder, "server");
  await app.use("css", server);
  await app.use("json", installFakeServer(app.folder, "idle"));
  app.open("a.css", "");
  const closed = app.open("a.json", "");
  await expect.poll(() => [app.phase("css"), app.phase("json")]).toEqual(["active", "active"]);
  // With its one document closed, the json server still runs but has no work. That decides whether
  // it is started again below.
  app.follower.closed(closed);

  // The projects are the same as at the start, so this must leave the running server alone.
  await app.followProjectsWithLanguages();
  expect(methods(server)).not.toContain("shutdown");
  if (second) app.projects.push(second);
  await app.followProjectsWithLanguages();
  await expect.poll(() => app.phase("css")).toBe("active");
  // Each "initialize" stands for one start: the first server knew one project, and its successor
  // knows both.
  const starts = server.received().filter(({ method }) => method === "initialize");
  expect(starts.map(({ params }) => params?.workspaceFolders)).toMatchObject([
    [{ name: "one" }],
    [{ name: "one" }, { name: "two" }],
  ]);
  // Nobody needs it at the moment.
  expect(app.phase("json")).toBe("stopped");
});

test("runs a server that a project brings along only when the user agrees", async () => {
  const app = openProjects(["one", "two"]);
  const [one, two] = app.projects;
  if (!one || !two) throw new Error("No project");
  // Nothing is installed on this machine under this name.
  const bin = join(two.path, "node_modules/.bin");
  const server = installFakeServer(bin, "intelephense");
  // Reading throws until the file is first written; the poll takes that as a failed try and
  // repeats it.
  const consent = () =>
    JSON.parse(readFileSync(join(app.folder, "language-server-consent.json"), "utf8"));
  const answer = (allowed: boolean) => {
    const { requestId } = app.questions.at(-1) ?? {};
    // An answer from a page that was not asked is refused and leaves the question open, so the
    // right page can still answer it.
    expect(app.answerServerConsent(requestId ?? "", allowed, PAGE + 1)).toBe(false);
    expect(app.answerServerConsent(requestId ?? "", allowed, PAGE)).toBe(true);
  };

  app.open("a.php", "", two);
  app.open("b.php", "", two);
  // Two documents need the same server, but the user is asked once.
  await expect.poll(() => app.questions).toMatchObject([{ projectName: "two", slot: "php" }]);
  answer(false);
  await expect.poll(consent).toEqual({ projects: { [two.id]: false } });
  // After a refusal an automatic start fails at once, and the count below shows that it asks
  // nothing.
  const another = app.languageServers.start({ slot: "php", projectId: two.id, manual: false });
  await expect(another).rejects.toThrow("Language server is unavailable");
  expect(app.questions).toHaveLength(1);

  // A start by hand asks again in spite of the saved refusal, so the user can change their mind.
  const start = app.languageServers.start({ slot: "php", manual: true });
  await expect.poll(() => app.questions).toHaveLength(2);
  // While the question is open, the program must not have been run.
  expect(server.received()).toEqual([]);
  answer(true);
  await start;
  await expect.poll(() => app.phase("php")).toBe("active");
  await app.languageServers.stop("php");
  // The consent outlives the stop: opening a document starts the server with no third question.
  app.open("d.php", "", two);
  await expect.poll(() => app.phase("php")).toBe("active");
  expect(app.questions).toHaveLength(2);

  // Its card can stop it also where the project that brought it is not the one in sight.
  const { slots } = await app.languageSlots.status(one.id);
  expect(slots.find(({ id }) => id === "php")).toMatchObject({
    state: "active",
    path: server.path,
  });

  // Another repository may lie there when the folder is added again.
  await app.languageServers.stop("php");
  // Forgetting removes the saved answer for this project, so the next document leads to a new
  // question.
  await app.forgetServerConsent([two.id]);
  app.open("e.php", "", two);
  await expect.poll(() => app.questions).toHaveLength(3);
});

test("leaves the TypeScript in a project alone unless the user agrees", async () => {
  const app = openProjects();
  const [project] = app.projects;
  // An empty file is enough, since the fake server is merely told its path.
  const installTypeScript = (folder: string) => {
    const compiler = join(folder, "node_modules/typescript/lib/tsserver.js");
    mkdirSync(dirname(compiler), { recursive: true });
    writeFileSync(compiler, "");
    return compiler;
  };
  installTypeScript(project?.path ?? "");
  const server = installFakeServer(join(app.folder, "bin"), "server");
  await app.use("typescript", server);
  app.open("a.ts", "");
  // The server itself lies outside the project; the question is about the TypeScript that it would
  // load from there.
  await expect.poll(() => app.questions).toMatchObject([{ slot: "typescript" }]);
  expect(app.answerServerConsent(app.questions[0]?.requestId ?? "", false, PAGE)).toBe(true);
  // The error is turned into text, so that the poll can compare it while it repeats the start.
  await expect
    .poll(() => app.languageServers.start({ slot: "typescript", manual: false }).catch(String))
    .toMatch("Language server is unavailable");
  expect(server.received()).toEqual([]);

  // This copy lies beside the server and not in the project. The automatic start now succeeds
  // despite the refusal, and the count below shows that no new question was needed.
  const path = installTypeScript(dirname(server.path));
  await app.languageServers.start({ slot: "typescript", manual: false });
  await expect
    .poll(() => server.received()[0]?.params)
    .toMatchObject({ initializationOptions: { tsserver: { path } } });
  expect(app.questions).toHaveLength(1);
});
