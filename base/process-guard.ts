import { spawn } from "node:child_process";
import type { Writable } from "node:stream";

/**
 * A shell rather than a program of ours: it waits as long as the application runs and should cost
 * nothing. It keeps the list of process groups that it is told of, and ends them when the pipe
 * closes, which the system does for us however this process dies.
 */
const GUARD = `
groups=" "
end_late() {
  left=$2
  while [ "$left" -gt 0 ]; do
    kill -0 "$1" || exit
    sleep 0.1
    left=$((left - 1))
  done
  kill -KILL "$1"
}
while read -r change group; do
  case $change in
    +) groups="$groups$group " ;;
    -)
      kept=" "
      for each in $groups; do [ "$each" = "$group" ] || kept="$kept$each "; done
      groups=$kept
      ;;
    end*) end_late "\${change#end}" "$group" & ;;
  esac
done
for each in $groups; do kill -TERM "-$each"; done
for try in 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20; do
  alive=
  for each in $groups; do kill -0 "-$each" && alive=yes; done
  [ "$alive" ] || exit
  sleep 0.1
done
for each in $groups; do kill -KILL "-$each"; done
`;

let tell: ((line: string) => void) | undefined;
let pipe: Writable | undefined;

/** From now on no process group that is registered here outlives this process. */
export function startProcessGuard(): void {
  if (tell || process.platform === "win32") return;
  const guard = spawn("/bin/sh", ["-c", GUARD], {
    cwd: "/",
    detached: true,
    stdio: ["pipe", "ignore", "ignore"],
  });
  guard.on("error", (error) => console.warn(`No guard over child processes: ${error.message}`));
  // Without the guard children are still ended when the application quits.
  guard.stdin.on("error", () => undefined);
  guard.on("exit", () => {
    pipe = undefined;
  });
  guard.unref();
  (guard.stdin as unknown as { unref?(): void }).unref?.();
  tell = (line) => guard.stdin.write(`${line}\n`);
  pipe = guard.stdin;
}

/** For a program that registers itself; missing where no guard runs. */
export const guardPipe = () => pipe;

/**
 * Ends this process by force when it still runs by then. Its own timers would not: a disk that no
 * longer answers can hold up the whole thread.
 */
export function endThisProcessAfter(limitMs: number): void {
  tell?.(`end${process.pid} ${Math.ceil(limitMs / 100)}`);
}

export function guardProcessGroup(leader: number): void {
  tell?.(`+ ${leader}`);
}

/** For a group that is empty: its number may soon be somebody else's. */
export function releaseProcessGroup(leader: number): void {
  tell?.(`- ${leader}`);
}
