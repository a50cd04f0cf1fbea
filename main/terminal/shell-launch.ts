/*
 * Decides with which arguments and environment a shell starts so that it loads the prompt scripts.
 * terminalEnvironment filters what comes from a parent process; integrationLaunch tells the
 * shell's family by its file name and picks a way to pass the script: a flag for bash, a variable
 * for zsh and sh, an encoded command for PowerShell on Windows. What fits none of the cases falls
 * through to the last return with its arguments unchanged.
 */
import { isOneOf } from "../../common/checks";
import type { TerminalPreferences } from "../../common/terminal-preferences";
import {
  ENCODED_POWERSHELL_PROMPT,
  type PromptScripts,
  writePromptScripts,
} from "./prompt-scripts";

type Environment = Record<string, string>;

export interface ShellLaunch {
  args: string[];
  env: Environment;
}

export interface LaunchInput extends ShellLaunch {
  executable: string;
  platform: NodeJS.Platform;
  preferences: Pick<
    TerminalPreferences,
    "shellIntegration" | "shellIntegrationPowerShell" | "shellIntegrationUnix"
  >;
  terminalName: string;
  writeScripts?(): Promise<PromptScripts | undefined>;
}

const FAMILIES = ["powershell", "bash", "sh", "zsh", "wsl"] as const;
type ShellFamily = (typeof FAMILIES)[number] | "other";

/** What speaks of the terminal that Vantor itself was started from. */
const FOREIGN_VARIABLES = ["TERM_PROGRAM", "TERM_PROGRAM_VERSION", "TERM_SESSION_ID"];

/** What shells inherit: all but Vantor's own affairs. */
export function terminalEnvironment(parent: NodeJS.ProcessEnv): Environment {
  const inherited = Object.entries(parent).filter(
    (entry): entry is [string, string] =>
      entry[1] !== undefined &&
      !entry[0].startsWith("VANTOR_") &&
      !FOREIGN_VARIABLES.includes(entry[0]),
  );
  return { COLORTERM: "truecolor", ...Object.fromEntries(inherited), TERM: "xterm-256color" };
}

/**
 * How a shell starts so that its prompt is Vantor's. A profile whose arguments are not the plain
 * ones starts exactly as it stands.
 */
export async function integrationLaunch(input: LaunchInput): Promise<ShellLaunch> {
  const { args, platform, preferences, writeScripts = writePromptScripts } = input;
  const family = classifyShell(input.executable);
  const isWsl = family === "wsl" && platform === "win32";
  // Either way this is a new object, so setting ZDOTDIR or ENV below leaves the caller's
  // environment alone.
  const env = isWsl ? wslEnvironment(input.env, input.terminalName) : { ...input.env };
  if (!preferences.shellIntegration) return { args: [...args], env };

  // Without scripts the Unix shells start plainly; PowerShell doesn't need them, as its prompt is
  // passed in the arguments.
  const scripts = await writeScripts();
  const isPlain = (...forms: string[]) =>
    args.length === 0 || (args.length === 1 && isOneOf(args[0], forms));
  if (family === "powershell") {
    const applies = preferences.shellIntegrationPowerShell && platform === "win32";
    if (applies && isPlain("-NoLogo")) {
      return { args: ["-NoLogo", "-NoExit", "-EncodedCommand", ENCODED_POWERSHELL_PROMPT], env };
    }
  } else if (scripts && preferences.shellIntegrationUnix) {
    if (family === "bash" && isPlain("-l", "--login")) {
      // The login flag is dropped because bash reads the file named by --rcfile when it is
      // interactive and not a login shell.
      return { args: ["--rcfile", scripts.bash, "-i"], env };
    }
    // A ZDOTDIR that is already set wins, and zsh then starts without the scripts.
    if (family === "zsh" && isPlain("-l")) env.ZDOTDIR ??= scripts.zsh;
    if (family === "sh" && isPlain("-l")) {
      // Keeps the user's own ENV file under another name before it is replaced. The second check
      // stops the script's own path from being saved as the user's.
      if (env.ENV !== undefined && env.ENV !== scripts.sh) env.VANTOR_ORIGINAL_ENV = env.ENV;
      env.ENV = scripts.sh;
    }
    if (isWsl && (args.length === 0 || namesDistribution(args))) {
      const script = windowsPathToWsl(scripts.bash);
      return { args: [...args, "-e", "bash", "--rcfile", script, "-il"], env };
    }
  }
  return { args: [...args], env };
}

function classifyShell(executable: string): ShellFamily {
  // Both kinds of slash count on every platform: "C:\PowerShell\PWSH.EXE" becomes "pwsh.exe", then
  // "pwsh" and at last "powershell".
  const name = executable.replace(/^.*[\\/]/, "").toLowerCase();
  const family = name.replace(/\.exe$/, "").replace(/^pwsh$/, "powershell");
  return FAMILIES.find((each) => each === family) ?? "other";
}

/** Only what is named in WSLENV reaches the other side. */
function wslEnvironment(env: Environment, terminalName: string): Environment {
  const entries = (env.WSLENV ?? "").split(":").filter(Boolean);
  for (const entry of ["COLORTERM/u", "VANTOR_TERMINAL_NAME/u"]) {
    // Case doesn't count: with "A:colorterm/u" only the terminal's name is added.
    const isThere = entries.some((each) => each.toLowerCase() === entry.toLowerCase());
    if (!isThere) entries.push(entry);
  }
  // The order matters: a COLORTERM in env replaces the default, while the name and the extended
  // WSLENV replace what env has.
  return {
    COLORTERM: "truecolor",
    ...env,
    VANTOR_TERMINAL_NAME: terminalIdentity(terminalName),
    WSLENV: entries.join(":"),
  };
}

function terminalIdentity(name: string) {
  // A name of nothing but spaces and line breaks, such as " \n", becomes "Terminal".
  return (name.replace(/[\r\n\0]/g, " ").trim() || "Terminal").slice(0, 80);
}

function namesDistribution(args: readonly string[]) {
  return args.length === 2 && args[0] === "-d" && /^[^ "']+$/.test(args[1] ?? "");
}

function windowsPathToWsl(path: string): string {
  const slashed = path.replaceAll("\\", "/");
  // "C:\Temp\p.bash" becomes "C:/Temp/p.bash" and then "/mnt/c/Temp/p.bash". A path without a
  // drive letter only has its slashes turned.
  return slashed.replace(/^([a-z]):\//i, (_start, drive: string) => `/mnt/${drive.toLowerCase()}/`);
}
