/*
 * Runs `uploadFile` on real files in a temporary folder, with stubs for authorization, approval,
 * inspection, connector and transport. The default stubs write each approval, prepare call and
 * send to a shared list, so a test can check both what was passed on and in which order. Covered
 * are a successful upload, files that may not be taken, and refusals after which nothing may be
 * sent. The machine needs a `mkfifo` command.
 */
import { execFileSync } from "node:child_process";
import { linkSync, mkdirSync, symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../test/temporary-folder";
import { newConnection } from "../connection-record";
import { type FileUploadInput, uploadFile } from "./file-upload";
import { uploadProfileFor } from "./upload-profiles";

/**
 * The address lies in a bucket that the Linear profile permits, so it passes the destination
 * check.
 */
const prepared = {
  uploadUrl: "https://storage.googleapis.com/uploads.linear.app/a?sig=1",
  headers: { "x-goog-content-length-range": "0,9" },
  assetUrl: "https://uploads.linear.app/a",
};

/**
 * Puts one file inside the project and one beside it, as a target for links and paths that lead
 * out. `change` is spread last and replaces default stubs; a replaced stub records nothing unless
 * it does so itself.
 */
function stage(change: Partial<FileUploadInput> = {}) {
  const folder = temporaryFolder();
  const project = join(folder, "app");
  mkdirSync(project);
  writeFileSync(join(folder, "outside.txt"), "x");
  writeFileSync(join(project, "notes.txt"), "one\n");
  const profile = uploadProfileFor("linear");
  if (!profile) throw new Error("Linear takes files");
  const record = newConnection({
    id: "1",
    name: "Linear",
    transport: "http",
    command: null,
    url: null,
    projectId: null,
    enabled: true,
    tokenName: null,
  });
  const steps: unknown[] = [];
  const input: FileUploadInput = {
    // Both authorizations of an upload get this same grant.
    authorize: async () => ({ record, profile, roots: [project] }),
    async approve(_request, shown) {
      steps.push(["approve", shown]);
      return "allow";
    },
    inspect: async () => true,
    async prepare(_record, tool, args) {
      steps.push([tool, args]);
      return { ok: true, text: JSON.stringify(prepared) };
    },
    vaultUnlocked: () => true,
    async send({ url, headers, body }) {
      steps.push(["send", url, headers, body.toString()]);
    },
    ...change,
  };
  async function upload(filePath = "notes.txt") {
    // The size of 1 is deliberately wrong: the file has 4 bytes, and the upload has to put its own
    // number there.
    const request = {
      alias: "linear",
      prepareTool: "prepare_file_upload",
      filePath,
      contentType: "text/plain",
      args: { size: 1, issue: "A-1" },
    };
    const { ok, text } = await uploadFile(input, request, new AbortController().signal);
    const answer = JSON.parse(text);
    // A refusal becomes "CODE: message", so the tests can look for either part with `toContain`.
    return ok ? answer : `${answer.error_code}: ${answer.message}`;
  }
  return { folder, project, steps, upload };
}

test("sends the file that the user has seen, with its own size and name", async () => {
  const { project, steps, upload } = stage();
  const canonicalPath = join(project, "notes.txt");
  expect(await upload()).toEqual({
    uploaded: true,
    bytes: 4,
    filePath: canonicalPath,
    prepareResult: { assetUrl: "https://uploads.linear.app/a" },
  });
  // "one" and its line break make 4 bytes. The file name is filled in because the request brought
  // none.
  const args = { size: 4, issue: "A-1", contentType: "text/plain", filename: "notes.txt" };
  // Comparing the whole list also proves the order, approval before prepare before send, and that
  // nothing else was recorded.
  expect(steps).toEqual([
    [
      "approve",
      expect.objectContaining({
        canonical_path: canonicalPath,
        file_size_bytes: 4,
        arguments: args,
        permitted_upload_hosts: ["storage.googleapis.com/uploads.linear.app"],
      }),
    ],
    ["prepare_file_upload", args],
    ["send", prepared.uploadUrl, { "content-type": "text/plain", ...prepared.headers }, "one\n"],
  ]);
});

test("takes only plain files of the project", async () => {
  const { folder, project, steps, upload } = stage();
  // The symbolic link resolves to a file outside the project. The hard link is a regular file
  // inside it, so its link count has to give it away.
  symlinkSync(join(folder, "outside.txt"), join(project, "link.txt"));
  linkSync(join(folder, "outside.txt"), join(project, "hard.txt"));
  // Opening a pipe for reading can wait for a writer, so it has to be refused without such a wait.
  execFileSync("mkfifo", [join(project, "pipe")]);
  writeFileSync(join(project, "large"), "");
  // Grows the file to 26,214,401 bytes, one more than 25 MiB, without writing that much content.
  truncateSync(join(project, "large"), 25 * 1024 * 1024 + 1);
  for (const path of ["link.txt", "../outside.txt", join(folder, "outside.txt"), "pipe", ".", ""]) {
    expect(await upload(path)).toContain("SCOPE_EXCLUDED: The selected file is not a regular file");
  }
  expect(await upload("hard.txt")).toContain("more than one hard link");
  expect(await upload("large")).toContain("FILE_TOO_LARGE");
  // Refused files must not even lead to a question to the user.
  expect(steps).toEqual([]);
});

// Each row gives a text that the refusal must contain and the stub that brings it about.
test.each<[string, Partial<FileUploadInput>]>([
  ["USER_BLOCKED", { approve: async () => "block" }],
  ["APPROVAL_REQUIRED", { approve: async () => "timed_out" }],
  [
    "FILE_CHANGED: The file changed after it was approved",
    {
      // The new content also has 4 bytes, so the size stays equal and the hash has to reveal the
      // change.
      async approve(_request, { canonical_path }) {
        writeFileSync(String(canonical_path), "two\n");
        return "allow";
      },
    },
  ],
  ["SAFE_GUARD_REVIEW_REQUIRED", { inspect: async () => false }],
  ["SAFE_GUARD_UNAVAILABLE", { inspect: () => Promise.reject(new Error("broken")) }],
  ["UPSTREAM_ERROR", { prepare: async () => ({ ok: false, text: "" }) }],
  ["VAULT_LOCKED", { vaultUnlocked: () => false }],
])("sends nothing after %s", async (code, change) => {
  const { steps, upload } = stage(change);
  expect(await upload()).toContain(code);
  // Looks for the send step alone, because the approval and the prepare call may rightly have been
  // recorded before the refusal.
  expect(JSON.stringify(steps)).not.toContain('"send"');
});
