/*
 * Gives tests real language services on real folders, with a scripted program in place of a
 * language server. The program runs as its own process and reports through a log file, while the
 * services' broadcasts and questions land in collections that the test reads directly. A test
 * installs a server, assigns it to a slot with `use`, and then opens a document, which reaches the
 * services through the follower they registered when they were created.
 */
import { randomUUID } from "node:crypto";
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { onTestFinished } from "vitest";
import type { LspDiagnosticsEvent } from "../common/language-diagnostics";
import type { LspStatusEvent, ServerConsentQuestion } from "../common/language-services";
import type { LanguageSlotId } from "../common/language-slots";
import type { DesktopWindow } from "../desktop/desktop";
import { createLanguageServices } from "../main/intel/language-services";
import type { DocumentFollower } from "../main/projects/open-documents";
import type { ReadyServices, Services } from "../main/services";
import { temporaryFolder } from "./temporary-folder";

interface FakeServerOptions {
  /** Methods that it never reacts to. */
  mute?: string[];
  initializeError?: string;
  /** Ends by force alone. */
  stubborn?: boolean;
}

/** Installs the scripted language server in a folder. Answers what it has received so far. */
export function installFakeServer(folder: string, name: string, options: FakeServerOptions = {}) {
  const script = resolve(import.meta.dirname, "fakes/language-server.mjs");
  const path = join(folder, name);
  const log = join(folder, `${name}.log`);
  const argument = JSON.stringify({ ...options, log });
  mkdirSync(folder, { recursive: true });
  // Dynamic import works whichever module system Node.js picks for a file without an extension.
  // The path and options become JavaScript literals through JSON, so quotes and backslashes in
  // them do no harm.
  const program = `import(${JSON.stringify(script)}).then(({ serve }) => serve(${argument}));`;
  // The first line names the Node.js that runs the tests, so the program starts whatever PATH
  // holds.
  writeFileSync(path, `#!${process.execPath}\n${program}\n`);
  chmodSync(path, 0o755);
  return {
    path,
    received(): { method?: string; params?: Record<string, unknown> }[] {
      // A server that has written nothing yet may have no log, which counts as nothing received.
      if (!existsSync(log)) return [];
      const lines = readFileSync(log, "utf8").split("\n").filter(Boolean);
      return lines.map((line) => JSON.parse(line));
    },
  };
}

/** The page that is asked whether a project's server may run. */
export const PAGE = 1;

/** A single file outside the projects. */
export const GRANT = randomUUID();

/** The language services of projects on the real disk, with the server that a slot is to use. */
export function openProjects(names: readonly string[] = ["app"]) {
  const folder = temporaryFolder();
  const statuses: LspStatusEvent[] = [];
  const questions: ServerConsentQuestion[] = [];
  const marks = new Map<string, LspDiagnosticsEvent>();
  const documentFollowers: DocumentFollower[] = [];
  const projects = names.map((name) => ({ id: randomUUID(), path: join(folder, name), name }));
  // Two equal names would fail here, because the second folder exists already.
  for (const { path } of projects) mkdirSync(path);

  const window = {
    pageId: PAGE,
    destroyed: false,
    onPageDestroyed: () => undefined,
    send: async (_channel: string, question: ServerConsentQuestion) => questions.push(question),
  } as unknown as DesktopWindow;
  const services = createLanguageServices(
    {
      async broadcast(_channel: string, event: LspStatusEvent | LspDiagnosticsEvent) {
        // Both kinds of event come through this one function, and only a status has `state`.
        // Statuses keep their whole history; marks keep the latest event of a relative path, so
        // the same path in two projects shares one entry.
        if ("state" in event) statuses.push(event);
        else marks.set(event.relativePath, event);
      },
      desktop: { focusedWindow: () => window, windows: () => [window] },
      documentFollowers,
      userDataRoot: folder,
    } as unknown as ReadyServices,
    () =>
      ({
        projectRoots: { loadProjects: async () => projects, listProjects: async () => projects },
        fileDocumentGrants: { has: (id: string) => id === GRANT },
        focusedProjectId: () => null,
      }) as unknown as Services,
  );
  // Registered before anything below can throw, so servers are killed even if the setup fails.
  onTestFinished(services.languageServers.killAll);
  // The services add their follower to this array while they are being created, so it can be read
  // only after that call.
  const [follower] = documentFollowers;
  if (!follower) throw new Error("Nobody follows the documents");

  return {
    ...services,
    folder,
    projects,
    statuses,
    questions,
    marks,
    follower,
    async use(slot: LanguageSlotId, server: { path: string }) {
      const { slots } = await services.languageSlots.saveOverride({
        projectId: null,
        slot,
        override: server.path,
      });
      return slots.find(({ id }) => id === slot);
    },
    /** Writes the file and opens it in the editor. */
    open(relativePath: string, text: string, project = projects[0]) {
      if (!project) throw new Error("No project");
      // The file is on the disk before the follower hears of it, so a reader of either finds the
      // same text.
      writeFileSync(join(project.path, relativePath), text);
      const document = { rootId: project.id, relativePath };
      follower.opened(document, text);
      return document;
    },
    phase: (slot: LanguageSlotId) => services.languageServers.state(slot).state,
  };
}
