/*
 * Checks how shells are started, first as plain data and then with real ones. The table runs
 * integrationLaunch on small changes to one shared input, with made-up script paths, and compares
 * arguments and environment. The later tests write real prompt scripts, start shells with them and
 * read what they print. These use one temporary folder as the home, so the start-up files have to
 * be in it before a shell runs.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, mkdirSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { createPtyAdapter } from "../../base/pseudo-terminal";
import { temporaryFolder } from "../../test/temporary-folder";
import { writePromptScripts } from "./prompt-scripts";
import { integrationLaunch, type LaunchInput, terminalEnvironment } from "./shell-launch";

/**
 * The path for bash is a Windows one so that the WSL row can show it turned into
 * /mnt/c/Temp/p.bash; plain bash gets it unchanged.
 */
const scripts = { bash: "C:\\Temp\\p.bash", sh: "/t/p.sh", zsh: "/t/zsh" };
const input: LaunchInput = {
  executable: "/bin/bash",
  args: [],
  env: {},
  platform: "linux",
  preferences: {
    shellIntegration: true,
    shellIntegrationPowerShell: true,
    shellIntegrationUnix: true,
  },
  terminalName: "bash",
  writeScripts: async () => scripts,
};
const off = { ...input.preferences, shellIntegration: false };

// The columns are the case, what changes in the input, the expected arguments and the expected
// environment. A row without the last expects an empty environment, which proves that nothing was
// added. PowerShell has a pattern because its script is encoded.
test.each<[string, Partial<LaunchInput>, string[] | RegExp, object?]>([
  ["bash", { args: ["-l"] }, ["--rcfile", scripts.bash, "-i"]],
  ["bash with arguments of its own", { args: ["-l", "-i"] }, ["-l", "-i"]],
  ["bash without integration", { args: ["-l"], preferences: off }, ["-l"]],
  ["bash without scripts", { args: ["-l"], writeScripts: async () => undefined }, ["-l"]],
  ["zsh", { executable: "/bin/zsh", args: ["-l"] }, ["-l"], { ZDOTDIR: scripts.zsh }],
  ["zsh with a folder", { executable: "/bin/zsh", env: { ZDOTDIR: "/z" } }, [], { ZDOTDIR: "/z" }],
  ["sh", { executable: "/bin/sh", args: ["-l"] }, ["-l"], { ENV: scripts.sh }],
  [
    "sh with a file of the user's",
    { executable: "/bin/sh", env: { ENV: "/u" } },
    [],
    { ENV: scripts.sh, VANTOR_ORIGINAL_ENV: "/u" },
  ],
  ["fish", { executable: "/usr/bin/fish", args: ["-l"] }, ["-l"]],
  ["PowerShell elsewhere", { executable: "/bin/pwsh", args: ["-NoLogo"] }, ["-NoLogo"]],
  [
    "PowerShell",
    { executable: "C:\\PowerShell\\PWSH.EXE", platform: "win32", args: ["-NoLogo"] },
    /^-NoLogo -NoExit -EncodedCommand [\w+/]+=*$/,
  ],
  [
    "WSL",
    { executable: "wsl.exe", platform: "win32", args: ["-d", "Debian"], terminalName: " \n" },
    ["-d", "Debian", "-e", "bash", "--rcfile", "/mnt/c/Temp/p.bash", "-il"],
    {
      COLORTERM: "truecolor",
      VANTOR_TERMINAL_NAME: "Terminal",
      WSLENV: "COLORTERM/u:VANTOR_TERMINAL_NAME/u",
    },
  ],
  [
    "WSL without integration",
    {
      executable: "wsl.exe",
      platform: "win32",
      env: { WSLENV: "A:colorterm/u", COLORTERM: "x" },
      preferences: off,
    },
    [],
    {
      COLORTERM: "x",
      VANTOR_TERMINAL_NAME: "bash",
      WSLENV: "A:colorterm/u:VANTOR_TERMINAL_NAME/u",
    },
  ],
])("%s starts as it should", async (_case, change, args, env = {}) => {
  const launch = await integrationLaunch({ ...input, ...change });
  if (args instanceof RegExp) expect(launch.args.join(" ")).toMatch(args);
  else expect(launch.args).toEqual(args);
  expect(launch.env).toEqual(env);
});

