import { mkdir, readdir, rm, writeFile } from "node:fs/promises";
import { devNull } from "node:os";
import { join } from "node:path";
import { scrubbedEnvironment } from "../../../base/executables";

/** How the agent signs in, which also decides where it keeps its files. */
export type CodexLogin = "chatgpt" | "api-key";

const DISABLED_FEATURES = [
  "apps",
  "remote_plugin",
  "hooks",
  "shell_tool",
  "multi_agent",
  "skill_mcp_dependency_install",
  "goals",
  "memories",
];

/**
 * Tools that read and write pictures anywhere on the disk. Not every Codex knows the names, and it
 * refuses to start with an argument that it doesn't know: they stand in the configuration alone.
 */
export const PICTURE_FEATURES = ["view_image", "image_generation"];

/** A program's arguments win over its configuration: sub-agents must not be forbidden here. */
export function appServerArgs({ subagentsCapable }: { subagentsCapable: boolean }): string[] {
  const disabled = DISABLED_FEATURES.filter(
    (feature) => !subagentsCapable || feature !== "multi_agent",
  );
  return ["app-server", ...disabled.flatMap((feature) => ["--disable", feature])];
}

export function codexHome(userDataRoot: string, login: CodexLogin): string {
  return join(userDataRoot, login === "chatgpt" ? "codex-home" : "codex-api-home");
}

/** In which Codex writes down all that is said, and keeps the pictures that it was asked for. */
const RECORDS = /^(?:(?:archived_)?sessions|generated_images)$|\.sqlite/;

/**
 * Makes the folder in which Codex keeps its files, apart from the user's own. With a ChatGPT account
 * it stays, and with it the sign-in; with an API key each start begins anew.
 */
export async function prepareCodexHome(home: string, login: CodexLogin): Promise<void> {
  await leaveCodexHome(home, login);
  await mkdir(home, { recursive: true, mode: 0o700 });
  // No thread outlives its Codex, and chats that the user has deleted would stay there for ever.
  const records = (await readdir(home)).filter((name) => RECORDS.test(name));
  await Promise.all(records.map((name) => removeWhole(join(home, name))));
  await writeFile(join(home, "config.toml"), codexConfig(login), { mode: 0o600 });
}

/** After the end of Codex. */
export async function leaveCodexHome(home: string, login: CodexLogin): Promise<void> {
  if (login === "api-key") await removeWhole(home);
}

async function removeWhole(path: string): Promise<void> {
  // Codex may still be writing its last words.
  await rm(path, { recursive: true, force: true, maxRetries: 5 });
}

/** Should Codex have written the key down after all. */
export async function removeCredential(home: string): Promise<void> {
  await rm(join(home, "auth.json"), { force: true });
}

const PASSED_ON = ["TMPDIR", "LANG", "USER", "LOGNAME"];

export function codexEnvironment(
  home: string,
  parent: NodeJS.ProcessEnv = process.env,
): Record<string, string> {
  const passedOn = PASSED_ON.flatMap((name) => {
    const value = parent[name];
    return value && !value.includes("\0") ? [[name, value]] : [];
  });
  return {
    ...scrubbedEnvironment(parent),
    ...Object.fromEntries(passedOn),
    CODEX_HOME: home,
    // In every mode it asks git by itself what has changed, and git would run the programs that the
    // project's settings name. Its work needs none of that.
    GIT_DIR: devNull,
  };
}

function codexConfig(login: CodexLogin): string {
  // A key stays in Codex's memory.
  const account =
    login === "chatgpt"
      ? 'forced_login_method = "chatgpt"'
      : 'cli_auth_credentials_store = "ephemeral"';
  return `# Vantor managed Codex home. Regenerated when the ChatGPT session starts.
# This is not the user Codex home. Signing out here does not log out ChatGPT desktop.
${account}
approval_policy = "on-request"
sandbox_mode = "read-only"
notify = []
web_search = "disabled"
file_opener = "none"
check_for_update_on_startup = false
project_doc_max_bytes = 0
project_doc_fallback_filenames = []
agents.enabled = false

[analytics]
enabled = false

[features]
apps = false
remote_plugin = false
hooks = false
memories = false
multi_agent = false
shell_tool = false
skill_mcp_dependency_install = false
goals = false
shell_snapshot = false
${PICTURE_FEATURES.map((feature) => `${feature} = false`).join("\n")}

[apps._default]
enabled = false
open_world_enabled = false
destructive_enabled = false

[shell_environment_policy]
inherit = "none"
experimental_use_profile = false

[computer_use.windows]
always_allowed_app_ids = []
`;
}
