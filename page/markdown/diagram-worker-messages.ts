import type { InitializeConfig } from "mermaid";

export interface DiagramRequest {
  /** Also the drawing's own id. */
  id: string;
  source: string;
  configuration: InitializeConfig;
}

export interface DiagramAnswer {
  id: string;
  svg?: string;
  error?: string;
}