test("shells learn nothing of Vantor's own affairs", () => {
  const parent = { PATH: "/bin", TERM: "dumb", TERM_PROGRAM: "x", VANTOR_TOKEN: "secret" };
  expect(terminalEnvironment(parent)).toEqual({
    PATH: "/bin",
    TERM: "xterm-256color",
    COLORTERM: "truecolor",
  });
  // COLORTERM is a mere default that an inherited value replaces, while TERM is set whatever the
  // parent has.
  expect(terminalEnvironment({ COLORTERM: "24bit" }).COLORTERM).toBe("24bit");
});

const home = temporaryFolder(afterAll);

test("a folder that others can write to gets no scripts", async () => {
  const [real, link, open] = ["real", "link", "open"].map((name) => join(home, name)) as [
    string,
    string,
    string,
  ];
  // A link is refused even though it leads to a real folder. A folder open to everyone is
  // accepted, but has to end up with mode 0o700.
  mkdirSync(real);
  symlinkSync(real, link);
  expect(await writePromptScripts(link)).toBeUndefined();
  mkdirSync(open);
  chmodSync(open, 0o777);
  expect(await writePromptScripts(open)).toBeDefined();
  expect(statSync(open).mode & 0o777).toBe(0o700);
});

/** Each of the user's files leaves a trace; bash's is one of those that broke prompts before. */
const userFiles = {
  ".bashrc": `PROMPT_COMMAND='last=$?;'; hello=bashrc`,
  ".zshenv": "hello=zshenv; last=; unset ZDOTDIR; set -u",
  ".zprofile": "hello=$hello+zprofile",
  ".zshrc": "hello=$hello+zshrc",
  ".env": "hello=env; last=; set -u",
};
// The zsh files append to hello, so "zshenv+zprofile+zshrc" proves that all three ran, in that
// order. Where set -u is used, last is set to nothing first, or the echo of $last at the end would
// fail.
for (const [name, text] of Object.entries(userFiles)) writeFileSync(join(home, name), text);
const folder = join(home, "scripts");

const isInstalled = (shell: string) => {
  try {
    return execFileSync("which", [shell]).length > 0;
  } catch {
    return false;
  }
};

test("bash gets its prompt also when nothing that isn't set may be used", async () => {
  const made = await writePromptScripts(folder);
  const script = `. ${made?.bash}; echo "$PROMPT_COMMAND"`;
  // The environment holds just these two variables, so PROMPT_COMMAND is not inherited. With -u,
  // reading it without a default is an error in bash.
  const said = execFileSync("bash", ["-uc", script], {
    env: { PATH: process.env.PATH, HOME: folder },
    encoding: "utf8",
    stdio: ["ignore", "pipe", "inherit"],
  });
  expect(said).toMatch(/_prompt\n$/);
});

test.each([
  ["bash", "bashrc", { last: "1" }],
  ["zsh", "zshenv+zprofile+zshrc", {}],
  ["sh", "env", { keepsMark: true }],
])("the prompt of %s shows where one is and how it went", async (shell, hello, expected) => {
  // A shell that is missing on this machine passes untested.
  if (!isInstalled(shell)) return;
  const { last = "", keepsMark = false } = expected as { last?: string; keepsMark?: boolean };
  const launch = await integrationLaunch({
    ...input,
    executable: `/bin/${shell}`,
    args: ["-l"],
    env: terminalEnvironment({ PATH: process.env.PATH, HOME: home, ENV: join(home, ".env") }),
    writeScripts: () => writePromptScripts(folder),
  });
  const terminal = createPtyAdapter().open({
    file: `/bin/${shell}`,
    cwd: "/tmp",
    cols: 200,
    rows: 30,
    ...launch,
  });
  let shown = "";
  terminal.onData((text) => {
    shown += text;
  });
  // Matches the folder in yellow, then the prompt sign in the given colour: 32 is green, for
  // success, and 31 red, for failure.
  const mark = (colour: number) =>
    new RegExp(`\\x1b\\[33m/tmp .*\\x1b\\[${colour}m[$#%]\\x1b\\[0m `);
  const prompt = async (colour: number) => {
    await expect.poll(() => shown).toMatch(mark(colour));
    // Emptied so that the next wait can't be met by the prompt just seen.
    shown = "";
  };
  await prompt(32);
  terminal.write("false\r");
  await prompt(keepsMark ? 32 : 31);
  terminal.write('echo "<$hello:$last:$?>"\r');
  // The terminal also echoes the typed command, but with the variable names still in it, so only
  // the shell's answer can match. For bash that is <bashrc:1:1>: its PROMPT_COMMAND saved the 1 of
  // false in last, and drawing the prompt left $? as it was.
  await expect.poll(() => shown).toContain(`<${hello}:${last}:1>`);
  terminal.close();
});
