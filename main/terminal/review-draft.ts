/*
 * Turns the output of a terminal into prompt text for the open conversation, provided that both
 * belong to the same project and that read access is granted. The terminal, the workspace and the
 * provider are read together first; then come the checks for readiness, for matching projects and
 * for access, in that order. Output reaches terminalReviewText only after it has passed all three.
 * Each refusal is a thrown error whose message tells the user what to do next.
 */
import type { TerminalReviewDraft } from "../../common/terminal";
import type { ProjectAccessRequest, ProjectAccessTarget } from "../projects/project-access";
import { terminalReviewText } from "./review-text";
import type { TerminalReviewSource } from "./terminal-history";

export interface TerminalReviewInput {
  source(): Promise<TerminalReviewSource>;
  /** Where the open conversation works. */
  workspace(): Promise<{ conversationId: string; rootId: string | null; available: boolean }>;
  /** Fails for a project that is not registered. */
  project(id: string): Promise<ProjectAccessTarget>;
  provider(): Promise<string | null>;
  authorize(turn: ProjectAccessRequest, capability: "read"): Promise<boolean>;
  finish(conversationId: string, turnId: number): void;
}

const LONGEST_LABEL = 80;

/**
 * A terminal's output as a prompt for the open conversation. It goes into the chat's composer, and
 * to an agent only when the user sends it.
 */
export async function buildTerminalReviewDraft(
  input: TerminalReviewInput,
): Promise<TerminalReviewDraft> {
  const [{ rootId, name, output }, workspace, provider] = await Promise.all([
    input.source(),
    input.workspace(),
    input.provider(),
  ]);
  if (!workspace.available) throw refusal(UNAVAILABLE);

  const labelOf = async (id: string | null) =>
    id === null
      ? "Home folder"
      : input.project(id).then(
          (project) => projectLabel(project.name),
          () => UNKNOWN_PROJECT,
        );
  // A terminal without a project is refused even if the conversation has none either, so null
  // never counts as a match. The labels serve this message only, and a failed lookup gives a
  // general name so that its own error doesn't hide the mismatch.
  if (rootId === null || rootId !== workspace.rootId) {
    throw refusal(mismatch(await labelOf(rootId), await labelOf(workspace.rootId)));
  }

  const project = await input.project(rootId);
  const { conversationId } = workspace;
  // The same turnId has to go to authorize and to finish. The finally below ends the turn after a
  // refusal or an error too.
  const turn = { conversationId, turnId: Date.now() };
  try {
    const isAllowed = await input.authorize(
      {
        ...turn,
        projectId: project.id,
        projectName: project.name,
        projectPath: project.path,
        providerId: provider ?? "agent",
        mode: "ask",
      },
      "read",
    );
    if (!isAllowed) throw refusal(denied(projectLabel(project.name)));
    return { conversationId, rootId, ...terminalReviewText(output, name) };
  } finally {
    input.finish(conversationId, turn.turnId);
  }
}

const UNKNOWN_PROJECT = "Unknown project";

function projectLabel(name: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is taken out
  const label = name.replace(/[\0-\x1f\x7f]/g, "").trim() || UNKNOWN_PROJECT;
  // A name of 100 characters becomes its first 77 and the ellipsis, 78 in all; one of exactly 80
  // stays whole.
  return label.length > LONGEST_LABEL ? `${label.slice(0, LONGEST_LABEL - 3)}…` : label;
}

const refusal = (text: string) => new Error(`Terminal review: ${text}`);

const UNAVAILABLE =
  "the active conversation is not ready for terminal review. Select a conversation tied to this terminal’s project, or grant project access first.";

const mismatch = (terminal: string, conversation: string) =>
  `project mismatch: This terminal is scoped to “${terminal}”. The active conversation is scoped to “${conversation}”. Switch to a conversation in the terminal’s project, or open a terminal in the conversation’s project.`;

const denied = (project: string) =>
  `project access was denied for “${project}”. Allow read access when prompted, or use a conversation that already has access to this project.`;
