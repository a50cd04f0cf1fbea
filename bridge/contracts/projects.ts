/*
 * Types the channels for what a window works on: projects, access to them, their files and
 * documents, knowledge folders, the scope and the estate. Lists come back whole after a change, so
 * a page can replace what it shows. The scope is edited as a draft: `begin` answers a view of it,
 * the calls that add, remove or change entries answer the view again, and the draft ends with
 * `apply` or `cancel`. Access prompts run the other way: they arrive as events and are answered by
 * a request.
 */
import type { AgentStatus } from "../../common/agent-status";
import type {
  DocumentChange,
  DocumentLinkRequest,
  DocumentLinkResult,
  DocumentPathActionRequest,
  DocumentPathActionResult,
  DocumentPickResult,
  DocumentSaveAsRequest,
  DocumentSaveAsResult,
  DocumentSaved,
  DocumentSaveRequest,
  OpenedDocument,
} from "../../common/documents";
import type { EstateActivation } from "../../common/estate";
import type {
  FilesystemChangePayload,
  KnowledgeChangePayload,
} from "../../common/filesystem-events";
import type {
  KnowledgeFileRef,
  KnowledgeOpenResult,
  KnowledgeSummary,
} from "../../common/knowledge";
import type {
  ProjectAccessChoice,
  ProjectAccessPrompt,
  ProjectAccessStatus,
  ProjectCapability,
} from "../../common/project-access";
import type {
  FileCreateRequest,
  FileRenameRequest,
  MarkdownImageRequest,
  MarkdownImageResult,
  ProjectFileRef,
  ProjectListingEntry,
  ProjectSummary,
} from "../../common/projects";
import type { ReportedPathResolution, ReportedPathsRequest } from "../../common/reported-path";
import type {
  ScopeApplyResult,
  ScopeDraftRequest,
  ScopeDraftView,
  ScopeTabRequest,
  ScopeTokenRequest,
} from "../../common/scope";

/**
 * Creating, renaming and trashing a file answer nothing, so a page that needs the new listing has
 * to ask `vantor:files:list` for it. Only `apply` among the scope calls has a result type of its
 * own, so its answer can't be put in place of a draft view. `vantor:estate:refresh` answers text
 * that must be parsed first; `JSON.parse` gives `any`, so the compiler won't notice when the text
 * and `EstateSnapshot` drift apart.
 */
export interface ProjectRequests {
  "vantor:projects:list": () => ProjectSummary[];
  "vantor:projects:add": () => ProjectSummary[];
  "vantor:projects:setVisible": (request: { id: string; visible: boolean }) => ProjectSummary[];
  "vantor:projects:setPrimary": (request: { id: string }) => ProjectSummary[];
  "vantor:projects:remove": (request: { id: string }) => ProjectSummary[];
  /** The project document that the editor shows, or null. */
  "vantor:projects:noteEditor": (request: ProjectFileRef | null) => AgentStatus;

  "vantor:project-access:status": (request: { id: string }) => ProjectAccessStatus;
  /** Both capabilities when none is named. */
  "vantor:project-access:revoke": (request: {
    /**
     * The id of a project, as in `vantor:project-access:status`; both answer the same type, so a
     * page can show either answer in the same way.
     */
    id: string;
    /**
     * Leaving this out is the wide case, not a neutral one: a caller that means a single
     * capability must name it.
     */
    capability?: ProjectCapability;
  }) => ProjectAccessStatus;
  "vantor:project-access:respond": (request: {
    /**
     * Ties the choice to one prompt. It is the request's id, not the project's, which the status
     * and revoke calls take.
     */
    requestId: string;
    choice: ProjectAccessChoice;
  }) => void;

  "vantor:files:list": (request: ProjectFileRef) => ProjectListingEntry[];
  "vantor:files:reveal": (request: ProjectFileRef) => void;
  "vantor:files:resolve-reported": (request: ReportedPathsRequest) => ReportedPathResolution[];
  "vantor:files:copy-path": (request: ProjectFileRef) => void;
  "vantor:files:trash": (request: ProjectFileRef) => void;
  "vantor:files:create": (request: FileCreateRequest) => void;
  "vantor:files:rename": (request: FileRenameRequest) => void;
  "vantor:files:openInBrowser": (request: ProjectFileRef) => void;
  "vantor:markdown:image-read": (request: MarkdownImageRequest) => MarkdownImageResult;

  "vantor:documents:open": (request: ProjectFileRef) => OpenedDocument;
  "vantor:documents:save": (request: DocumentSaveRequest) => DocumentSaved;
  "vantor:documents:pickOpen": () => DocumentPickResult;
  "vantor:documents:saveAs": (request: DocumentSaveAsRequest) => DocumentSaveAsResult;
  "vantor:documents:openLink": (request: DocumentLinkRequest) => DocumentLinkResult;
  "vantor:documents:pathAction": (request: DocumentPathActionRequest) => DocumentPathActionResult;
  "vantor:documents:close": (request: ProjectFileRef) => void;
  "vantor:documents:change": (request: DocumentChange) => void;

  "vantor:knowledge:list": () => KnowledgeSummary[];
  "vantor:knowledge:add": () => KnowledgeSummary[];
  "vantor:knowledge:setVisible": (request: {
    id: string;
    /**
     * Projects call the matching field `visible`; an object made for one of the two calls does not
     * fit the other.
     */
    agentVisible: boolean;
  }) => KnowledgeSummary[];
  "vantor:knowledge:remove": (request: { id: string }) => KnowledgeSummary[];
  "vantor:knowledge:files": (request: KnowledgeFileRef) => ProjectListingEntry[];
  "vantor:knowledge:open": (request: KnowledgeFileRef) => KnowledgeOpenResult;
  "vantor:knowledge:copyPath": (request: KnowledgeFileRef) => void;
  "vantor:knowledge:reveal": (request: KnowledgeFileRef) => void;
  "vantor:knowledge:openInBrowser": (request: KnowledgeFileRef) => void;

  "vantor:scope:begin": () => ScopeDraftView;
  "vantor:scope:addFolders": (request: ScopeTabRequest) => ScopeDraftView;
  "vantor:scope:addCandidate": (request: ScopeTokenRequest) => ScopeDraftView;
  "vantor:scope:remove": (request: ScopeTokenRequest) => ScopeDraftView;
  "vantor:scope:setPrimary": (request: ScopeTokenRequest) => ScopeDraftView;
  "vantor:scope:changeRoot": (request: ScopeTabRequest) => ScopeDraftView;
  "vantor:scope:apply": (request: ScopeDraftRequest) => ScopeApplyResult;
  "vantor:scope:cancel": (request: ScopeDraftRequest) => void;

  /** An `EstateSnapshot` as JSON text. */
  "vantor:estate:refresh": () => string;
  "vantor:estate:cancel": () => void;
  "vantor:estate:activate": (request: { projectId: string }) => EstateActivation;
}

/**
 * Pushes to the page, keyed by channel with the payload as the value. A page that shows an access
 * prompt has to keep its request id: the cancel event brings nothing but that id to find the
 * prompt by, and `vantor:project-access:respond` needs it next to the choice.
 */
export interface ProjectEvents {
  "vantor:fs:changed": FilesystemChangePayload;
  "vantor:knowledge:changed": KnowledgeChangePayload;
  "vantor:project-access:request": ProjectAccessPrompt;
  /** The request id of a prompt that is withdrawn. */
  "vantor:project-access:cancel": string;
}
