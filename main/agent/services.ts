/*
 * Wires up the agent side of the main process: the document tree, agent host, jobs store and
 * composer are each made on first use. Other services are reached through later(), which is called
 * only inside callbacks, so that building these needs none of the others yet. The host gets the
 * tree and the jobs and passes attachment calls to the composer, while the composer asks the host
 * which conversation is open. Changes of jobs or of focus are broadcast to the windows, and the
 * shared documents are put in order one run at a time.
 */
import { join } from "node:path";
import { quietly } from "../../base/quietly";
import { createSerialQueue } from "../../base/serial-queue";
import { AGENT_EVENT_CHANNEL, JOBS_EVENT_CHANNEL } from "../../bridge/channels";
import type { AgentNotice } from "../../common/agent-events";
import type { JobsPush } from "../../common/jobs";
import { type Lazy, lazy } from "../../common/lazy";
import { existingFolder } from "../projects/root-jail";
import { vaultFilePath } from "../security/vault-file";
import type { ReadyServices, Services } from "../services";
import { type AgentHost, createAgentHost } from "./agent-host";
import { type ComposerSession, createComposerSession } from "./composer/composer-session";
import { type AppTree, createAppTree } from "./documents/app-tree";
import { removeLeftTemporaries } from "./documents/app-tree-files";
import { ensureProjectBlueprint } from "./documents/project-blueprint";
import { seedVantorSkills } from "./documents/seed-skills";
import { composerSkillRoots, type SkillRoot } from "./documents/skills";
import { createEventFeed } from "./event-feed";
import { createJobsPublisher } from "./jobs/jobs-publisher";
import { createJobsSession, type JobsStore } from "./jobs/jobs-store";
import { developmentFixture } from "./turns/agent-launch";
import { createTurnGrants, type TurnGrants } from "./turns/turn-grants";
import { createTurnPermissions } from "./turns/turn-permissions";

export interface AgentServices {
  /** What the running turns may reach, for whoever serves their agents. */
  turnGrants: TurnGrants;
  requireAppTree: Lazy<AppTree>;
  requireAgentHost: Lazy<AgentHost>;
  requireJobs: Lazy<JobsStore>;
  /** The focused project's. Whoever has asked is told of every change. */
  listJobs(): Promise<JobsPush>;
  requireComposer: Lazy<ComposerSession>;
  /** Sends the events that were gathered to go out together. */
  sendAgentEvents(): void;
  emitAgentNotice(conversationId: string, notice: AgentNotice): void;
  /** The project that the open conversation works in. */
  conversationProjectRoot(): Promise<{ id: string; name: string; path: string } | null>;
  /** Puts the shared documents in order: after start-up, and when a project was added. */
  reconcileAppVantor(): Promise<void>;
}

