/*
 * Finds the defined tools on this machine, asks each for its version and compares it with the
 * published one. scan builds the rows in parallel and, when asked to, looks up the latest versions
 * and keeps them in a map that later scans lay over their fresh rows. update searches for the tool
 * again, then runs its own updater or opens its guidance, and ends with a full scan. Commands run
 * through runFixed, which turns a failure into undefined, so a broken tool leaves its version
 * empty and does not fail the scan.
 */
import { homedir } from "node:os";
import { resolveExecutableName, scrubbedEnvironment } from "../../../base/executables";
import { runCommand } from "../../../base/run-command";
import { looksLikeSecret } from "../../../common/secrets/looks-like-secret";
import type {
  ToolInventorySnapshot,
  ToolRow,
  ToolUpdateResult,
} from "../../../common/tool-inventory";
import { discoverClaudeAcp } from "../acp/claude-adapter";
import { cursorLaunchCandidates } from "../acp/cursor-cli";
import {
  discoverClaudeExecutable,
  guiSearchPath,
  isProgramPath,
  selectCodexFile,
} from "../cli-discovery";
import { TOOL_DEFINITIONS, type ToolDefinition } from "./tool-definitions";
import { latestVersion, updateState } from "./tool-versions";

const PROBE_TIMEOUT_MS = 8000;
const UPDATE_TIMEOUT_MS = 10 * 60 * 1000;
/**
 * In characters, cut after decoding. A version line that comes later than this in the output is
 * not found.
 */
const OUTPUT_LIMIT = 800;
const NPM_REGISTRY = ["config", "get", "registry"];
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;

const CHATGPT_NOTE = "Bundled with ChatGPT desktop; update ChatGPT to update this Codex CLI.";
const CURSOR_BUNDLE_NOTE =
  "Cursor-managed bundle used internally by Vantor; it may not be installed on PATH. No verified public version endpoint.";

interface Input {
  appFolder: string;
  resourcesFolder: string;
  /** The programs that the user has set. */
  codexPath(): string | null;
  /**
   * Null when the user has set none. Both paths are asked for at each search and not kept.
   */
  cursorPath(): string | null;
  openExternal(url: string): unknown;
}

/**
 * What a search yields: the file to run and, for some tools, arguments it can't do without and
 * where it came from.
 */
interface FoundTool {
  file: string;
  /** Go before those of every command. */
  args?: readonly string[];
  source?: string;
}

export type ToolInventory = ReturnType<typeof createToolInventoryService>;

