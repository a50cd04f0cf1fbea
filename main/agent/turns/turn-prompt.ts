import type { AgentMode } from "../../../common/agent-status";
import type { WorkspaceRoot } from "./peer-projects";

// What agents are told at every turn. Each line of the finished prompt ends with a line feed.

const MODE_LINES: Record<AgentMode, string> = {
  plan: "Plan mode: read-only. Do not edit files or run mutating commands.",
  ask: "Ask mode: read-only. Do not edit files or run mutating commands.",
  execute: "Execute mode: carry out the requested work and validate the result.",
};

const QUESTION_GUIDANCE = [
  "If the prompt needs decisions or options before you act, ask only when multiple plausible paths exist or required information cannot be inferred. Do not ask a multiple-choice question with only one meaningful answer, and do not ask confirmation theater such as whether to continue with the only available option. When supplying choices, provide at least two materially different options. Do not add an Other choice; Vantor always offers a free-form answer. Do not use questions for Broker or Policy approvals. Ask via a fenced vantor-questions JSON block so Vantor can render choice cards:",
  "```vantor-questions",
  '{"questions":[{"id":"q1","prompt":"…","type":"single_choice","choices":[{"label":"A","value":"a"},{"label":"B","value":"b"}]}]}',
  "```",
  "Types: single_choice, multiple_choice, confirmation, free_form.",
].join("\n");

const GIT_GUIDANCE =
  "Local Git: when the Vantor tools git_status, git_log, git_show and git_diff are available, use them (read-only) to inspect commits and changes. If a commit or repository cannot be read, report the error; never infer commit contents from other files.";

const MOVE_GUIDANCE =
  "Renaming or moving a file: when the Vantor tool workspace_move_file is available, use it. Do not run mv and do not copy a file then delete the original.";

const EXTERNAL_WRITE_GUIDANCE =
  "Creating a new file outside the project (a handoff, a report, an export): when the Vantor tool workspace_write_external_file is available, use it with an absolute or ~/ path. It asks the user to approve each file, never overwrites, and returns a code. Only USER_DECLINED means the user said no; any other refusal, and any tool message saying the user refused permission for a path outside the project, means Vantor's scope or policy denied it automatically. Do not retry a refused path or tell the user they declined.";

const CHAT_TITLE_GUIDANCE =
  "Chat naming: At the end of your response, suggest a meaningful 3-4 word chat title as <!--vantor-title: Your Short Title-->. This optional metadata is used by the app; do not rename files.";

const MEMORY_RETRIEVAL_GUIDANCE =
  "Memory retrieval heuristic: use an available Vantor Memory or Workspace Knowledge search when the task materially depends on prior work that is not reliably present in the current conversation or source. Strong signals include requests about previous decisions, earlier plans or handoffs, continuing/resuming work, what changed, why a choice was made, or what was already tried. An explicit request to open or search Memory must use the Memory/Knowledge system and read the requested object when permitted. Do not query Memory merely because a project is open, the task is long, or a common project name appears. Keep retrieval bounded and filtered to the exact open-project identity.";

/** The prompt's head: the rules of the mode, the project, and the user's message. */
export function turnPrompt(
  mode: AgentMode,
  text: string,
  projectPath: string | null,
  requestTitle = true,
): string {
  const guidance = [
    MODE_LINES[mode],
    QUESTION_GUIDANCE,
    ...(projectPath ? [GIT_GUIDANCE] : []),
    ...(projectPath && mode === "execute" ? [MOVE_GUIDANCE, EXTERNAL_WRITE_GUIDANCE] : []),
    ...(requestTitle ? [CHAT_TITLE_GUIDANCE] : []),
    ...(projectPath ? [`Project: ${projectPath}`] : []),
  ];
  return `${guidance.join("\n")}\n${text}`;
}

export function withWorkspaceRoots(prompt: string, roots: readonly WorkspaceRoot[]): string {
  if (roots.length === 0) return prompt;
  const lines = roots.map(
    ({ name, path, execution }) =>
      `- ${name}: ${path} ${execution ? "(execution project)" : "(read-only peer)"}`,
  );
  return withParagraph(prompt, "Authorized workspace roots:", ...lines);
}

export function withKnowledgePaths(prompt: string, paths: readonly string[]): string {
  if (paths.length === 0) return prompt;
  const guidance = prompt.includes("Memory retrieval heuristic:")
    ? []
    : [MEMORY_RETRIEVAL_GUIDANCE];
  return withParagraph(prompt, "Knowledge paths:", ...paths, ...guidance);
}

/** The folder of handoffs, blueprints and plans, and the project's name in it. */
export interface VantorFiles {
  root: string;
  project: string;
  /** The project's own that are queued or in progress, as paths below the root. */
  plans: readonly string[];
  /** Which may only be read. */
  skills: string;
}

export function withVantorFiles(prompt: string, files: VantorFiles | null): string {
  if (!files) return prompt;
  const { root, project, plans, skills } = files;
  return withParagraph(
    prompt,
    `Vantor files: ${root}`,
    `Under that path you can read and write only handoff/${project}/ and blueprints/${project}.md, and read the files in plans/. Write there with the tools that you use for project files; workspace_write_external_file refuses that path.`,
    `Write handoffs as handoff/${project}/<UTC>.md under that path. Blueprint: blueprints/${project}.md. Plans in plans/<status>/ are moved by Vantor; do not move them yourself. For low-token context use the vantor-orient, vantor-continue and vantor-closeout skills: ${skills}/<name>/SKILL.md (read-only).`,
    ...(plans.length > 0 ? [`Plans of this project: ${plans.join(", ")}`] : []),
  );
}

function withParagraph(prompt: string, ...lines: string[]) {
  return `${prompt}\n${lines.join("\n")}\n`;
}
