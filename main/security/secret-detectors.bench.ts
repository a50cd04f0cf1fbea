/*
 * Times the credential scan over the text files under node_modules against ripgrep with the
 * CREDENTIAL_TRACES patterns. The file list and its total size are settled once at load, so both
 * runs divide the same megabytes by their own best time. A printed ratio above 1 means that the
 * scan beat rg.
 */
import { spawnSync } from "node:child_process";
import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { CREDENTIAL_TRACES, classifyFileFindings } from "../../common/secrets/secret-detectors";

const ROUNDS = 5;
const folder = "node_modules";

const files = readdirSync(folder, { recursive: true, encoding: "utf8" })
  .map((file) => join(folder, file))
  .filter((file) => /\.(?:js|ts|json|md)$/.test(file) && statSync(file).isFile())
  .filter((file) => statSync(file).size <= 256 * 1024);
const megabytes = files.reduce((sum, file) => sum + statSync(file).size, 0) / 1e6;

function scan() {
  for (const file of files) classifyFileFindings(readFileSync(file, "utf8"));
}

/**
 * Of the flags, i alone is carried over, as a group around its own pattern, so that the other
 * patterns stay case-sensitive.
 */
const patterns = CREDENTIAL_TRACES.flatMap(({ source, flags }) => [
  "-e",
  flags.includes("i") ? `(?i:${source})` : source,
]);

/** One thread, as the scan has. */
function ripgrep() {
  const options = ["--pcre2", "--no-config", "--count", "-j1", ...patterns, "--"];
  // A command line has a limited length, so the paths go in batches.
  for (let at = 0; at < files.length; at += 2000) {
    const { error } = spawnSync("rg", [...options, ...files.slice(at, at + 2000)]);
    // A run without matches exits with 1 but sets no error; an rg that can't be started does.
    if (error) throw error;
  }
}

function bestSpeed(run: () => void) {
  const times = Array.from({ length: ROUNDS }, () => {
    const start = performance.now();
    run();
    return performance.now() - start;
  });
  // The fastest round is the least disturbed one: 50 MB in 250 ms gives 200 MB/s.
  return megabytes / (Math.min(...times) / 1000);
}

const [own, peer] = [bestSpeed(scan), bestSpeed(ripgrep)];
console.log(
  `credential scan: ${own.toFixed(0)} MB/s, rg ${peer.toFixed(0)} MB/s, ratio ${(own / peer).toFixed(2)}`,
);