/** Which of the tools that Vantor drives or works beside are installed, and in which version. */
export function createToolInventoryService(input: Input) {
  /** What the last look-up told, by tool. */
  let published = new Map<string, Pick<ToolRow, "latest" | "update">>();

  function discover({ id, commands }: ToolDefinition): FoundTool | undefined {
    const home = homedir();
    // Read at every call, so a changed environment counts at the next scan.
    const { PATH: searchPath = "", PATHEXT: pathExt, APPDATA: appData } = process.env;
    const { appFolder, resourcesFolder } = input;
    const byPath = (file: string | undefined) => (file === undefined ? undefined : { file });
    // These ids must match those of TOOL_DEFINITIONS. One that matches no case is searched for by
    // its command names alone.
    switch (id) {
      case "codex":
        return byPath(selectCodexFile(input.codexPath()));
      case "claude":
        return byPath(discoverClaudeExecutable({ home, searchPath, pathExt }));
      case "cursor":
        // Only the first candidate counts; an empty list gives undefined, which means not
        // installed.
        return cursorLaunchCandidates({
          home,
          searchPath,
          appData,
          override: input.cursorPath(),
        })[0];
      case "acp-claude":
        return discoverClaudeAcp({ appFolder, resourcesFolder, home, searchPath }) ?? undefined;
      default: {
        const folders = guiSearchPath({ home, searchPath });
        const files = commands.map((name) => resolveExecutableName(name, folders, { pathExt }));
        // The order of the command names decides: a later name counts only when no folder has an
        // earlier one.
        return byPath(files.find((file) => file !== undefined));
      }
    }
  }

  async function localRow(definition: ToolDefinition): Promise<ToolRow> {
    const { id, name, docsUrl, updater } = definition;
    const found = discover(definition);
    const path = found?.file ?? "";
    const installed = found ? await probe(found) : "";
    // The latest version and the update state are placeholders that scan overlays once something
    // was looked up. A tool that is found but tells no usable version is "Unknown", not
    // "Unavailable".
    return {
      id,
      name,
      path,
      installed,
      latest: "",
      update: "Not checked",
      status: !found ? "Unavailable" : installed === "" ? "Unknown" : "Observed",
      updateInstructions: docsUrl,
      canUpdate: updater !== undefined && found !== undefined && safeSelfUpdater(path),
      note: noteOf(definition, found),
    };
  }

  /** A company may have a mirror of its own, and let nobody reach another. */
  async function npmRegistry(): Promise<string | undefined> {
    const npm = TOOL_DEFINITIONS.find(({ id }) => id === "npm");
    const found = npm && discover(npm);
    const told = found && (await runFixed(found.file, NPM_REGISTRY, PROBE_TIMEOUT_MS));
    const lines = told?.split(/\s+/) ?? [];
    // npm may print warnings around the address, so the first word that is a valid http or https
    // address is taken. Without npm, or without such a word, the result is undefined.
    return lines.find((line) => /^https?:\/\//.test(line) && URL.canParse(line));
  }

  async function scan(checkLatest: boolean): Promise<ToolInventorySnapshot> {
    // Promise.all keeps the order of the definitions, on which rows[index] below relies.
    const rows = await Promise.all(TOOL_DEFINITIONS.map(localRow));
    if (checkLatest) {
      // Not awaited: all look-ups share this one promise, so npm is asked once per scan.
      const registry = npmRegistry();
      const lookups = TOOL_DEFINITIONS.map(async ({ id, latest: source, pinned }, index) => {
        const latest = source ? await latestVersion(source, registry) : "";
        // A pinned version takes the place of the latest in the comparison only. With 0.101.0
        // published and the pinned version installed, the row shows 0.101.0 and still counts as up
        // to date. When no latest version was found, nothing is compared with the pin either.
        const wanted = latest && (pinned ?? latest);
        return [id, { latest, update: updateState(rows[index]?.installed ?? "", wanted) }] as const;
      });
      // Replaced in one step after every look-up has ended; if one throws, the former map stays.
      published = new Map(await Promise.all(lookups));
    }
    // Here remote tells whether this scan asked the registries. Even when it is false, the rows
    // may carry what an earlier one learned; before the first look-up they keep "Not checked".
    return {
      checkedAt: new Date().toISOString(),
      remote: checkLatest,
      tools: rows.map((row) => ({ ...row, ...published.get(row.id) })),
    };
  }

  return {
    scan,

    /** By the tool's own updater where that is safe, else by its makers' guidance. */
    async update(id: string): Promise<ToolUpdateResult> {
      // The id only selects a definition. The file and arguments that are run come from the search
      // and the table, not from the request.
      const definition = TOOL_DEFINITIONS.find((each) => each.id === id);
      if (!definition) throw new Error("Rejected tool update");
      const { name, docsUrl, updater } = definition;
      const { canUpdate, path } = await localRow(definition);
      // canUpdate already implies an updater; testing both lets TypeScript know it below.
      if (!updater || !canUpdate) {
        await input.openExternal(docsUrl);
        const message = `Opened installation guidance for ${name}. Refresh after the installer finishes.`;
        return { launched: true, message, snapshot: await scan(true) };
      }
      // Arguments from the search are not passed here. The tools with an updater, claude and
      // codex, are found as a plain file and have none.
      const output = await runFixed(path, updater, UPDATE_TIMEOUT_MS);
      const message =
        output === undefined
          ? `${name} updater did not finish successfully. Versions were refreshed; use the installation guidance if needed.`
          : `${name} updater finished; installed and latest versions were refreshed.`;
      // Scanned after a failure too, since the updater may have changed something before it
      // stopped.
      return { launched: true, message, snapshot: await scan(true) };
    },
  };
}

/** The line that tells the version; empty when there is none that may be shown. */
async function probe({ file, args = [] }: FoundTool): Promise<string> {
  const output = (await runFixed(file, [...args, "--version"], PROBE_TIMEOUT_MS)) ?? "";
  const lines = output.split(/\r\n|\r|\n/).map((line) => line.trim());
  // The first line of 1 to 200 characters that has no NUL and does not look like a secret. Empty
  // lines fail the lower bound, so leading blanks are skipped.
  return lines.find((line) => /^[^\0]{1,200}$/.test(line) && !looksLikeSecret(line)) ?? "";
}

/** The beginning of what the command prints; nothing when it fails. */
async function runFixed(file: string, args: readonly string[], timeoutMs: number) {
  try {
    const { code, stdout } = await runCommand(file, args, {
      // A project's own settings have no say.
      cwd: homedir(),
      env: scrubbedEnvironment(),
      withErrors: true,
      maxBytes: MAX_OUTPUT_BYTES,
      timeoutMs,
    });
    // A command that succeeds in silence gives an empty text, not undefined. update relies on this
    // difference to tell a quiet updater from a failed one.
    return code === 0 ? stdout.toString("utf8").slice(0, OUTPUT_LIMIT) : undefined;
  } catch {
    // A command that can't be run is treated like one that ends with an error code.
    return undefined;
  }
}

/**
 * Matches, for example, a path through ChatGPT.app, or OpenAI\Codex with either slash, in upper or
 * lower case.
 */
const isBundledWithChatGpt = (path: string) => /ChatGPT\.app|OpenAI[\\/]Codex/i.test(path);

/** A copy that another application brings along is that one's to update. */
function safeSelfUpdater(path: string): boolean {
  return isProgramPath(path) && !isBundledWithChatGpt(path);
}

function noteOf({ id, note = "" }: ToolDefinition, found: FoundTool | undefined): string {
  // What is known of the copy that was found goes before the general note of the definition.
  if (id === "codex" && found && isBundledWithChatGpt(found.file)) return CHATGPT_NOTE;
  if (id === "cursor" && found?.source === "bundle") return CURSOR_BUNDLE_NOTE;
  return note;
}
