import { createLineSplitter } from "../../base/line-splitter";
import { canonicalizeRoots } from "../../base/workspace-roots";
import { readToolEnvironment } from "./tool-environment";
import { createWorkspaceServer } from "./workspace-server";

/** An agent starts this program for its turn, and ends it by closing its input. */
const environment = readToolEnvironment(process.env);
const roots = await canonicalizeRoots(environment.roots);
const answer = createWorkspaceServer({ ...environment, roots });

const lines = createLineSplitter({
  maxLength: 64 * 1024 * 1024,
  async onLine(line) {
    if (line.trim() === "") return;
    const reply = await answer(line);
    if (reply !== undefined) process.stdout.write(`${reply}\n`);
  },
});

// Without its agent there is nobody to work for.
process.stdout.on("error", () => process.exit());
process.stdin.setEncoding("utf8").on("data", lines.write).on("end", lines.end);
