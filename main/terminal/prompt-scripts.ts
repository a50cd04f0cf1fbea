import { chmod, lstat, mkdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  appliesPosixModes,
  PRIVATE_DIRECTORY_MODE,
  readTextIfPresent,
  writeAtomicFile,
} from "../../base/atomic-file";

/** Where the shells find their scripts. */
export interface PromptScripts {
  bash: string;
  sh: string;
  /** The folder that holds zsh's start-up file. */
  zsh: string;
}

const COMMENT = "# Sources the user's own start-up file and never writes it.";

/** Empty when it isn't set, also after the `set -u` of somebody's start-up file. */
const ifSet = (variable: string) => `\${${variable}-}`;

/**
 * Somebody else's prompt command may come in between, end with a ";" and need the last status too:
 * so that is kept first and handed on, and each command has a line of its own.
 */
const bashPrompt = (
  name: string,
) => String.raw`__vantor_keep_status() { __vantor_status=$?; return $__vantor_status; }
${name}() {
  if [ "$__vantor_status" = 0 ]; then __vantor_mark='\[\e[32m\]'; else __vantor_mark='\[\e[31m\]'; fi
  PS1='\[\e[36m\]\u\[\e[90m\]@\[\e[36m\]\h \[\e[33m\]\w \[\e[0m\]'"$__vantor_mark"'\$\[\e[0m\] '
}
PROMPT_COMMAND="__vantor_keep_status
${ifSet("PROMPT_COMMAND")}
${name}"
`;

const BASH = `${COMMENT}
if [ -r "$HOME/.bashrc" ]; then . "$HOME/.bashrc"; fi
${bashPrompt("__vantor_prompt")}`;

const SH = String.raw`${COMMENT}
if [ -n "${ifSet("VANTOR_ORIGINAL_ENV")}" ] && [ -r "$VANTOR_ORIGINAL_ENV" ]; then . "$VANTOR_ORIGINAL_ENV"; fi
if [ -n "${ifSet("BASH_VERSION")}" ]; then
${bashPrompt("__vantor_sh_prompt")}else
__vantor_cyan=$(printf '\033[36m')
__vantor_dim=$(printf '\033[90m')
__vantor_yellow=$(printf '\033[33m')
__vantor_green=$(printf '\033[32m')
__vantor_reset=$(printf '\033[0m')
__vantor_user=${ifSet("USER")}
[ -n "$__vantor_user" ] || __vantor_user=$(id -un)
__vantor_host=$(hostname -s 2>/dev/null || hostname)
PS1="$__vantor_cyan$__vantor_user$__vantor_dim@$__vantor_cyan$__vantor_host $__vantor_yellow\$PWD $__vantor_green\$$__vantor_reset "
unset __vantor_cyan __vantor_dim __vantor_yellow __vantor_green __vantor_reset __vantor_user __vantor_host
fi
`;

/** Zsh reads it in place of all files of the user, the first of which may name a folder for the others. */
const ZSH = String.raw`${COMMENT}
[[ $HISTFILE == "$ZDOTDIR"/* ]] && HISTFILE=$HOME/.zsh_history
ZDOTDIR=$HOME
[[ -r $HOME/.zshenv ]] && . "$HOME/.zshenv"
[[ -v ZDOTDIR ]] || ZDOTDIR=$HOME
[[ -o login && -r $ZDOTDIR/.zprofile ]] && . "$ZDOTDIR/.zprofile"
[[ -r $ZDOTDIR/.zshrc ]] && . "$ZDOTDIR/.zshrc"
[[ $ZDOTDIR == "$HOME" ]] && unset ZDOTDIR
vantor_precmd() {
  if [[ $? == 0 ]]; then local mark=$'%{\e[32m%}'; else local mark=$'%{\e[31m%}'; fi
  PS1=$'%{\e[36m%}%n%{\e[90m%}@%{\e[36m%}%m %{\e[33m%}%~ %{\e[0m%}'$mark$'%#%{\e[0m%} '
}
precmd_functions+=(vantor_precmd)
`;

const POWERSHELL = `$e = [char]27
function global:prompt {
  $ok = $?
  $code = $global:LASTEXITCODE
  $user = if ($env:USERNAME) { $env:USERNAME } else { 'user' }
  $computer = if ($env:COMPUTERNAME) { $env:COMPUTERNAME } else { 'host' }
  $path = (Get-Location).Path
  $mark = if ($ok) { "$e[32m" } else { "$e[31m" }
  $global:LASTEXITCODE = $code
  "$e[36m$user$e[90m@$e[34m$computer $e[33m$path $e[0m$mark>$e[0m "
}
`;

/** PowerShell takes its script on the command line, as Base64 of UTF-16. */
export const ENCODED_POWERSHELL_PROMPT = Buffer.from(POWERSHELL, "utf16le").toString("base64");

/** Nothing when the folder can't be written, or is not the user's alone. */
export async function writePromptScripts(
  folder: string = join(tmpdir(), "vantor-terminal-integration"),
): Promise<PromptScripts | undefined> {
  const scripts = {
    bash: join(folder, "vantor-prompt.bash"),
    sh: join(folder, "vantor-prompt.sh"),
    zsh: join(folder, "zsh"),
  };
  try {
    await makeOwnFolder(folder);
    await makeOwnFolder(scripts.zsh);
    await Promise.all([
      keepFile(scripts.bash, BASH),
      keepFile(scripts.sh, SH),
      keepFile(join(scripts.zsh, ".zshrc"), ZSH),
    ]);
    return scripts;
  } catch {
    return undefined;
  }
}

/** Another shell may be reading it right now, and a disk that is busy takes its time for a write. */
async function keepFile(path: string, text: string) {
  if ((await readTextIfPresent(path)) !== text) await writeAtomicFile(path, text);
}

/** What lies in the system's temporary folder may be somebody else's, and shells would run it. */
async function makeOwnFolder(folder: string) {
  await mkdir(folder, { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
  const found = await lstat(folder);
  if (!found.isDirectory()) throw new Error("Not a folder");
  if (!appliesPosixModes()) return;
  if (found.uid !== process.getuid?.()) throw new Error("Another user's folder");
  await chmod(folder, PRIVATE_DIRECTORY_MODE);
}
