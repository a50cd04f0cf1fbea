import { CLAUDE_ACP_PINNED_VERSION } from "../acp/claude-adapter";

/** Where a tool's latest version is told. */
export type VersionSource =
  | { npm: string }
  | { github: string }
  /** The newest release with long support. */
  | { node: true };

export interface ToolDefinition {
  id: string;
  name: string;
  /** In the order in which they are looked for. */
  commands: readonly string[];
  latest?: VersionSource;
  /** The one version that Vantor can use: a later one is no update. */
  pinned?: string;
  /** What makes it update itself. */
  updater?: readonly string[];
  note?: string;
  /** How to install it, by its makers. */
  docsUrl: string;
}

const NO_ENDPOINT = "No verified public version endpoint.";
const PACKAGES = "https://www.npmjs.com/package";
const CLAUDE_ACP = "@agentclientprotocol/claude-agent-acp";
const CODEX_ACP = "@agentclientprotocol/codex-acp";

/** The only commands that the inventory ever runs. */
export const TOOL_DEFINITIONS: readonly ToolDefinition[] = [
  {
    id: "claude",
    name: "Claude Code",
    commands: ["claude"],
    latest: { npm: "@anthropic-ai/claude-code" },
    updater: ["update"],
    docsUrl: "https://code.claude.com/docs/en/setup",
  },
  {
    id: "codex",
    name: "Codex CLI",
    commands: ["codex"],
    latest: { npm: "@openai/codex" },
    updater: ["update"],
    docsUrl: "https://github.com/openai/codex",
  },
  {
    id: "cursor",
    name: "Cursor Agent CLI",
    commands: ["cursor-agent", "agent"],
    note: NO_ENDPOINT,
    docsUrl: "https://cursor.com/docs/cli/overview",
  },
  {
    id: "muse",
    name: "Muse Code",
    commands: ["muse"],
    note: NO_ENDPOINT,
    docsUrl: "https://ai.meta.com/",
  },
  {
    id: "aws",
    name: "AWS CLI",
    commands: ["aws"],
    latest: { github: "aws/aws-cli" },
    docsUrl: "https://docs.aws.amazon.com/cli/latest/userguide/getting-started-install.html",
  },
  {
    id: "copilot",
    name: "GitHub Copilot CLI",
    commands: ["copilot"],
    latest: { npm: "@github/copilot" },
    docsUrl: "https://docs.github.com/copilot",
  },
  {
    id: "acp-claude",
    name: "Claude ACP adapter",
    commands: ["claude-agent-acp"],
    latest: { npm: CLAUDE_ACP },
    pinned: CLAUDE_ACP_PINNED_VERSION,
    docsUrl: `${PACKAGES}/${CLAUDE_ACP}`,
  },
  {
    id: "acp-codex",
    name: "Codex ACP adapter",
    commands: ["codex-acp"],
    latest: { npm: CODEX_ACP },
    docsUrl: `${PACKAGES}/${CODEX_ACP}`,
  },
  {
    id: "git",
    name: "Git",
    commands: ["git"],
    latest: { github: "git/git" },
    docsUrl: "https://git-scm.com/downloads",
  },
  {
    id: "rg",
    name: "ripgrep",
    commands: ["rg"],
    docsUrl: "https://github.com/BurntSushi/ripgrep/releases",
  },
  {
    id: "node",
    name: "Node.js",
    commands: ["node"],
    latest: { node: true },
    docsUrl: "https://nodejs.org",
  },
  { id: "npm", name: "npm", commands: ["npm"], docsUrl: `${PACKAGES}/npm` },
];
