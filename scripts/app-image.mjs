import { spawn } from "node:child_process";
import { createHash, randomBytes } from "node:crypto";
import { once } from "node:events";
import { closeSync, openSync, readFileSync, writeFileSync } from "node:fs";
import { basename } from "node:path";

/**
 * A shell script with the packed application behind it. It unpacks itself once for each build. With
 * `--unpack` it does no more than that, so that the Vantor which loads it finds out whether it can.
 * What other builds have unpacked goes when none of them runs any longer. While a build is unpacked,
 * its folder has a hidden name: another one that starts meanwhile must leave it alone.
 */
const STARTER = `#!/bin/sh
set -e
APPIMAGE=$(readlink -f "$0")
home=\${XDG_DATA_HOME:-$HOME/.local/share}/vantor
APPDIR=$home/BUILD
if [ ! -d "$APPDIR" ]; then
  mkdir -p "$home"
  fresh=$(mktemp -d "$home/.BUILD-XXXXXX")
  trap 'rm -rf "$fresh"' EXIT
  tail -n +LINES "$APPIMAGE" | tar -xz -C "$fresh"
  mv -T "$fresh" "$APPDIR" || [ -d "$APPDIR" ]
fi
[ "$1" != --unpack ] || exit 0
({
  for other in "$home"/*; do
    [ "$other" = "$APPDIR" ] || ls -l /proc/[0-9]*/exe | grep -qF "$other/" || rm -rf "$other"
  done
  find "$home" -maxdepth 1 -name '.*-*' -cmin +60 -exec rm -rf {} +
} &) 2>/dev/null
export APPIMAGE APPDIR
exec "$APPDIR/node" "$APPDIR/out/main/main.mjs" "$@"
`;

export async function makeAppImage(application, version, file) {
  const build = `${version}-${randomBytes(4).toString("hex")}`;
  const lines = STARTER.split("\n").length;
  const script = STARTER.replaceAll("BUILD", build).replace("LINES", String(lines));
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
