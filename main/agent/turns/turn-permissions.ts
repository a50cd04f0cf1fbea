/*
 * Translates the security policy into the permissions that each kind of agent understands. The
 * decisions and protected patterns come from requireSecurity on each call, and sharedPlaces and
 * ownData add the folders, so nothing is remembered between turns. The ACP permissions start from
 * deniedClaudePermission and are opened by what is spread over it. Sub-agents are decided apart,
 * by provider, settings and policy, and by the user where these say "ask".
 */
import {
  canonicalExistingOrLexical,
  HOST_PATH_STYLE,
  isInsideRoot,
} from "../../../base/path-containment";
import { visibleUserText } from "../../../common/user-display";
import { approvalText } from "../../security/approval-text";
import { resolveSubagentPolicy, subagentCapability } from "../../security/subagent-policy";
import type { Services } from "../../services";
import { sharedPlaces } from "../documents/vantor-folder";
import type { AgentHostInputs } from "./agent-host-inputs";
import {
  type AcpPolicy,
  type ChatGptPermission,
  deniedClaudePermission,
} from "./provider-permissions";

const SUBAGENT_APPROVAL_MS = 10 * 60 * 1000;

type Permissions = Pick<
  AgentHostInputs,
  | "chatgptPermission"
  | "openaiApiPermission"
  | "claudePermission"
  | "cursorPermission"
  | "authorizeSubagents"
>;

/** What the security policy lets agents do, read afresh for every turn. */
export function createTurnPermissions(services: Services): Permissions {
  const { approvals, requireSecurity, settings, terminalProfiles, userDataRoot } = services;

  /** Where the policy says "ask", the user is asked for the project, and a "no" ends the turn. */
  async function allows(...actions: string[]): Promise<boolean[]> {
    // The answers come in the order of the actions, and callers take them apart by position.
    const decisions = actions.map((action) => requireSecurity().decision(action));
    return (await Promise.all(decisions)).map((decision) => decision !== "block");
  }

  async function safeguard(): Promise<Pick<AcpPolicy, "safeguardEnabled" | "safeguardPatterns">> {
    // The organization's patterns are added to the user's own, so neither list replaces the other.
    const { enabled, patterns, organizationPatterns } = (await requireSecurity().policy())
      .safeguard;
    return { safeguardEnabled: enabled, safeguardPatterns: [...patterns, ...organizationPatterns] };
  }

  /**
   * Vantor's own data, where the project holds them, as the user's home folder does. They are denied
   * only there, since agents that speak ACP lose their shell as soon as any folder is.
   */
  function ownData(projectPath: string): string[] {
    // Resolved first, since a link on the way could hide that the data lie in the project. For
    // data in /home/me/.config/data, the project /home/me gets that folder and /home/me/app gets
    // an empty list.
    const data = canonicalExistingOrLexical(userDataRoot, HOST_PATH_STYLE);
    return isInsideRoot(projectPath, data, HOST_PATH_STYLE) ? [data] : [];
  }

  // Writing counts only together with reading: with reading blocked and writing allowed, both
  // flags are false.
  async function codexPermission(projectPath: string): Promise<ChatGptPermission> {
    const [read = false, write = false] = await allows("filesystem.read", "filesystem.write");
    return {
      readAllowed: read,
      writeAllowed: read && write,
      extraRoots: sharedPlaces(userDataRoot, projectPath).own,
      deniedWriteRoots: ownData(projectPath),
      protectedPatterns: await requireSecurity().protectedPatterns(),
    };
  }

  function acpRoots(
    projectPath: string,
  ): Pick<AcpPolicy, "readableRoots" | "writableRoots" | "deniedWriteRoots" | "holdsOwnData"> {
    const { own, readable } = sharedPlaces(userDataRoot, projectPath);
    // The project's own documents can be written, the other shared places only read. An own
    // document may lie inside a denied root, so both lists have to be passed on together.
    const writableRoots = [projectPath, ...own];
    const deniedWriteRoots = ownData(projectPath);
    return {
      readableRoots: [...writableRoots, ...readable],
      writableRoots,
      deniedWriteRoots,
      holdsOwnData: deniedWriteRoots.length > 0,
    };
  }

  return {
    chatgptPermission: codexPermission,
    openaiApiPermission: codexPermission,

    async claudePermission(projectPath) {
      if (projectPath === null) return deniedClaudePermission();
      const [[read = false, write = false], known] = await Promise.all([
        allows("filesystem.read", "filesystem.write"),
        safeguard(),
      ]);
      // The order matters: later spreads and fields override the denied defaults, and what none of
      // them sets stays denied.
      return {
        ...deniedClaudePermission(),
        ...known,
        ...acpRoots(projectPath),
        readAllowed: read,
        editAllowed: read && write,
      };
    },

    async cursorPermission(projectPath) {
      const [[read = false, write = false], shell, known, terminals] = await Promise.all([
        allows("filesystem.read", "filesystem.write"),
        requireSecurity().decision("shell.restart"),
        safeguard(),
        terminalProfiles(),
      ]);
      // Without a project no folders are added, as spreading false adds nothing, and the roots of
      // the denied default remain.
      return {
        ...deniedClaudePermission(),
        ...known,
        ...(projectPath !== null && acpRoots(projectPath)),
        readAllowed: read,
        editAllowed: write,
        terminalPolicy: terminals.defaultAgentPolicy,
        shellBlocked: shell === "block",
      };
    },

    /** Only a provider that keeps to a "no" may start sub-agents, and only when nothing forbids it. */
    async authorizeSubagents({ providerId, conversationId, text, signal }) {
      // Settled before anything is loaded, so a provider that can't hold to an answer never causes
      // a question.
      const { supported, denyEnforced, ask, label } = subagentCapability(providerId);
      if (!supported || !denyEnforced || ask !== "per_job") return false;
      const [{ subagentPolicy }, decision] = await Promise.all([
        settings.load(),
        requireSecurity().decision("agent.subagent_spawn"),
      ]);
      const policy = resolveSubagentPolicy(subagentPolicy, decision);
      // Only "ask" goes on to the user; any other policy is final here.
      if (policy !== "ask") return policy === "allow";
      const outcome = await approvals.request(
        {
          // Without a job the answer can't count for more than this turn.
          jobId: "",
          conversationId,
          capability: "agent.subagent_spawn",
          connection: "",
          actionClass: "agent.subagent",
          ...approvalText(`${label} may start sub-agents for: ${visibleUserText(text)}`),
        },
        SUBAGENT_APPROVAL_MS,
        signal,
        false,
      );
      // Whatever else the request ends with counts as a no.
      return outcome === "allow";
    },
  };
}