export function createAgentServices(ready: ReadyServices, later: () => Services): AgentServices {
  const { agentHostParts, agentProviders, broadcast, desktop, userDataRoot } = ready;
  const turnGrants = createTurnGrants();
  const requireAppTree = lazy(() => createAppTree(userDataRoot, later().projectRoots));
  const { emit, letAllGo } = createEventFeed((event) => broadcast(AGENT_EVENT_CHANNEL, event));

  // Looks only at a host that exists, since asking for the focus should not create one; without a
  // host the answer is null.
  const focusedProjectId = () => requireAgentHost.existing()?.status().focusedRootId ?? null;

  const publisher = createJobsPublisher();
  /** Shows every window the focused project's jobs, once one has asked for them. */
  function publishJobs() {
    // Leaves before requireJobs, so that no jobs are read for a list nobody has asked for.
    if (!publisher.hasListeners()) return;
    void quietly(async () => {
      const news = publisher.news(await requireJobs().all(), focusedProjectId());
      if (news) broadcast(JOBS_EVENT_CHANNEL, news);
    });
  }

  const requireJobs = lazy(() =>
    createJobsSession({
      userDataRoot,
      onChange: publishJobs,
      onSettled: (job) => later().noteSettledJob(job),
    }),
  );

  const requireAgentHost: Lazy<AgentHost> = lazy(() => {
    // agentHostParts is spread last, so a field in it replaces the one of the same name given
    // here.
    const host = createAgentHost({
      userDataRoot,
      emit,
      fixture: developmentFixture,
      turnGrants,
      appTree: requireAppTree(),
      projects: later().projectRoots,
      providers: agentProviders,
      jobs: requireJobs(),
      onFocusChange: publishJobs,
      attachments: {
        // Wrapped in functions so that the composer is made when an attachment is first handled,
        // not together with the host.
        preview: (...message) => requireComposer().preview(...message),
        commit: (message) => requireComposer().commit(message),
        move: (...ids) => requireComposer().move(...ids),
        readRoots: (...ids) => requireComposer().readRoots(...ids),
      },
      safeguardTurn: (text) => later().requireSecurity().turn(text),
      // Gives the patterns whether or not the safeguard is switched on, unlike toolSafeguard
      // below.
      async safeguardPatterns() {
        const { safeguard } = await later().requireSecurity().policy();
        return [...safeguard.patterns, ...safeguard.organizationPatterns];
      },
      async toolSafeguard() {
        const { safeguard } = await later().requireSecurity().policy();
        // Undefined says that the safeguard is off; an empty list says that it is on without
        // patterns.
        if (!safeguard.enabled) return undefined;
        return [...safeguard.patterns, ...safeguard.organizationPatterns];
      },
      knowledgePaths: later().knowledgeFolders.agentVisibleKnowledgePaths,
      onJobEnd: (jobToken) => later().approvals.clearJob(jobToken),
      authorizeProjectAccess: later().authorizeProjectAccess,
      async accessBlockedBy(capability) {
        const { state } = await later().teamPolicy.load();
        const blocker = await later().requireSecurity().blockedBy(`filesystem.${capability}`);
        // An invalid policy changes only the name of the blocker: when nothing blocks, the answer
        // is passed on as it is.
        return blocker && state === "invalid" ? "unverified" : blocker;
      },
      finishProjectAccess: (...turn) =>
        later()
          .requireProjectAccess()
          .finishTurn(...turn),
      ...createTurnPermissions(later()),
      ...agentHostParts,
    });
    // Not awaited, because the host has to be returned at once; a failure is only logged.
    void quietly(host.syncPrimary);
    return host;
  });

  async function conversationProjectRoot() {
    const workspace = await requireAgentHost.existing()?.workspace();
    // No host, an unavailable workspace and a workspace without a project all lead to null, as
    // does a project that can't be looked up.
    if (!workspace?.available || workspace.rootId === null) return null;
    return later()
      .projectAccessProject(workspace.rootId)
      .catch(() => null);
  }

  /** One on a dead network mount would hold up whoever looks into it, and at last all file work. */
  async function reachableProjects() {
    const roots = await later().projectRoots.loadProjects();
    const folders = await Promise.all(roots.map(({ path }) => existingFolder(path)));
    // Promise.all keeps the order, so folder and root share an index: with folders ["/a",
    // undefined] only the first root stays.
    return roots.filter((_root, index) => folders[index] !== undefined);
  }

  async function skillRoots(): Promise<SkillRoot[]> {
    const [roots, summaries, knowledgePaths] = await Promise.all([
      reachableProjects(),
      later().projectRoots.listProjects(),
      later().knowledgeFolders.agentVisibleKnowledgePaths(),
    ]);
    // A missing or empty name falls back to the id.
    const projects = roots.map((root) => ({
      ...root,
      name: summaries.find(({ id }) => id === root.id)?.name || root.id,
    }));
    return composerSkillRoots({
      userDataRoot,
      projects,
      knowledgePaths,
      activeProjectId: focusedProjectId(),
    });
  }

  const requireComposer = lazy(() =>
    createComposerSession({
      userDataRoot,
      desktop,
      skillRoots,
      focusedProject: conversationProjectRoot,
      // Null until a host exists; the composer does not create one by asking.
      focusedConversation: () => requireAgentHost.existing()?.status().conversationId ?? null,
      vaultFile: vaultFilePath(userDataRoot),
      listSecrets: () => later().requireKeyring().list(),
      loadConnections: () => later().loadConnections(),
    }),
  );

  ready.statusStripSources.unsaved = () => requireAgentHost.existing()?.unsaved() ?? "";

  /** Two at once would write the same files. */
  const oneAtATime = createSerialQueue();
  async function putDocumentsInOrder() {
    const { reconcile, root } = requireAppTree();
    const written = ["skills", "attachments", "terminal-sessions"];
    const folders = written.map((name) => join(userDataRoot, name));
    // Runs before the steps that write. The serial queue keeps a second run from clearing
    // temporaries while this one is still at work.
    await removeLeftTemporaries(userDataRoot, [root, ...folders]);
    await seedVantorSkills(userDataRoot);
    // Projects whose folder is not found are left out of both the reconciling and the blueprints
    // below.
    const projectRoots = (await reachableProjects()).map(({ path }) => path);
    const { trackedFiles } = later();
    await reconcile({ projects: { roots: projectRoots, trackedFiles } });
    for (const path of projectRoots) await ensureProjectBlueprint(root, path);
  }

  return {
    turnGrants,
    requireAppTree,
    requireAgentHost,
    requireJobs,
    listJobs: async () => publisher.list(await requireJobs().all(), focusedProjectId()),
    requireComposer,
    conversationProjectRoot,
    sendAgentEvents: letAllGo,
    emitAgentNotice: (conversationId, notice) =>
      emit({ conversationId, kind: "notice", ...notice }),
    // The promise does not reject: quietly logs a failure, so callers can't tell from it whether
    // the documents are in order.
    reconcileAppVantor: () => quietly(() => oneAtATime(putDocumentsInOrder)),
  };
}
