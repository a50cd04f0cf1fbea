/*
 * Maps files and language ids to the language server slot that handles them. Two tables carry
 * this: one lists the slots with their labels and groups, the other ties file endings to a slot
 * and a language id. Several language ids can share a slot, so a lookup by path returns both,
 * while a lookup by language id leads back to the slot alone.
 */
import { oneOf } from "./checks";

export type LanguageSlotId =
  "typescript" | "python" | "php" | "csharp" | "html" | "css" | "json" | "markdown";

export interface LanguageSlot {
  id: LanguageSlotId;
  label: string;
  group: "application" | "web";
}

/** One language server runs for each of these at most, for all projects together. */
export const LANGUAGE_SLOTS: readonly LanguageSlot[] = [
  { id: "typescript", label: "TypeScript / JavaScript", group: "application" },
  { id: "python", label: "Python", group: "application" },
  { id: "php", label: "PHP", group: "application" },
  { id: "csharp", label: "C#", group: "application" },
  { id: "html", label: "HTML", group: "web" },
  { id: "css", label: "CSS", group: "web" },
  { id: "json", label: "JSON", group: "web" },
  { id: "markdown", label: "Markdown", group: "web" },
];

/**
 * Built from the table, so a slot missing there is not recognized even if the type names it; the
 * compiler doesn't report such a gap.
 */
export const isLanguageSlotId = oneOf(LANGUAGE_SLOTS.map(({ id }) => id));

export function slotLabel(id: string): string {
  // Takes any string, so an unknown id gets the general label instead of an error.
  return LANGUAGE_SLOTS.find((slot) => slot.id === id)?.label ?? "Language server";
}

interface FileLanguage {
  slot: LanguageSlotId;
  /** As the Language Server Protocol names it. */
  languageId: string;
}

/** The first ending that fits counts. */
const LANGUAGE_EXTENSIONS: readonly (readonly [string, LanguageSlotId, string])[] = [
  [".tsx", "typescript", "typescriptreact"],
  [".mts", "typescript", "typescript"],
  [".cts", "typescript", "typescript"],
  [".ts", "typescript", "typescript"],
  [".jsx", "typescript", "javascriptreact"],
  [".mjs", "typescript", "javascript"],
  [".cjs", "typescript", "javascript"],
  [".js", "typescript", "javascript"],
  [".pyw", "python", "python"],
  [".pyi", "python", "python"],
  [".py", "python", "python"],
  [".phtml", "php", "php"],
  [".php", "php", "php"],
  [".cs", "csharp", "csharp"],
  [".xhtml", "html", "html"],
  [".htm", "html", "html"],
  [".html", "html", "html"],
  [".scss", "css", "scss"],
  [".less", "css", "less"],
  [".css", "css", "css"],
  [".jsonc", "json", "jsonc"],
  [".json", "json", "json"],
  [".markdown", "markdown", "markdown"],
  [".mdx", "markdown", "markdown"],
  [".mdc", "markdown", "markdown"],
  [".md", "markdown", "markdown"],
];

/** Nothing for a file that no language server knows. */
export function languageForPath(relativePath: string): FileLanguage | undefined {
  // Endings in the table are lower case, so "src/Page.TSX" matches ".tsx" and gives slot
  // "typescript" with language id "typescriptreact".
  const path = relativePath.toLowerCase();
  const row = LANGUAGE_EXTENSIONS.find(([extension]) => path.endsWith(extension));
  return row && { slot: row[1], languageId: row[2] };
}

/** Nothing for an id that no file of the table has. */
export function slotForLanguageId(languageId: string): LanguageSlotId | undefined {
  // Several rows may share an id, and the first decides. That is harmless as long as rows with the
  // same id name the same slot: "scss" gives "css".
  return LANGUAGE_EXTENSIONS.find(([, , id]) => id === languageId)?.[1];
}
