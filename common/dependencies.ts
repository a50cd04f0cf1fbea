/** A package that a project's manifest asks for. */
export interface DependencyPackage {
  name: string;
  /** As the manifest has it; empty when it names none. */
  version: string;
  kind: "production" | "development";
  manager: "npm" | "python" | "nuget";
  /** The manifest's path below the project. */
  manifest: string;
}

/** A line that imports something. The first line is 1. */
export interface ImportLine {
  specifier: string;
  line: number;
}

export interface DependentLine extends ImportLine {
  path: string;
}

export interface DependencyInventory {
  /** The focused project. */
  projectId: string | null;
  packages: DependencyPackage[];
}

export interface DependencyImpact {
  imports: ImportLine[];
  dependents: DependentLine[];
}
