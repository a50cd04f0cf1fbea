// Makes in out-package/, each with a Node.js of its own, since distributions carry older ones:
//   vantor_VERSION_ARCHITECTURE.deb        for the system's package manager, below /usr/lib/vantor
//   Vantor-VERSION-PROCESSOR.AppImage      one file that any user can start, and that updates itself
//   release.json                           tells running Vantors of it, once both lie on the website
import { spawn } from "node:child_process";
import { once } from "node:events";
import {
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { describeFile, makeAppImage } from "./app-image.mjs";
import { installPackages, requireNode } from "./needs.mjs";

const ARCHITECTURES = { x64: "amd64", arm64: "arm64" };
const BROWSERS = ["chromium", "google-chrome-stable", "microsoft-edge-stable"];

requireNode();
installPackages();
const { buildAll, root, UNBUNDLED_PACKAGES } = await import("./build.mjs");

const architecture = ARCHITECTURES[process.arch];
if (process.platform !== "linux" || !architecture) {
  console.error("A package can be made on Linux only, for x64 and arm64.");
  process.exit(1);
}
const at = process.argv.indexOf("--out");
const target = at > 0 ? process.argv[at + 1] : join(root, "out-package");
const { version, description } = JSON.parse(readFileSync(join(root, "package.json"), "utf8"));
const tree = join(target, "tree");
const application = join(tree, "usr/lib/vantor");

rmSync(tree, { recursive: true, force: true });
await buildAll({ out: join(application, "out"), packaged: true });
for (const name of UNBUNDLED_PACKAGES) copyPackage(name, root);
const plugins = join(root, "plugins");
if (existsSync(plugins)) cpSync(plugins, join(application, "plugins"), { recursive: true });
// A module's kind is told by the nearest package.json.
write("usr/lib/vantor/package.json", JSON.stringify({ name: "vantor", version, type: "module" }));
cpSync(process.execPath, join(application, "node"), { dereference: true });

write(
  "usr/bin/vantor",
  `#!/bin/sh
exec /usr/lib/vantor/node /usr/lib/vantor/out/main/main.mjs "$@"
`,
  0o755,
);
// Taskbars look for a window's icon and name in the entry that is called like the window: under Wayland
// by the file, where the browser makes the name from the page's address, under X11 by StartupWMClass.
write(
  "usr/share/applications/chrome-vantor.internal__-Default.desktop",
  `[Desktop Entry]
Type=Application
Name=Vantor
Comment=${description}
Exec=vantor
Icon=vantor
Categories=Development;IDE;
StartupWMClass=Vantor
`,
);
for (const [file, folder] of [
  ["icon.svg", "scalable"],
  ["icon.png", "256x256"],
]) {
  const icon = join(root, "page/assets", file);
  write(`usr/share/icons/hicolor/${folder}/apps/vantor${file.slice(4)}`, readFileSync(icon));
}
write(
  "DEBIAN/control",
  `Package: vantor
Version: ${version}
Architecture: ${architecture}
Installed-Size: ${installedSize()}
Maintainer: Vantor
Section: devel
Priority: optional
Depends: git, xdg-utils, libatomic1, libstdc++6, ${BROWSERS.join(" | ")}
Recommends: ripgrep
Description: ${description}
`,
);

const debian = join(target, `vantor_${version}_${architecture}.deb`);
const flags = ["--root-owner-group", "-Zzstd", "-z10", "--build"];
const appImage = join(target, `Vantor-${version}-${process.arch}.AppImage`);
const [[code]] = await Promise.all([
  once(spawn("dpkg-deb", [...flags, tree, debian], { stdio: ["ignore", 2, 2] }), "close"),
  makeAppImage(application, version, appImage),
]);
rmSync(tree, { recursive: true, force: true });

// A package that was made on another machine may have been put there.
const files = readdirSync(target)
  .filter((name) => name.startsWith(`Vantor-${version}-`) && name.endsWith(".AppImage"))
  .map((name) => describeFile(join(target, name)));
const release = join(target, "release.json");
writeFileSync(release, `${JSON.stringify({ version, files }, undefined, 2)}\n`);
if (code === 0) console.log([debian, appImage, release].join("\n"));
process.exitCode = code ?? 1;

/** With all that it needs itself, each in the place where it is looked for. */
function copyPackage(name, from) {
  const folder = findPackage(name, from);
  // What is made for another system is not installed here.
  if (!folder) return;
  const copy = join(application, folder.slice(root.length + 1));
  if (existsSync(copy)) return;
  cpSync(folder, copy, {
    recursive: true,
    filter: (path) => !/\.(map|md|ts)$|\/(docs|test|tests)$/.test(path),
  });
  const { dependencies, optionalDependencies } = JSON.parse(
    readFileSync(join(folder, "package.json"), "utf8"),
  );
  for (const needed of Object.keys({ ...dependencies, ...optionalDependencies })) {
    copyPackage(needed, folder);
  }
}

function findPackage(name, from) {
  const folder = join(from, "node_modules", name);
  if (existsSync(folder)) return folder;
  return from === root ? undefined : findPackage(name, dirname(from));
}

/** In units of 1024 bytes, of which each file and each folder takes at least one. */
function installedSize() {
  return readdirSync(tree, { recursive: true })
    .map((name) => lstatSync(join(tree, name)))
    .map((entry) => (entry.isFile() ? Math.ceil(entry.size / 1024) : 1))
    .reduce((sum, size) => sum + size, 0);
}

function write(path, content, mode = 0o644) {
  mkdirSync(join(tree, dirname(path)), { recursive: true });
  writeFileSync(join(tree, path), content, { mode });
}
