import type {
  FilesystemChangePayload,
  KnowledgeChangePayload,
} from "../../common/filesystem-events";

// biome-ignore lint/suspicious/noEmptyInterface: joined as the requests arrive
export interface ProjectRequests {}

export interface ProjectEvents {
  "vantor:fs:changed": FilesystemChangePayload;
  "vantor:knowledge:changed": KnowledgeChangePayload;
}
