/*
 * Types the channels between a page and the language services. One family sets up servers by
 * language slot and answers with a snapshot of the services; the other keeps the LSP settings,
 * starts a server for a project and language, and asks about code. Questions at a place in a
 * document share `LanguagePosition` and may answer null, which a caller must keep apart from an
 * empty list. Consent questions, diagnostics and status come unasked, as events.
 */
import type { LspDiagnosticsEvent } from "../../common/language-diagnostics";
import type {
  CompletionResult,
  DefinitionTarget,
  FormatRequest,
  HoverBlock,
  LanguageFeatureHints,
  LanguagePosition,
  TextEdit,
} from "../../common/language-features";
import type {
  LanguageOverrideRequest,
  LanguageServicesSnapshot,
  LspConfig,
  LspStatusEvent,
  ServerConsentAnswer,
  ServerConsentQuestion,
} from "../../common/language-services";
import type { LanguageSlotId } from "../../common/language-slots";

export interface IntelRequests {
  "vantor:language-services:status": (request: {
    /**
     * Null asks without a project; the key itself can't be left out.
     */
    projectId: string | null;
  }) => LanguageServicesSnapshot;
  "vantor:language-services:save": (request: LanguageOverrideRequest) => LanguageServicesSnapshot;
  "vantor:language-services:browse": (request: { slot: LanguageSlotId }) => {
    /**
     * Can be null, so it has to be checked before it is used as a path.
     */
    path: string | null;
  };
  "vantor:language-services:start": (request: { slot: LanguageSlotId }) => void;
  "vantor:language-services:stop": (request: { slot: LanguageSlotId }) => void;
  "vantor:language-services:restart": (request: { slot: LanguageSlotId }) => void;
  "vantor:language-services:answer-consent": (answer: ServerConsentAnswer) => void;

  "vantor:lsp:config": () => LspConfig;
  "vantor:lsp:save": (config: LspConfig) => LspConfig;
  "vantor:lsp:start": (request: { projectId: string; languageId: string }) => { started: true };
  "vantor:lsp:stop": () => void;

  // Null for whatever keeps a server from answering: ask again later.
  "vantor:lsp:hover": (position: LanguagePosition) => { blocks: HoverBlock[] } | null;
  "vantor:lsp:completion": (position: LanguagePosition) => CompletionResult | null;
  "vantor:lsp:definition": (position: LanguagePosition) => { targets: DefinitionTarget[] } | null;
  "vantor:lsp:references": (position: LanguagePosition) => { targets: DefinitionTarget[] } | null;
  "vantor:lsp:format": (request: FormatRequest) => { edits: TextEdit[] } | null;
  "vantor:lsp:features": (request: { relativePath: string }) => LanguageFeatureHints | null;
}

/**
 * Each key maps straight to its payload, where the requests map to functions. A pushed consent
 * question is answered by a request, `vantor:language-services:answer-consent`.
 */
export interface IntelEvents {
  "vantor:language-services:consent": ServerConsentQuestion;
  "vantor:lsp:diagnostics": LspDiagnosticsEvent;
  "vantor:lsp:status": LspStatusEvent;
}
