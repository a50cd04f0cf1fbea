import type { InitializeConfig } from "mermaid";

export interface DiagramRequest {
  /** The drawing gets it as its own id. */
  id: string;
  source: string;
  configuration: InitializeConfig;
}

export interface DiagramAnswer {
  id: string;
  svg?: string;
  error?: string;
}
