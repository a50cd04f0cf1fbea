/*
 * Keeps one language server setting, made of a language, a program and its arguments, in a JSON
 * file under the user data folder. `parseLspConfig` holds the rules, and `load` puts the file's
 * content through it. `save` writes its config as given, so whatever breaks the rules is refused
 * at the next `load`.
 */
import { join } from "node:path";
import { readTextIfPresent, writeAtomicFile } from "../../base/atomic-file";
import { isString } from "../../common/checks";
import type { LspConfig } from "../../common/language-services";
import { payload } from "../core/payload";

const REFUSAL = "Rejected language server";
const ARG_CAP = 16;
const ARG_LENGTH = 256;
const LANGUAGE_ID = /^[\w+-]{1,32}$/;
/** A name to be found on the search path, never a path. */
const BARE_NAME = /^[a-z0-9][\w.+-]{0,63}$/i;

const isLanguageId = (value: unknown): value is string =>
  isString(value) && LANGUAGE_ID.test(value);
/**
 * The `..` test is needed because the pattern alone would let "a..b" pass. Batch files are
 * refused, which Windows runs through its command shell.
 */
const isProgram = (value: unknown): value is string =>
  isString(value) &&
  BARE_NAME.test(value) &&
  !value.includes("..") &&
  !/\.(?:bat|cmd)$/i.test(value);
const isArgument = (value: unknown) =>
  isString(value) && value !== "" && value.length <= ARG_LENGTH && !value.includes("\0");
const orEmpty =
  (check: (value: unknown) => value is string) =>
  (value: unknown): value is string =>
    value === "" || check(value);

const parseFields = payload(REFUSAL, {
  languageId: orEmpty(isLanguageId),
  executable: orEmpty(isProgram),
  args: (value: unknown): value is string[] =>
    Array.isArray(value) && value.length <= ARG_CAP && value.every(isArgument),
});

export function parseLspConfig(value: unknown): LspConfig {
  const { languageId, executable, args } = parseFields(value);
  // Without a program there must be no arguments, though a language may stand alone. With a
  // program the language is required.
  const isComplete = executable === "" ? args.length === 0 : languageId !== "";
  if (!isComplete) throw new Error(REFUSAL);
  return { languageId, executable, args };
}

/** Settings that are kept for the page. A broken file stays as it is: somebody wrote it by hand. */
export function createLspConfig(userDataRoot: string) {
  const path = join(userDataRoot, "lsp.json");
  return {
    async load(): Promise<LspConfig> {
      try {
        const text = await readTextIfPresent(path);
        // A missing file is no error and gives the empty setting, which would itself pass the
        // check.
        if (text === undefined) return { languageId: "", executable: "", args: [] };
        return parseLspConfig(JSON.parse(text));
      } catch {
        throw new Error(REFUSAL);
      }
    },
    async save(config: LspConfig): Promise<LspConfig> {
      await writeAtomicFile(path, `${JSON.stringify(config, undefined, 2)}\n`);
      return config;
    },
  };
}
