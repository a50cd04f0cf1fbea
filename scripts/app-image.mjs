import { spawn } from "node:child_process";
import { createHash, randomBytes } from "node:crypto";
import { once } from "node:events";
import { closeSync, openSync, readFileSync, writeFileSync } from "node:fs";
import { basename } from "node:path";

/**
 * A shell script with the packed application behind it. It unpacks itself once for each build. With
 * `--unpack` it does no more than that and asks the application for its version, so that the Vantor
 * which loads it finds out whether it can start here. What fails leaves nothing behind.
 *
 * What other builds have unpacked goes when none of them runs any longer, except for the next version
 * that waits in the `.update` beside this file. While a build is unpacked, its folder has a hidden
 * name: another one that starts meanwhile must leave it alone.
 */
const STARTER = `#!/bin/sh
set -e
APPIMAGE=$(readlink -f "$0")
home=\${XDG_DATA_HOME:-$HOME/.local/share}/vantor
APPDIR=$home/BUILD
unpacked=$APPDIR
if [ ! -d "$APPDIR" ]; then
  mkdir -p "$home"
  unpacked=$(mktemp -d "$home/.BUILD-XXXXXX")
  trap 'rm -rf "$unpacked"' EXIT
  trap 'exit 1' HUP INT TERM
  # On a full disk each of its files is an error.
  errors=$(tail -n +LINES "$APPIMAGE" | tar -xz -C "$unpacked" 2>&1) || {
    echo "$errors" | head -n 5 >&2
    exit 1
  }
fi
if [ "$1" = --unpack ]; then
  timeout --foreground -s KILL 60 "$unpacked/node" "$unpacked/out/main/main.mjs" --version
fi
if [ "$unpacked" != "$APPDIR" ]; then
  mv -T "$unpacked" "$APPDIR" || [ -d "$APPDIR" ]
fi
[ "$1" != --unpack ] || exit 0
({
  next=$(head -n LINES "$APPIMAGE.update" | grep -a '^APPDIR=') || :
  for other in "$home"/*; do
    [ "$other" = "$APPDIR" ] || [ "$next" = "APPDIR=\\$home/\${other##*/}" ] ||
      ls -l /proc/[0-9]*/exe | grep -qF "$other/" || rm -rf "$other"
  done
  find "$home" -maxdepth 1 -name '.*-*' -cmin +60 -exec rm -rf {} +
} &) 2>/dev/null
export APPIMAGE APPDIR
exec "$APPDIR/node" "$APPDIR/out/main/main.mjs" "$@"
`;

export async function makeAppImage(application, version, file) {
  const build = `${version}-${randomBytes(4).toString("hex")}`;
  const lines = STARTER.split("\n").length;
  const script = STARTER.replaceAll("BUILD", build).replaceAll("LINES", String(lines));
  writeFileSync(file, script, { mode: 0o755 });
  const end = openSync(file, "a");
  const packing = ["--create", "--gzip", "--owner=0", "--group=0", "--directory", application, "."];
  const [code] = await once(spawn("tar", packing, { stdio: ["ignore", end, 2] }), "close");
  closeSync(end);
  if (code !== 0) throw new Error("The application could not be packed");
}

/** As `release.json` names it. */
export function describeFile(path) {
  const content = readFileSync(path);
  const sha512 = createHash("sha512").update(content).digest("base64");
  return { url: basename(path), sha512, size: content.length };
}
