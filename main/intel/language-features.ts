/*
 * Turns the editor's questions about an open document into language server requests, and the raw
 * results into the editor's own types. Most go through one helper, which finds the server that has
 * the document open, sends the request under a time limit and hands back the result together with
 * that server. The readers then shape the result, and addresses of files are resolved against the
 * server's roots. The only state kept between calls is the running completion of each document.
 */
import type {
  CompletionResult,
  DefinitionTarget,
  FormatRequest,
  HoverBlock,
  LanguageFeatureHints,
  LanguagePosition,
  TextEdit,
} from "../../common/language-features";
import { type LanguageSlotId, languageForPath } from "../../common/language-slots";
import type { ProjectFileRef } from "../../common/projects";
import type { LanguageDocuments, TrackedDocument } from "./language-documents";
import { type LanguageRoot, locateUri } from "./language-locations";
import {
  readCompletions,
  readFormatEdits,
  readHover,
  readLocations,
  readTriggerCharacters,
} from "./lsp-answers";
import type { LanguageServer } from "./server-slot";

const REQUEST_TIMEOUT_MS = 1500;
const DEFAULT_TAB_SIZE = 4;
const DEFINITION_CAP = 16;
const REFERENCE_CAP = 200;

interface LanguageFeaturesInput {
  documents: Pick<LanguageDocuments, "find">;
  ready(slot: LanguageSlotId): LanguageServer | undefined;
}

export type LanguageFeatures = ReturnType<typeof createLanguageFeatures>;

/** What the editor asks about an open document. Null for whatever keeps a server from answering. */
export function createLanguageFeatures({ documents, ready }: LanguageFeaturesInput) {
  /** Of each document only the newest one is of use. */
  const completions = new WeakMap<TrackedDocument, AbortController>();

  /** Undefined without an answer; servers also answer null. */
  async function ask(
    ref: ProjectFileRef | LanguagePosition,
    method: string,
    more: object = {},
    signal?: AbortSignal,
  ) {
    const found = documents.find(ref);
    if (!found) return undefined;
    const { server, uri } = found;
    // For a plain file reference this is false, and spreading false adds nothing, so a format
    // request carries no position. The two numbers are picked out by name to keep rootId and
    // relativePath out of the message.
    const position = "line" in ref && { position: { line: ref.line, character: ref.character } };
    const answer = await server.connection.request(
      `textDocument/${method}`,
      { textDocument: { uri }, ...position, ...more },
      { timeoutMs: REQUEST_TIMEOUT_MS, ...(signal && { signal }) },
    );
    // The server goes along with its result because define and references need the roots of the
    // server that answered.
    return answer && "result" in answer ? { ...found, result: answer.result } : undefined;
  }

  // These methods are handed on as bare functions, so they have to reach shared things through the
  // closure and not through `this`.
  return {
    async hover(position: LanguagePosition): Promise<{ blocks: HoverBlock[] } | null> {
      const blocks = readHover((await ask(position, "hover"))?.result);
      return blocks ? { blocks } : null;
    },

    async complete(position: LanguagePosition): Promise<CompletionResult | null> {
      const document = documents.find(position)?.document;
      if (!document) return null;
      // Taken before the wait: the tracked document is changed in place while the user types, and
      // the answer belongs to this text.
      const { version, text } = document;
      completions.get(document)?.abort();
      const controller = new AbortController();
      // Set before the request goes out, so that the next call finds this controller and can abort
      // it.
      completions.set(document, controller);
      const answer = await ask(position, "completion", {}, controller.signal);
      // The user has typed on, or closed the document.
      const isStale = documents.find(position)?.document.version !== version;
      // A closed document has an undefined version, which differs from any number and so counts as
      // stale. The abort check catches what the version can't show: a newer request for the same
      // text.
      if (!answer || isStale || controller.signal.aborted) return null;
      return { version, items: readCompletions(answer.result, lineBefore(text, position)) };
    },

    async define(position: LanguagePosition): Promise<{ targets: DefinitionTarget[] } | null> {
      const answer = await ask(position, "definition");
      if (!answer) return null;
      return { targets: await locate(answer.server.roots, answer.result, DEFINITION_CAP) };
    },

    /** In the document's own project alone. */
    async references(position: LanguagePosition): Promise<{ targets: DefinitionTarget[] } | null> {
      const context = { includeDeclaration: true };
      const answer = await ask(position, "references", { context });
      if (!answer) return null;
      const targets = await locate(answer.server.roots, answer.result, REFERENCE_CAP);
      // A server can have several projects as roots, so its answer may name files of others.
      return { targets: targets.filter(({ rootId }) => rootId === position.rootId) };
    },

    async format(request: FormatRequest): Promise<{ edits: TextEdit[] } | null> {
      const { indentUnit, ...document } = request;
      // Null means that no server has the document open. After this point a missing answer goes to
      // readFormatEdits as undefined instead.
      if (!documents.find(document)) return null;
      const insertSpaces = indentUnit !== "\t";
      // Two spaces give a size of 2, a tab gives 4 with insertSpaces false, and null gives 4 with
      // insertSpaces true.
      const tabSize = insertSpaces && indentUnit ? indentUnit.length : DEFAULT_TAB_SIZE;
      const options = { tabSize, insertSpaces };
      const answer = await ask(document, "formatting", { options });
      return { edits: readFormatEdits(answer?.result) };
    },

    hints({ relativePath }: { relativePath: string }): LanguageFeatureHints | null {
      const slot = languageForPath(relativePath)?.slot;
      const server = slot && ready(slot);
      if (!server) return null;
      return { slot, completionTriggerCharacters: readTriggerCharacters(server.capabilities) };
    },
  };
}

async function locate(roots: readonly LanguageRoot[], answer: unknown, cap: number) {
  const targets = await Promise.all(
    readLocations(answer, cap).map(async ({ uri, line, character }) => {
      const file = await locateUri(roots, uri);
      // A place that can't be resolved becomes an empty list, which flat() drops while the others
      // keep the server's order.
      return file ? [{ ...file, line, character }] : [];
    }),
  );
  return targets.flat();
}

/** The line of a position as far as that. */
function lineBefore(text: string, { line, character }: LanguagePosition) {
  const lineBreaks = /\r\n?|\n/g;
  for (let passed = 0; passed < line; passed += 1) {
    // A failed exec sets lastIndex back to 0, so going on would return text of the first line for
    // a line past the end.
    if (!lineBreaks.exec(text)) return { line, before: "" };
  }
  const start = lineBreaks.lastIndex;
  return { line, before: text.slice(start, start + character) };
}
