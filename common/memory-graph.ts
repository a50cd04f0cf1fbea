export interface MemoryGraphNode {
  id: string;
  /** "project" for a project's hub. */
  type: string;
  kind: string;
  project: string;
  title: string;
  status: string;
  sourceType: string;
  stale: boolean;
  degree: number;
}

export interface MemoryGraphLink {
  source: string;
  target: string;
  type: string;
  weight: number;
}

export interface MemoryGraph {
  nodes: MemoryGraphNode[];
  links: MemoryGraphLink[];
  documents: number;
  projects: number;
  linkCount: number;
}

/** The engine's own. It is empty while the engine can't be reached. */
export interface EngineMemoryGraph extends MemoryGraph {
  available: boolean;
}

export const emptyMemoryGraph = (): MemoryGraph => ({
  nodes: [],
  links: [],
  documents: 0,
  projects: 0,
  linkCount: 0,
});

/** A week, 30 days, 90 days, a year; null for all time. */
export const MEMORY_GRAPH_HOURS = [168, 720, 2160, 8760] as const;
export type MemoryGraphHours = (typeof MEMORY_GRAPH_HOURS)[number];

/** How the user left the graph. */
export interface MemoryGraphSession {
  /** Projects whose documents are shown. */
  expanded: string[];
  hiddenKinds: string[];
  hours: number | null;
  positions: Record<string, { x: number; y: number }>;
  scale: number;
  panX: number;
  panY: number;
}

export const emptyMemoryGraphSession = (): MemoryGraphSession => ({
  expanded: [],
  hiddenKinds: [],
  hours: null,
  positions: {},
  scale: 1,
  panX: 0,
  panY: 0,
});
