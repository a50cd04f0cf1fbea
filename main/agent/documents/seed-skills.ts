/*
 * Puts a fixed set of skill documents below the user's data folder, each as a `SKILL.md` in a
 * folder of its own, and leaves alone what is already there. The texts are constants keyed by
 * folder name; seedVantorSkills walks them, asks the disk about each and writes those that are
 * missing. The place comes from skillsFolder, which is also the first root of composerSkillRoots,
 * so a seeded skill counts before one of the same name in a project. A second run finds the files
 * and writes nothing.
 */
import { join } from "node:path";
import { writeAtomicFile } from "../../../base/atomic-file";
import { exists } from "./app-tree-files";
import { skillsFolder } from "./skills";

/**
 * Skills that come with Vantor. They teach an agent to use the shared documents and the memory
 * without reading more than it needs. A user's changes to them stay; a deleted one comes back.
 */
const SEED_SKILLS = {
  "vantor-orient": `---
name: vantor-orient
description: Load the structure of a project and its earlier work cheaply before planning or editing.
---

# Orient yourself in a project

The app files root is the path that the prompt lists as "Vantor files". \`<project>\` is the project's name there.

1. Read \`blueprints/<project>.md\` under the app files root. It says what the project does and where things live. The part between the \`vantor:map\` markers is made from the folder tree.
2. Call \`memory_recent\` for this project, if that tool is there, and skim the titles only.
3. Open the newest file in \`handoff/<project>/\` and read its follow-up section. Leave older ones alone. When the folder is empty, the handoffs are archived: call \`memory_get\` with the path of the newest handoff that \`memory_recent\` lists.
4. When the user names a feature, run one \`memory_search\` for it, bounded to this project.
5. Only now open source files, those first that the steps above point to.

Stop as soon as you know enough to act. Say in two sentences what you found, then go on with the task.
`,
  "vantor-continue": `---
name: vantor-continue
description: Resume earlier work from the newest handoff and the active plan without deciding everything again.
---

# Continue earlier work

The app files root is the path that the prompt lists as "Vantor files". \`<project>\` is the project's name there.

1. Read the newest file in \`handoff/<project>/\`. Its last \`## iN\` section is the latest state. When the folder is empty, the handoffs are archived: call \`memory_recent\` for this project, with more \`hours\` if it lists none, and \`memory_get\` with the path of the newest handoff.
2. Read the plan of this project that the prompt names: one in \`plans/in_progress/\` before one in \`plans/in_queue/\`.
3. Take over what the handoff and the plan have settled. Reopen a decision only when the code now contradicts it, and say so.
4. If something is unclear, follow it with one \`memory_relationships\` or \`memory_search\` call instead of reading whole documents.
5. Tell the user briefly what was done and what comes next, then do the next step.

Don't move or rename plan files: Vantor does that.
`,
  "vantor-closeout": `---
name: vantor-closeout
description: Finish a task by leaving a handoff that the next chat can start from.
---

# Close out a task

The app files root is the path that the prompt lists as "Vantor files". \`<project>\` is the project's name there.

1. Write the handoff to \`handoff/<project>/<UTC>.md\`, with the current time in place of \`<UTC>\`. Within one chat keep to one file: append a section \`## i2\`, \`## i3\` and so on. If that file is gone, Vantor has archived it: begin a new one.
2. Keep each section short: what changed and where, decisions with their reasons, how it was verified, and the follow-up that is left.
3. If you learned something durable about the project, correct \`blueprints/<project>.md\`. Keep its \`project:\` front-matter key, and don't edit between the \`vantor:map\` markers.
4. Leave plan files where they are. Vantor moves them when the turn ends.

Write no secrets and no long code into these documents: name the file and the function instead.
`,
};

/** Answers the files that it wrote. */
export async function seedVantorSkills(userDataRoot: string): Promise<string[]> {
  const written: string[] = [];
  // The key becomes the folder's name, and discoverComposerSkills takes a skill's name from there,
  // not from the front matter. Keep the `name:` line in the text equal to the key.
  for (const [name, text] of Object.entries(SEED_SKILLS)) {
    const path = join(skillsFolder(userDataRoot), name, "SKILL.md");
    // Existence alone decides; the content is not compared. That keeps a user's edits, and it also
    // means that a changed text in SEED_SKILLS reaches just those who lack the file.
    if (await exists(path)) continue;
    // Writes go one after another. If one fails, the call rejects and later skills are not tried;
    // those already written stay, and the next call skips them.
    await writeAtomicFile(path, text);
    written.push(path);
  }
  // Empty when nothing was missing. With one of three files deleted, it holds that one path.
  return written;
}
