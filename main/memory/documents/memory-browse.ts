import type { HostedMemorySearch } from "../../../common/account";
import type { MemoryBrowsePage, MemoryBrowseRequest } from "../../../common/memory-documents";
import type { Account } from "../../account/account";
import { realFolder } from "../../projects/root-jail";
import { createLastKnown } from "../engine/last-known";
import { createPatience } from "../engine/patience";
import type { ScannedMemoryDocument } from "./document-scan";
import { EMPTY_PAGE, presentMemory } from "./memory-page";
import {
  hostedSource,
  type MemorySource,
  mergeIndexedDocuments,
  sourceDocument,
} from "./memory-sources";

export interface MemoryBrowseInput {
  focusedProject(): Promise<{ id: string; path: string } | null>;
  scanMemoryDocuments(): Promise<ScannedMemoryDocument[]>;
  /** What the engine's index holds. Fails while there is no engine. */
  indexedSources(): Promise<MemorySource[]>;
  /** Whether an engine has ever kept one in the user data: documents may be archived there. */
  hasIndex(): Promise<boolean>;
  /** The hosted memory, while it can be used. */
  hostedMemory(): Promise<
    Pick<Account, "projectMemoryContext" | "searchWorkspaceMemoryDetailed"> | undefined
  >;
  logicalProjectId(rootId: string): Promise<string | undefined>;
}

/** What lies on this machine must not wait for what lies elsewhere. */
const HOSTED_WAIT_MS = 3000;
const UNAVAILABLE: HostedMemorySearch = {
  ok: false,
  message: "Memory search unavailable.",
  candidates: [],
};

/** Lists and searches the memory of all projects, from the view of the focused one. */
export function createMemoryBrowse(input: MemoryBrowseInput) {
  const inTime = createPatience(HOSTED_WAIT_MS);
  const indexedSources = createLastKnown<MemorySource[] | undefined>(
    input.indexedSources,
    undefined,
  );
  /** The page asks again for what is partial. The hosted memory need not hear of it. */
  let lastPartial: { key: string; hosted: Promise<HostedMemorySearch> } | undefined;

  async function askHosted(projectId: string, query: string): Promise<HostedMemorySearch> {
    try {
      const hosted = await input.hostedMemory();
      if (hosted && query !== "") return await hosted.searchWorkspaceMemoryDetailed(query);
      const project = hosted && (await input.logicalProjectId(projectId));
      if (hosted && project) return await hosted.projectMemoryContext(project);
      return { ok: true, message: "", candidates: [] };
    } catch {
      return UNAVAILABLE;
    }
  }

  return async function browseActiveMemory(
    request: MemoryBrowseRequest,
  ): Promise<MemoryBrowsePage> {
    const { query } = request;
    const project = await input.focusedProject();
    if (!project) return EMPTY_PAGE;
    const key = `${project.id} ${query}`;
    const hostedAnswer =
      lastPartial?.key === key ? lastPartial.hosted : askHosted(project.id, query);
    const [projectRoot, scanned, indexed, hosted] = await Promise.all([
      realFolder(project.path).catch(() => project.path),
      input.scanMemoryDocuments(),
      indexedSources().catch(() => "missing" as const),
      inTime(hostedAnswer, () => UNAVAILABLE),
    ]);
    const isPartial = indexed === undefined;
    const isMissing = indexed === "missing";
    const known = isPartial || isMissing ? [] : indexed;
    lastPartial = isPartial ? { key, hosted: hostedAnswer } : undefined;
    const page = presentMemory({
      projectRoot,
      request,
      local: mergeIndexedDocuments(scanned.map(sourceDocument), known),
      hosted: hosted.candidates.filter(({ sensitive }) => !sensitive).map(hostedSource),
      hostedFailure: hosted.ok ? "" : hosted.message,
    });
    return { ...page, isPartial, isWithoutArchive: isMissing && (await input.hasIndex()) };
  };
}
