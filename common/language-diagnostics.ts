import type { LanguageSlotId } from "./language-slots";
import type { ProjectFileRef } from "./projects";

/** One remark of a language server about a file. Positions count from 0, null where unknown. */
export interface LspDiagnostic {
  message: string;
  /** 1 error, 2 warning, 3 information, 4 hint. */
  severity: 1 | 2 | 3 | 4 | null;
  line: number | null;
  character: number | null;
  endLine: number | null;
  endCharacter: number | null;
  source: string | null;
  code: string | null;
}

/** All that a server has to say about one file. It takes the place of what was said before. */
export interface LspDiagnosticsEvent extends ProjectFileRef {
  slot: LanguageSlotId;
  /** Empty when the file has none any more. */
  diagnostics: LspDiagnostic[];
  /** The server had more to say than is told here. */
  truncated: boolean;
}
