/*
 * Sends the summaries of finished jobs, and then the changed documents of open projects, to the
 * hosted service. A pass looks for a reason to skip, notes its beginning in the status, uploads,
 * and records the outcome; the connection is checked only when nothing is left over. What has
 * arrived is remembered on disk: summaries leave their queue, and documents get their fingerprint
 * stored, so that a stopped pass is continued by the next. Requested and timed passes share one
 * serial queue, so no two work on these files at once.
 */
import { createHash } from "node:crypto";
import { join } from "node:path";
import { createJsonStore } from "../../../base/json-store";
import { quietly } from "../../../base/quietly";
import { createSerialQueue } from "../../../base/serial-queue";
import { isPlainObject, isString } from "../../../common/checks";
import type { MemorySkipReason, MemorySyncPassResult } from "../../../common/memory-engine";
import { projectSlug } from "../../agent/documents/vantor-folder";
import { compareNames } from "../../projects/root-jail";
import { withSecrets } from "../../security/with-secrets";
import type { ScannedMemoryDocument } from "../documents/document-scan";
import { readDocumentStart } from "../documents/document-start";
import { promptHasSecretMaterial } from "../secret-material";
import { type MemoryKeyring, type MemoryProbeResult, probeMemoryVault } from "./hosted-client";
import type { JobMemoryWriteback, JobWritebacks } from "./job-writebacks";
import type { QuorleFile, QuorleStore } from "./quorle-file";
import { createSyncStatus, publicSyncError } from "./sync-status";

/** Off until the hosted service takes encrypted memory: until then nothing is sent. */
const HOSTED_SEALED_UPLOAD_SUPPORTED = false;

/** Of job summaries, and of documents, in one pass. */
const BATCH = 25;
/** As much of a document as its fingerprint covers. */
const BODY_BYTES = 256 * 1024;
const FIRST_PASS_MS = 3000;
const PASS_EVERY_MS = 60_000;

export interface HostedSyncInput {
  userDataRoot: string;
  settings: Pick<QuorleStore, "load">;
  /**
   * Called anew for each request, and the client looks at the lock each time, so a vault that is
   * locked midway ends the pass at its next request.
   */
  keyring(): MemoryKeyring;
  projectRoots(): Promise<string[]>;
  /** Without the knowledge folders that agents may not see. */
  scanMemoryDocuments(): Promise<ScannedMemoryDocument[]>;
  writebacks: Pick<JobWritebacks, "load" | "remove">;
  sealedUploadSupported?: boolean;
}

type Send = (event: Told) => Promise<MemoryProbeResult>;
/**
 * `uploaded` counts documents only. `stopped` is the message for the user, or null when nothing
 * went wrong.
 */
type Outcome = Pick<MemorySyncPassResult, "uploaded" | "stopped" | "verified">;

export type HostedSync = ReturnType<typeof createHostedSync>;

