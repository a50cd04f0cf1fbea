/*
 * Starts a message bus, then a keyring daemon that is told its address, and waits until the daemon
 * has taken its name there. The daemon cannot start first, because the address is known only once
 * the bus has printed it. Both are ended with the test, so a test must be running when this is
 * called.
 */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { expect, onTestFinished, vi } from "vitest";
import { endProcessGroup, spawnInGroup } from "../base/process-group";

/**
 * The system's secret service as on a desktop whose user has logged in, on a message bus of its own.
 * Answers the environment for a program that is to find it.
 */
export async function startSecretService(home: string): Promise<Record<string, string>> {
  const runtimeFolder = join(home, "run");
  // The runtime folder has to be closed to other users. A second call with the same home throws
  // here, as the folder exists.
  mkdirSync(runtimeFolder, { mode: 0o700 });
  const bus = spawnInGroup("dbus-daemon", ["--session", "--print-address", "--nofork"], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  onTestFinished(() => endProcessGroup(bus));
  if (!bus.stdout) throw new Error("No message bus");
  const [address] = await once(createInterface(bus.stdout), "line");
  const env = {
    DBUS_SESSION_BUS_ADDRESS: String(address),
    XDG_RUNTIME_DIR: runtimeFolder,
    XDG_DATA_HOME: join(home, "data"),
  };
  const daemon = spawnInGroup(
    "gnome-keyring-daemon",
    ["--foreground", "--unlock", "--components=secrets"],
    { env: { ...process.env, ...env }, stdio: ["pipe", "ignore", "ignore"] },
  );
  onTestFinished(() => endProcessGroup(daemon));
  // The daemon reads the password up to the end of its input, so the stream must be closed as
  // well.
  daemon.stdin?.end("password");
  await vi.waitFor(() => expect(hasSecretService(env.DBUS_SESSION_BUS_ADDRESS)).toBe(true), 20_000);
  return env;
}

function hasSecretService(bus: string): boolean {
  // Asks the bus who is there, and does not start a service by asking.
  const question = ["org.freedesktop.DBus.NameHasOwner", "string:org.freedesktop.secrets"];
  const args = [`--bus=${bus}`, "--print-reply", "--dest=org.freedesktop.DBus", "/", ...question];
  return execFileSync("dbus-send", args).includes("boolean true");
}
