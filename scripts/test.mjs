// The whole proof on a fresh clone of a fresh machine: set-up, types, lint, layers, every test.
import { spawnSync } from "node:child_process";
import { installBrowser, installPackages, installTools, requireNode } from "./needs.mjs";

requireNode();
installPackages();
installBrowser();
// Debian keeps the SSH server out of an ordinary user's path.
process.env.PATH += ":/usr/sbin";
installTools({
  git: "git",
  rg: "ripgrep",
  "ssh-keygen": "openssh-client",
  sshd: "openssh-server",
  mariadbd: "mariadb-server-core",
  mariadb: "mariadb-client-core",
  "dbus-daemon": "dbus-daemon",
  "dbus-send": "dbus-bin",
  // Holds the key of the account's tokens, as on a desktop.
  "gnome-keyring-daemon": "gnome-keyring",
  // Runs the memory engine that the tests bring along.
  python3: "python3",
  // What people use in terminals.
  zsh: "zsh",
  fish: "fish",
  vim: "vim",
  tmux: "tmux",
});

const steps = [
  ["node", "scripts/check.mjs"],
  ["node", "scripts/build.mjs"],
  ["node_modules/.bin/vitest", "run"],
];
for (const [file, ...args] of steps) {
  const { status } = spawnSync(file, args, { stdio: "inherit" });
  if (status !== 0) process.exit(status ?? 1);
}
