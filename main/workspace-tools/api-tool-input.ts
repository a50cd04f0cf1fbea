/*
 * Checks what a model sends to the reading tools and to the file write before anything touches the
 * disk. Each tool has a table of required and optional fields with a check for each, and an input
 * that fails is answered with one message for all cases. The limits on lengths and counts keep a
 * single call small.
 */
import { isBoolean, isString, textOf, wholeNumber } from "../../common/checks";
import { MAX_FOUND } from "../../common/workspace-tools";
import { payload } from "../core/payload";
import { hasLongLine } from "./file-content";
import { MAX_FILE_BYTES, safeRelativeWritePath, type VersionedWrite } from "./versioned-write";

/** What the model is told of an input that a tool can't take. */
export const INVALID_INPUT = "invalid workspace tool input";
const MAX_LINE = 100_000_000;

const isName = textOf(1, 4096);
/**
 * Unlike a name, a scope or filter may be empty.
 */
const isScope = textOf(0, 4096);
const isFilter = textOf(0, 512);

/** What a model may ask of each tool that looks into the project. */
const READ_INPUTS = {
  workspace_read_file: payload(
    INVALID_INPUT,
    { path: isName },
    {
      line_start: wholeNumber(1, MAX_LINE),
      line_end: wholeNumber(0, MAX_LINE),
      max_bytes: wholeNumber(1024, MAX_FILE_BYTES),
    },
  ),
  workspace_find_files: payload(
    INVALID_INPUT,
    { query: isName },
    { scope: isScope, max_results: wholeNumber(1, MAX_FOUND) },
  ),
  workspace_search: payload(
    INVALID_INPUT,
    { query: isName },
    {
      scope: isScope,
      regex: isBoolean,
      case_sensitive: isBoolean,
      file_glob: isFilter,
      path_filter: isFilter,
      exclude_glob: isFilter,
      // At most 64 entries of 1 to 32 characters each; an empty list passes.
      file_types: (value: unknown): value is string[] =>
        Array.isArray(value) && value.length <= 64 && value.every(textOf(1, 32)),
      max_results: wholeNumber(1, MAX_FOUND),
    },
  ),
};

export function parseReadInput(tool: keyof typeof READ_INPUTS, input: unknown) {
  return READ_INPUTS[tool](input);
}

export const parseWriteInput: (input: unknown) => VersionedWrite = payload(INVALID_INPUT, {
  path: (value: unknown): value is string => isName(value) && safeRelativeWritePath(value),
  // The limit counts bytes, not characters: 131,073 two-byte letters make 262,146 bytes and are
  // refused, though their number is far below 262,144.
  content: (value: unknown): value is string =>
    isString(value) &&
    !value.includes("\0") &&
    Buffer.byteLength(value) <= MAX_FILE_BYTES &&
    !hasLongLine(value),
  // Either the word for a file that must not exist yet or the 64 hexadecimal digits of a SHA-256,
  // in either letter case.
  expected_sha256: (value: unknown): value is string =>
    isString(value) && /^(?:missing|[0-9a-fA-F]{64})$/.test(value),
});
