/*
 * Offers workspace tools to a model and carries out its calls. A call passes through fixed stages:
 * the name must be among the offered tools, the input is parsed into a prepared call, the rights
 * are asked for anew, and only then does the work start. Looking into files goes to a guarded
 * thread, writing to the versioned write, and git, moves and outside files to callbacks of the
 * caller. Refusals come back as payloads, while a cancelled signal makes the call reject.
 */
import { isOneOf, isPlainObject } from "../../common/checks";
import { type ToolDescriptor, type ToolPayload, text, tool } from "../../common/tool-descriptor";
import {
  externalWriteToolDescriptor,
  gitToolDescriptors,
  moveToolDescriptor,
  WORKSPACE_EXTERNAL_WRITE_TOOL_NAME,
  WORKSPACE_MOVE_TOOL_NAME,
  WORKSPACE_TOOL_NAMES,
  workspaceToolDescriptors,
} from "../../common/workspace-tools";
import type { WorkspaceToolHost } from "../agent/turns/provider-adapter";
import { INVALID_INPUT, parseReadInput, parseWriteInput } from "./api-tool-input";
import { fits, tooMuch } from "./guarded-tool";
import { runGuardedToolInThread } from "./guarded-tool-thread";
import {
  executeWorkspaceWrite,
  MAX_FILE_BYTES,
  type WorkspaceAuthorization,
  type WritePlaces,
} from "./versioned-write";

type Arguments = Record<string, unknown>;
type Change = (args: Arguments, signal?: AbortSignal) => Promise<ToolPayload>;

export interface ApiToolHostInput extends WritePlaces {
  /** What the tools that only look may see. */
  roots: readonly string[];
  /** Beside the roots: their files can be read, and no search goes through them. */
  readable?: readonly string[];
  /** Files can be named from these folders too, when they may be read. */
  namedFrom?: readonly string[];
  /** Asked before each call: what was allowed at the turn's start may not be any more. */
  authorize(): Promise<WorkspaceAuthorization>;
  /** The turn may change files. */
  allowWrites: boolean;
  /**
   * Without it the git tools are not offered at all.
   */
  git?(tool: string, args: Arguments, roots: readonly string[]): Promise<ToolPayload>;
  move: Change;
  externalWrite: Change;
}

const WORKSPACE_WRITE_TOOL_NAME = "workspace_write_file";

const WRITE_TOOL = tool(
  WORKSPACE_WRITE_TOOL_NAME,
  "Atomically create or replace one UTF-8 file in the current Project Scope after checking its expected version",
  {
    path: text("Project-relative file path"),
    content: text("Complete replacement UTF-8 file content"),
    expected_sha256: text("SHA-256 returned by workspace_read_file, or missing for a new file"),
  },
  ["path", "content", "expected_sha256"],
);

/**
 * The model sees the changes in this order, behind the tools that only look, and mutationTools
 * keeps it too.
 */
const CHANGES = [moveToolDescriptor, externalWriteToolDescriptor, WRITE_TOOL];

/**
 * A call whose input has been checked and that waits only for the rights. Keeping the two apart
 * means that a bad input is refused before anyone is asked.
 */
type PreparedCall = (
  authorization: WorkspaceAuthorization,
  signal?: AbortSignal,
) => Promise<ToolPayload>;

/**
 * Binds a change to the right to write, which is looked at when the call starts and not when it is
 * prepared. Each tool brings its own refusal text.
 */
function changing(
  unauthorized: string,
  change: (signal?: AbortSignal) => Promise<ToolPayload>,
): PreparedCall {
  return async ({ writeAllowed }, signal) =>
    writeAllowed ? change(signal) : refusal(unauthorized);
}

/**
 * Vantor's tools for a model that is called over its maker's API, where no agent's program could
 * start the tool server. They run here, and what they find passes the safeguard before it leaves.
 */
export function createWorkspaceReadToolHost(input: ApiToolHostInput): WorkspaceToolHost {
  const { roots, readable = [], namedFrom, allowWrites, authorize } = input;
  const changes = allowWrites ? CHANGES : [];
  const offered = [
    ...workspaceToolDescriptors,
    ...(input.git ? gitToolDescriptors : []),
    ...changes,
  ];

  // The signal is checked again after the wait for the rights, since the turn can be cancelled
  // meanwhile and a change must not start then.
  async function run(name: string, value: unknown, signal?: AbortSignal): Promise<ToolPayload> {
    signal?.throwIfAborted();
    // Has to come first: prepare takes any name that it doesn't know for a git tool, which holds
    // only for names from the offered list.
    if (!offered.some((each) => each.name === name)) return refusal("unknown workspace tool");
    let start: PreparedCall;
    try {
      start = prepare(name, value);
    } catch {
      return refusal(INVALID_INPUT);
    }
    const authorization = await authorize();
    signal?.throwIfAborted();
    if (!authorization.allowed) return refusal("workspace access is not authorized");
    return start(authorization, signal);
  }

  /** Throws for an input that the tool can't take. */
  function prepare(name: string, value: unknown): PreparedCall {
    if (isOneOf(name, WORKSPACE_TOOL_NAMES)) {
      const args = parseReadInput(name, value);
      // A single file may also be read from the extra folders, but searches stay within the roots.
      const within = name === "workspace_read_file" ? [...roots, ...readable] : roots;
      return ({ safeguardPatterns: patterns }, signal) =>
        runGuardedToolInThread({ tool: name, args, roots: within, patterns, namedFrom }, signal);
    }
    if (name === WORKSPACE_WRITE_TOOL_NAME) {
      const request = parseWriteInput(value);
      return changing("workspace write is not authorized", (signal) =>
        executeWorkspaceWrite(request, input, signal),
      );
    }
    // The remaining tools get their arguments unparsed, so this is the only check made here; an
    // array or null is refused.
    if (!isPlainObject(value)) throw new Error(INVALID_INPUT);
    if (name === WORKSPACE_MOVE_TOOL_NAME) {
      return changing("workspace rename is not authorized", (signal) => input.move(value, signal));
    }
    if (name === WORKSPACE_EXTERNAL_WRITE_TOOL_NAME) {
      return changing("creating files outside the project is not authorized", (signal) =>
        input.externalWrite(value, signal),
      );
    }
    return async () => {
      // The callback gets the roots, so that it knows which folders the turn may see. A missing
      // result is answered like one that is too large.
      const result = await input.git?.(name, value, roots);
      return result && fits(result) ? result : tooMuch();
    };
  }

  return {
    tools: offered.map(toApiTool),
    mutationTools: changes.map(({ name }) => name),
    async call(name, value, signal) {
      const payload = await run(name, value, signal);
      return { ok: payload.ok === true, content: JSON.stringify(payload) };
    },
  };
}

/**
 * The shared descriptor has its own bounds for max_bytes; here both maximum and default become the
 * limit of this host, 262,144. For a tool without that property, bounds is undefined and the
 * spread adds nothing.
 */
function toApiTool({ name, description, inputSchema }: ToolDescriptor) {
  const { properties } = inputSchema;
  const bounds = properties.max_bytes && {
    max_bytes: { ...properties.max_bytes, maximum: MAX_FILE_BYTES, default: MAX_FILE_BYTES },
  };
  const schema = { ...inputSchema, properties: { ...properties, ...bounds } };
  return { name, description, input_schema: schema };
}

function refusal(error: string): ToolPayload {
  return { ok: false, error };
}
