export const COMPLETION_KINDS = ["file", "vault", "connection", "skill"] as const;
type CompletionKind = (typeof COMPLETION_KINDS)[number];

export const MAX_COMPLETION_QUERY = 200;

export interface CompletionRequest {
  kind: CompletionKind;
  query: string;
}

export interface CompletionRow {
  label: string;
  detail: string;
  /** Takes the place of what was typed. */
  insert: string;
  icon?: "skill";
}

/** A file that goes out with the next message. */
export interface AttachmentChip {
  id: string;
  label: string;
  image: boolean;
  available: true;
}

export interface AttachmentPreviewRequest {
  conversationId: string;
  ids: string[];
}

export interface AttachmentPreview {
  id: string;
  available: boolean;
  /** A PNG picture; empty when there is none. */
  bytes: Uint8Array;
}
