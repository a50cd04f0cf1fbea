/*
 * Times the project search against a bare run of `rg` in the same folder and prints the best time
 * of both with their ratio. The folder is the one named by the environment or a temporary one
 * filled from `node_modules`, so without the variable it has to be started where that folder lies.
 * Both are waited for in turn, so they don't compete with each other.
 */
import { spawn } from "node:child_process";
import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { TOOL_FOLDERS } from "../../base/tool-folders";
import { createProjectSearch } from "./project-search";

const ROUNDS = 15;
const COPIES = 4;

/** A project of its own, or some of this program's packages as if they were written here. */
const given = process.env.VANTOR_BENCH_PROJECT;
const base = given ?? mkdtempSync(join(tmpdir(), "vantor-bench-"));
try {
  if (given === undefined) makeProject();
  const project = { id: "1".repeat(36), path: base, visible: true };
  const search = createProjectSearch({ loadProjects: async () => [project] });
  const { signal } = new AbortController();
  for (const query of ["getOwnPropertyNames", "no such words anywhere"]) {
    const request = {
      projectId: project.id,
      query,
      include: null,
      exclude: null,
      regex: false,
      matchCase: false,
      wholeWord: false,
    };
    // Not timed: it gives the number of hits and has the files read once before the rounds.
    const { hits } = await search(request, signal);
    // By turns, so that both meet the same machine.
    const own: number[] = [];
    const peer: number[] = [];
    for (let round = 0; round < ROUNDS; round += 1) {
      own.push(await timeOf(() => search(request, signal)));
      peer.push(await timeOf(() => plainRipgrep(query)));
    }
    // The fastest round is the one least disturbed by other work.
    const [ownBest, peerBest] = [Math.min(...own), Math.min(...peer)];
    const ratio = (ownBest / peerBest).toFixed(2);
    console.log(
      `${hits.length} hits of "${query}": ${ownBest.toFixed(1)} ms, rg ${peerBest.toFixed(1)} ms, ratio ${ratio}`,
    );
  }
} finally {
  // A project that was given stays untouched.
  if (given === undefined) rmSync(base, { recursive: true, force: true });
}

function makeProject() {
  for (let copy = 0; copy < COPIES; copy += 1) {
    for (const name of ["typescript", "@types", "playwright-core", "mermaid"]) {
      cpSync(join("node_modules", name), join(base, `part${copy}`, name), { recursive: true });
    }
  }
}

function plainRipgrep(query: string): Promise<void> {
  // `--iglob` ignores case, and the `!` leaves out what lies below a folder of that name at any
  // depth.
  const globs = TOOL_FOLDERS.flatMap((name) => ["--iglob", `!**/${name}/**`]);
  const args = [
    "--no-config",
    "-n",
    "--max-filesize",
    "2M",
    "-i",
    "-F",
    ...globs,
    "--",
    query,
    ".",
  ];
  const child = spawn("rg", args, { cwd: base, stdio: ["ignore", "pipe", "ignore"] });
  // Nobody reads the output, but it has to be drained: with a full pipe `rg` would wait and
  // `close` would not come.
  child.stdout.resume();
  return new Promise((resolve, reject) => {
    child.on("error", reject);
    // The exit code doesn't count, as `rg` ends with 1 when it finds nothing.
    child.on("close", () => resolve());
  });
}

async function timeOf(run: () => Promise<unknown>) {
  const start = performance.now();
  await run();
  return performance.now() - start;
}