/** Tells the hosted memory what has changed, in passes that run one at a time. */
export function createHostedSync(input: HostedSyncInput) {
  const { userDataRoot, sealedUploadSupported = HOSTED_SEALED_UPLOAD_SUPPORTED } = input;
  const inTurn = createSerialQueue();
  const status = createSyncStatus(userDataRoot);
  /** The fingerprint of each document as it was last sent, by its path. */
  const sent = createJsonStore<Record<string, string>>({
    path: join(userDataRoot, "memory-sync.json"),
    parse: parseFingerprints,
    empty: () => ({}),
  });

  async function runPass(): Promise<MemorySyncPassResult> {
    const binding = await input.settings.load();
    const reason = skipReason(binding);
    if (reason) {
      return { uploaded: 0, skipped: true, skipReason: reason, stopped: null, verified: false };
    }
    // Comes after the reasons to skip, so a skipped pass leaves the status of the last real one
    // alone.
    await status.begin();
    try {
      const outcome = await upload(binding);
      await status.end(outcome);
      return { skipped: false, ...outcome };
    } finally {
      // Runs also when the upload throws; otherwise the status would go on telling of a running
      // pass.
      await status.clear();
    }
  }

  // The first reason that applies is given. The keyring isn't touched while memory is off or
  // sealed upload is unsupported, and an empty key counts as a missing one.
  function skipReason({ enabled, memoryItem }: QuorleFile): MemorySkipReason | undefined {
    if (!enabled) return "disabled";
    if (!sealedUploadSupported) return "sealed_unsupported";
    const keyring = input.keyring();
    if (!keyring.isUnlocked()) return "vault_locked";
    const hasKey = withSecrets(keyring, [memoryItem], null, (secret) => secret.length > 0);
    return hasKey ? undefined : "key_missing";
  }

  /** Job summaries first; documents wait until none is left. */
  async function upload(binding: QuorleFile): Promise<Outcome> {
    const ask = (path: `/${string}`, body?: string) =>
      probeMemoryVault({ keyring: input.keyring(), binding, path, ...(body && { body }) });
    const send: Send = (event) => ask("/v1/memory-events", JSON.stringify(hostedEvent(event)));

    const jobs = await sendWritebacks(send);
    // With 30 summaries queued, 25 go out and this pass ends here; the next one sends the other
    // five and then turns to documents.
    if (jobs.stopped !== null || jobs.remaining) {
      return { uploaded: 0, stopped: jobs.stopped, verified: false };
    }
    const { uploaded, stopped, remaining } = await sendDocuments(send);
    if (stopped !== null || remaining) return { uploaded, stopped, verified: false };
    const answer = await ask("/v1/whoami");
    const refusal = "Vantor Memory remote pull check failed";
    // A 401 and a missing answer keep their own messages; `refusal` stands for every other failed
    // status.
    return { uploaded, stopped: failureOf(answer, () => refusal), verified: answer.ok };
  }

  async function sendWritebacks(send: Send) {
    const queue = await input.writebacks.load();
    const done: JobMemoryWriteback[] = [];
    let stopped: string | null = null;
    for (const writeback of queue.slice(0, BATCH)) {
      const { project, title, summary, sourceRef } = writeback;
      // A summary with secret material is not sent but still counts as done. It leaves the queue,
      // so it can't hold up those behind it.
      if (!promptHasSecretMaterial([title, summary, sourceRef].join("\n"))) {
        const source = "job_summary";
        stopped = uploadFailure(await send({ project, title, summary, source, sourceRef }));
        if (stopped !== null) break;
      }
      done.push(writeback);
    }
    // Also after a stop: what arrived before the failure must leave the queue, or it would be sent
    // again.
    if (done.length > 0) await input.writebacks.remove(done);
    return { stopped, remaining: queue.length > done.length };
  }

  async function sendDocuments(send: Send) {
    const pending = await pendingDocuments();
    const uploaded: Record<string, string> = {};
    let stopped: string | null = null;
    for (const { document, fingerprint } of pending.slice(0, BATCH)) {
      const { path, project, kind: source, title, summary } = document;
      // Title and summary are the only text of a document that is sent; its body goes into the
      // fingerprint alone. Unlike a job summary, a blocked document stays pending and ends the
      // pass.
      if (promptHasSecretMaterial(`${title}\n${summary}`)) {
        stopped = "Secret Safeguard blocked protected material from Memory.";
        break;
      }
      // The path leaves the computer only as a hash. Slashes and case are evened out first, so
      // `C:\A\x.md` and `c:/a/x.md` give the same reference.
      const sourceRef = sha256(path.replaceAll("\\", "/").toLowerCase());
      stopped = uploadFailure(await send({ project, title, summary, source, sourceRef }));
      if (stopped !== null) break;
      // Noted only after the service has taken it, so the document that failed is pending again in
      // the next pass.
      uploaded[path] = fingerprint;
    }
    const count = Object.keys(uploaded).length;
    // Merged into the stored record, which keeps the entries of documents that had no part in this
    // pass.
    if (count > 0) await sent.update((known) => ({ ...known, ...uploaded }));
    // True both when the batch was too small and when the pass stopped: 30 pending and 25 uploaded
    // leave 5.
    return { uploaded: count, stopped, remaining: pending.length > count };
  }

  /** Documents of open projects that were never sent, or have changed since; the oldest first. */
  async function pendingDocuments() {
    const known = await sent.load();
    const names = (await input.projectRoots()).map((path) => projectSlug(path).toLowerCase());
    const documents = (await input.scanMemoryDocuments())
      .filter(({ origin, project }) => origin === "local" && names.includes(project.toLowerCase()))
      .toSorted((one, other) => one.when - other.when || compareNames(one.path, other.path));
    const pending: { document: ScannedMemoryDocument; fingerprint: string }[] = [];
    // Each pass reads the documents again, one at a time, as only their fingerprints tell whether
    // they have changed.
    for (const document of documents) {
      // A document that has just vanished keeps no other from being sent.
      const fingerprint = await fingerprintOf(document).catch(() => undefined);
      if (fingerprint !== undefined && known[document.path] !== fingerprint) {
        pending.push({ document, fingerprint });
      }
    }
    return pending;
  }

  const run = () => inTurn(runPass);

  let timers: NodeJS.Timeout[] = [];
  let isPassing = false;
  async function passInBackground() {
    // While a background pass waits or runs, further ticks are dropped, so a slow service doesn't
    // make them pile up in the queue.
    if (isPassing) return;
    isPassing = true;
    await quietly(run);
    isPassing = false;
  }

  return {
    run,
    /** What the hosted memory has, by real paths. */
    syncedMemoryPaths: async () => Object.keys(await sent.load()),
    /** Passes in the background, until it is stopped. */
    start() {
      // It may still tell of a pass that was killed with Vantor.
      void quietly(() => inTurn(status.clear));
      timers = [
        setTimeout(passInBackground, FIRST_PASS_MS),
        setInterval(passInBackground, PASS_EVERY_MS),
      ];
      // The timers alone must not keep the process alive.
      for (const timer of timers) timer.unref();
    },
    /** A pass under way runs to its end. */
    stop: () => timers.forEach(clearTimeout),
  };
}

