/*
 * Builds the parts that run language servers for the user's projects and ties them together with
 * callbacks. Documents ask the servers to start, and the servers tell the documents when one is
 * ready or lost. Which program a server runs by is settled from the stored overrides and the
 * user's consent, which is asked for in a window. Diagnostics that a server publishes are matched
 * to a project file, read, and put into one store that broadcasts to the pages. Other services are
 * reached through `later()` inside callbacks, so they are looked up when used and not when these
 * parts are made.
 */
import { randomUUID } from "node:crypto";
import {
  LANGUAGE_SERVICES_CONSENT_CHANNEL,
  LSP_DIAGNOSTICS_CHANNEL,
  LSP_STATUS_CHANNEL,
} from "../../bridge/channels";
import type { LspStatusEvent } from "../../common/language-services";
import { createPageQuestions } from "../core/page-questions";
import type { ReadyServices, Services } from "../services";
import { createDiagnosticsStore } from "./diagnostics-store";
import { createLanguageDocuments } from "./language-documents";
import { createLanguageFeatures, type LanguageFeatures } from "./language-features";
import { locateUri, reachableRoots } from "./language-locations";
import { createLanguageOverrides } from "./language-overrides";
import { createServerChoice } from "./language-server-choice";
import { createServerConsent } from "./language-server-consent";
import { createLanguageServers, type LanguageServers } from "./language-servers";
import { createLanguageSlots, type LanguageSlots } from "./language-slots";
import { createLspConfig } from "./lsp-config";
import { readDiagnostics } from "./lsp-diagnostics";
import { valueAt } from "./lsp-texts";

export interface LanguageServices {
  languageServers: LanguageServers;
  languageSlots: LanguageSlots;
  languageFeatures: LanguageFeatures;
  lspConfig: ReturnType<typeof createLspConfig>;
  /** False for a page that was not asked. */
  answerServerConsent(requestId: string, allowed: boolean | null, pageId: number): boolean;
  /** The user has removed these projects. */
  forgetServerConsent(projectIds: readonly string[]): Promise<unknown>;
  /** After projects came or went. Takes as long as the servers take to stop, and never fails. */
  followProjectsWithLanguages(): Promise<void>;
}

export function createLanguageServices(
  { broadcast, desktop, documentFollowers, userDataRoot }: ReadyServices,
  later: () => Services,
): LanguageServices {
  const overrides = createLanguageOverrides(userDataRoot);
  const questions = createPageQuestions<boolean | null>(desktop, null);
  // Runs when consent has to be asked for. The promise stays open until the question is settled,
  // and `answerServerConsent` finds it again by the random request id that is sent to the window.
  const consent = createServerConsent(userDataRoot, async ({ projectId, slot }) => {
    const projects = await later().projectRoots.listProjects();
    // A project that is no longer listed still gets a question, under a general name.
    const projectName = projects.find(({ id }) => id === projectId)?.name ?? "Folder";
    const requestId = randomUUID();
    return questions.ask(requestId, (window) =>
      window.send(LANGUAGE_SERVICES_CONSENT_CHANNEL, { requestId, projectName, slot }),
    );
  });
  const loadRoots = async () => reachableRoots(await later().projectRoots.loadProjects());
  const onStatus = (event: LspStatusEvent) => void broadcast(LSP_STATUS_CHANNEL, event);
  const diagnostics = createDiagnosticsStore((event) => broadcast(LSP_DIAGNOSTICS_CHANNEL, event));

  const documents = createLanguageDocuments({
    diagnostics,
    onStatus,
    isInProject: ({ rootId }) => !later().fileDocumentGrants.has(rootId),
    // `servers` is declared further down, and it needs `documents` in turn. The arrow functions
    // put off the access until a call; passing `servers.ready` itself here would throw, as the
    // constant has no value yet.
    ready: (slot) => servers.ready(slot),
    start: (start) => servers.start(start),
  });
  documentFollowers.push(documents.follower);

  const servers = createLanguageServers({
    loadRoots,
    onStatus,
    findServer: createServerChoice({ overrides, consent }),
    projectInUse: documents.projectInUse,
    focusedProjectId: () => later().focusedProjectId(),
    onReady: documents.openAll,
    onLost: documents.lost,
    async onNotification(server, method, params) {
      // Any other notification is dropped.
      if (method !== "textDocument/publishDiagnostics") return;
      const reported = valueAt(params, "diagnostics");
      const file = await locateUri(server.roots, valueAt(params, "uri"));
      // It may have been stopped meanwhile, and what it said was taken back.
      if (!file || !Array.isArray(reported) || servers.ready(server.slot) !== server) return;
      await diagnostics.report({ ...file, slot: server.slot, ...readDiagnostics(reported) });
    },
  });

  return {
    languageServers: servers,
    languageSlots: createLanguageSlots({
      overrides,
      servers,
      loadProjects: () => later().projectRoots.loadProjects(),
    }),
    languageFeatures: createLanguageFeatures({ documents, ready: servers.ready }),
    lspConfig: createLspConfig(userDataRoot),
    answerServerConsent: questions.answer,
    forgetServerConsent: consent.forget,
    async followProjectsWithLanguages() {
      // One failure ends the whole round: if the projects can't be loaded, neither diagnostics nor
      // servers are touched, and the error is only logged.
      try {
        const projects = await later().projectRoots.loadProjects();
        // Comes before the servers, whose stopping can take long, so that diagnostics of removed
        // projects don't linger until then.
        diagnostics.clearOutside(projects.map(({ id }) => id));
        await servers.followProjects();
      } catch (error) {
        console.warn("The language servers could not follow the projects:", error);
      }
    },
  };
}
