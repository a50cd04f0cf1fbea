import { isSoundProfile } from "./host-rules";

/** How one service of the catalog takes files. */
export interface UploadProfile {
  /** Its tools that tell where a file goes. */
  prepareTools: readonly string[];
  /** Where the bytes may go, with any path. */
  hosts: readonly string[];
  /** Storage that every customer shares: only these buckets are the service's own. */
  sharedHostBuckets: Readonly<Record<string, readonly string[]>>;
  /** Arguments of the prepare tools that Vantor fills in. */
  sizeArgument: string;
  contentTypeArgument: string;
  filenameArgument: string;
  /** Its tools that answer with signed addresses on `signedUrlHosts`. */
  signedUrlResponseTools: readonly string[];
  signedUrlHosts: readonly string[];
  /** What the agent is told about a prepare tool. */
  agentGuidance: Readonly<Record<string, string>>;
}

const LINEAR_UPLOADS = "uploads.linear.app";

const UPLOAD_PROFILES: Readonly<Record<string, UploadProfile>> = {
  linear: {
    prepareTools: ["prepare_attachment_upload", "prepare_file_upload"],
    hosts: [],
    sharedHostBuckets: { "storage.googleapis.com": [LINEAR_UPLOADS] },
    sizeArgument: "size",
    contentTypeArgument: "contentType",
    filenameArgument: "filename",
    signedUrlResponseTools: [
      "create_attachment_from_upload",
      "create_attachment",
      "get_issue",
      "list_issues",
      "get_attachment",
      "list_comments",
      "get_project",
      "list_projects",
      "get_document",
      "list_documents",
      "get_status_updates",
      "get_release_note",
      "list_release_notes",
      "get_diff",
      "list_diffs",
      "get_diff_threads",
    ],
    signedUrlHosts: [LINEAR_UPLOADS],
    agentGuidance: {
      prepare_attachment_upload:
        'attaches the file to an issue: arguments {"issue":"<identifier such as QVD-123>"} (optionally title, subtitle); when the upload succeeds, call create_attachment_from_upload through vantor_mcp with that issue and the returned assetUrl.',
      prepare_file_upload:
        "only returns an assetUrl and markdown to put in a Markdown field: arguments {}.",
    },
  },
};

/** A profile with a mistake in it counts as none. */
export function uploadProfileFor(serviceId: string | null): UploadProfile | undefined {
  const isKnown = serviceId !== null && Object.hasOwn(UPLOAD_PROFILES, serviceId);
  const profile = isKnown ? UPLOAD_PROFILES[serviceId] : undefined;
  return profile && isSoundProfile(profile) ? profile : undefined;
}