/**
 * The common form of job summaries and documents; `source` tells them apart, as "job_summary" or
 * the document's kind.
 */
interface Told {
  project: string;
  title: string;
  summary: string;
  source: string;
  sourceRef: string;
}

/** In the hosted service's own words. */
function hostedEvent({ project, title, summary, source, sourceRef }: Told) {
  // Other characters are dropped, not replaced: "My App!" becomes "MyApp", and a name with nothing
  // left becomes "memory".
  return {
    project_slug: project.replace(/[^\w.-]/g, "").slice(0, 64) || "memory",
    event_type: "implementation_note",
    title: title.slice(0, 200),
    summary: summary.slice(0, 1000),
    visibility: "internal",
    confidence: "observed",
    source: `vantor_memory_auto_sync/${source}`.slice(0, 64),
    source_ref: sourceRef,
  };
}

function uploadFailure(answer: MemoryProbeResult): string | null {
  return failureOf(answer, (status) => `Memory upload failed (HTTP ${status})`);
}

/**
 * Null means success, so callers can use the result directly as `stopped`.
 */
function failureOf(
  { ok, status, message }: MemoryProbeResult,
  describe: (status: number) => string,
): string | null {
  if (ok) return null;
  if (status === 401) return "401 Unauthorized";
  return status === null ? publicSyncError(message) : describe(status);
}

/**
 * Covers what is sent as well as the body, so a document is sent again also when only its project,
 * kind, title or summary has changed.
 */
async function fingerprintOf(document: ScannedMemoryDocument): Promise<string> {
  const { path, project, kind, title, summary } = document;
  const { text } = await readDocumentStart(path, BODY_BYTES);
  return sha256([project, kind, title, summary, text].join("\n"));
}

function sha256(text: string): string {
  return createHash("sha256").update(text).digest("hex");
}

/**
 * One bad entry rejects the whole record. A fingerprint made here has 64 characters, well within
 * the limit of 128.
 */
function parseFingerprints(value: unknown): Record<string, string> {
  const isOurs =
    isPlainObject(value) &&
    Object.values(value).every((each) => isString(each) && each.length > 0 && each.length <= 128);
  if (!isOurs) throw new Error("Not a record of what was sent");
  return value as Record<string, string>;
}
