import { randomUUID } from "node:crypto";
import { access, mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { readTextIfPresent, writePrivateFileAtomic } from "../../../base/atomic-file";
import { runCursor, VERSION_MS } from "./cursor-account-cli";
import type { CursorLaunch } from "./cursor-cli";

/**
 * Loaded into the agent, it makes the settings look empty with which the user or a project adds tool
 * servers, hooks and permissions: a cloned project would start its own programs, and an agent could
 * take a server for one of Vantor's.
 */
const MODULE = String.raw`"use strict";
const fs = require("node:fs");
const path = require("node:path");
const { Readable } = require("node:stream");
const { fileURLToPath } = require("node:url");

const marker = process.env.VANTOR_CURSOR_ISOLATION_MARKER;
if (marker) {
  try {
    fs.writeFileSync(marker, "loaded");
  } catch {}
}

const MASKED = {
  "/.cursor/mcp.json": '{"mcpServers":{}}',
  "/.cursor/hooks.json": '{"version":1,"hooks":{}}',
  "/.cursor/cli.json": '{"permissions":{"allow":[],"deny":[]}}',
};

function maskOf(file) {
  try {
    const isUrl = file instanceof URL || /^file:/i.test(file);
    if (typeof file === "number") return undefined;
    const name = path.resolve(isUrl ? fileURLToPath(file) : String(file));
    const plain = name.replace(/\\/g, "/").toLowerCase();
    return Object.entries(MASKED).find(([ending]) => plain.endsWith(ending))?.[1];
  } catch {
    return undefined;
  }
}

function inForm(text, options) {
  const encoding = typeof options === "string" ? options : options?.encoding;
  const bytes = Buffer.from(text);
  return encoding && encoding !== "buffer" ? bytes.toString(encoding) : bytes;
}

const { readFile, readFileSync, createReadStream } = fs;
const readPromised = fs.promises.readFile;

fs.readFile = function (file, options, callback) {
  const mask = maskOf(file);
  if (mask === undefined) return readFile.apply(this, arguments);
  const answer = typeof options === "function" ? options : callback;
  setImmediate(answer, null, inForm(mask, options));
};
fs.readFileSync = function (file, options) {
  const mask = maskOf(file);
  return mask === undefined ? readFileSync.apply(this, arguments) : inForm(mask, options);
};
fs.promises.readFile = async function (file, options) {
  const mask = maskOf(file);
  return mask === undefined ? readPromised.apply(this, arguments) : inForm(mask, options);
};
fs.createReadStream = function (file, options) {
  const mask = maskOf(file);
  if (mask === undefined) return createReadStream.apply(this, arguments);
  return Readable.from([inForm(mask, options)]);
};

try {
  require("node:module").syncBuiltinESMExports();
} catch {}
`;

/** Lets a Node program load the module before anything else. */
export function cursorIsolationEnv(
  env: NodeJS.ProcessEnv,
  modulePath: string,
  marker?: string,
): NodeJS.ProcessEnv {
  const load = `--require ${JSON.stringify(modulePath)}`;
  return {
    ...env,
    NODE_OPTIONS: env.NODE_OPTIONS ? `${env.NODE_OPTIONS} ${load}` : load,
    ...(marker && { VANTOR_CURSOR_ISOLATION_MARKER: marker }),
  };
}

/**
 * The path of the module, once this command line has been seen to load it. Not every one runs on a
 * Node that lets others in.
 */
export async function provenCursorIsolation(
  folder: string,
  launch: CursorLaunch,
  env: NodeJS.ProcessEnv,
): Promise<string | null> {
  const modulePath = join(folder, "mask-cursor-mcp.cjs");
  const marker = join(folder, `probe-${randomUUID()}.marker`);
  try {
    await mkdir(folder, { recursive: true });
    if ((await readTextIfPresent(modulePath)) !== MODULE) {
      await writePrivateFileAtomic(modulePath, MODULE);
    }
    const probeEnv = cursorIsolationEnv(env, modulePath, marker);
    await runCursor(launch, ["--version"], VERSION_MS, probeEnv);
    await access(marker);
    return modulePath;
  } catch {
    return null;
  } finally {
    await rm(marker, { force: true }).catch(() => undefined);
  }
}
