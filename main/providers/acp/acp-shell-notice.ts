import type { AcpPolicy } from "../../agent/turns/provider-permissions";

/** Why the agent may run no shell command; empty when it may. */
export function cursorShellRefusals(policy: AcpPolicy): string[] {
  const { terminalPolicy, safeguardEnabled, shellBlocked } = policy;
  const { deniedWriteRoots = [], holdsOwnData } = policy;
  const setting = terminalPolicy === "block" ? "Block" : "Ask";
  const reasons: [applies: boolean, reason: string][] = [
    [
      terminalPolicy !== "allow",
      `the Terminal agent policy is ${setting}, which Vantor does not offer an approval card for in Cursor`,
    ],
    [safeguardEnabled, "Dozo Zodod is on and cannot inspect what a shell command touches"],
    [shellBlocked, "shell execution is blocked by the security policy"],
    [
      deniedWriteRoots.length > 0,
      holdsOwnData
        ? "Vantor's own data lie in the project folder"
        : "read-only knowledge folders are attached to this turn",
    ],
  ];
  return reasons.flatMap(([applies, reason]) => (applies ? [reason] : []));
}

/** Tells the agent so before it tries. Null when it may run commands. */
export function cursorShellNotice(policy: AcpPolicy): string | null {
  const reasons = cursorShellRefusals(policy);
  if (reasons.length === 0) return null;
  return [
    `Vantor notice: shell commands (mv, git, rm, npm and so on) are refused in this session because ${reasons.join("; and ")}.`,
    "Retrying a refused command will not help. Do not run shell commands.",
    "To rename or move a file use the Vantor tool workspace_move_file (never copy then delete);",
    "for local Git history use git_status, git_log, git_show and git_diff;",
    "otherwise use your file edit tools or the Vantor workspace tools.",
    "If a shell command is truly required, tell the user which setting above blocks it and that changing it is their decision.",
  ].join(" ");
}
