// What a fresh machine lacks: packages, the browser and the tools that Vantor drives.
import { spawnSync } from "node:child_process";
import { existsSync, statSync } from "node:fs";
import { delimiter, dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";

const root = resolve(dirname(fileURLToPath(import.meta.url)), "..");

const BROWSERS = [
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
  "microsoft-edge",
  "microsoft-edge-stable",
];
const INSTALLED_BROWSERS = [
  "/Applications/Chromium.app",
  "/Applications/Google Chrome.app",
  "/Applications/Microsoft Edge.app",
  "C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe",
  "C:\\Program Files (x86)\\Google\\Chrome\\Application\\chrome.exe",
  "C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe",
];

/**
 * Ends the process when Node.js is too old: 20.18 is refused, 20.19 and 21.0 pass.
 */
export function requireNode() {
  const [major, minor] = process.versions.node.split(".").map(Number);
  if (major > 20 || (major === 20 && minor >= 19)) return;
  console.error(`Vantor needs Node.js 20.19 or newer; this is ${process.versions.node}.`);
  process.exit(1);
}

/** Installs the packages when they are missing or older than the lock file. */
export function installPackages() {
  // npm writes this file when it installs, so its time tells when that last happened. A lock file
  // changed since then is newer and leads to a new installation.
  const installed = join(root, "node_modules/.package-lock.json");
  const lock = join(root, "package-lock.json");
  if (existsSync(installed) && statSync(installed).mtimeMs >= statSync(lock).mtimeMs) return;
  console.log("Installing Vantor's packages. This takes a moment, once.");
  run("npm", ["ci", "--ignore-scripts", "--no-audit", "--no-fund", "--loglevel=error"]);
}

/**
 * One browser is enough, found either by its command or at a usual place of installation.
 */
export function installBrowser() {
  if (BROWSERS.some(onPath) || INSTALLED_BROWSERS.some((path) => existsSync(path))) return;
  installDebianPackages(["chromium"], "Vantor needs Chromium, Chrome or Edge.");
}

/**
 * Keys are the programs to look for, values the Debian packages that bring them: `rg` is looked
 * for, ripgrep is installed.
 */
export function installTools(tools) {
  const missing = Object.entries(tools)
    .filter(([program]) => !onPath(program))
    .map(([, name]) => name);
  if (missing.length > 0) installDebianPackages(missing, `Missing: ${missing.join(", ")}.`);
}

/**
 * Installs only as root where apt-get exists. Anyone else gets the complaint, with the command to
 * type if apt-get is there, and the process ends with 1.
 */
function installDebianPackages(names, complaint) {
  // Windows has no `getuid`, hence the optional call.
  const isRootOnDebian = process.getuid?.() === 0 && onPath("apt-get");
  if (!isRootOnDebian) {
    const command = onPath("apt-get") ? `: sudo apt-get install ${names.join(" ")}` : "";
    console.error(`${complaint} Please install it first${command}`);
    process.exit(1);
  }
  console.log(`Installing ${names.join(", ")}.`);
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  run("apt-get", ["update", "-qq"], env);
  run("apt-get", ["install", "-y", "-qq", "--no-install-recommends", ...names], env);
}

function run(file, args, env = process.env) {
  // The child's output goes to standard error, which leaves this process's standard output to its
  // own messages. The status is null when the child was killed or could not start, and then counts
  // as 1.
  const { status } = spawnSync(file, args, { cwd: root, env, stdio: ["ignore", 2, 2] });
  if (status !== 0) process.exit(status ?? 1);
}

function onPath(program) {
  return (process.env.PATH ?? "")
    .split(delimiter)
    .some((folder) => existsSync(join(folder, program)));
}
