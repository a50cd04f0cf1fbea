/*
 * Runs watchPower on a clock moved by hand. The first test leaves it only its late timer to go by,
 * as no bus can be reached. The second starts a D-Bus daemon, sends signals and expects the timer
 * not to repeat a waking that a signal has told.
 */
import { execFileSync, spawn } from "node:child_process";
import { createInterface } from "node:readline";
import { afterEach, expect, test, vi } from "vitest";
import { watchPower } from "./power-events";

afterEach(() => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
});

test.each(["darwin", "linux"] as const)(
  "notices on %s by itself that the computer has slept",
  async (system) => {
    vi.stubEnv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/nowhere");
    vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", "");
    vi.useFakeTimers({ toFake: ["Date", "setInterval"] });
    const heard: string[] = [];
    await watchPower((event) => heard.push(event), system);
    vi.advanceTimersByTime(60_000);
    expect(heard).toEqual([]);
    // The clock jumps without firing the timer. The next look finds 65 s since the last, above the
    // limit of 15 s, and the one after it 5 s: one "resume".
    vi.setSystemTime(Date.now() + 60_000);
    vi.advanceTimersByTime(10_000);
    expect(heard).toEqual(["resume"]);
  },
);

test("hears sleep and screen lock from a real bus", async () => {
  const bus = spawn("dbus-daemon", ["--session", "--print-address", "--nofork"], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  const address = await new Promise<string>((resolve) => {
    createInterface(bus.stdout).once("line", resolve);
  });
  vi.stubEnv("DBUS_SYSTEM_BUS_ADDRESS", address);
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", address);
  vi.useFakeTimers({ toFake: ["Date", "setInterval"] });
  const heard: string[] = [];
  await watchPower((event) => heard.push(event));

  const send = (path: string, signal: string, ...values: string[]) =>
    execFileSync("dbus-send", [`--bus=${address}`, "--type=signal", path, signal, ...values]);
  // watchPower doesn't wait until the bus has taken its match rules, and a signal sent before that
  // is lost, so this one is repeated until heard.
  await vi.waitFor(() => {
    send(
      "/org/freedesktop/login1",
      "org.freedesktop.login1.Manager.PrepareForSleep",
      "boolean:true",
    );
    expect(heard).toContain("suspend");
  }, 15_000);
  vi.setSystemTime(Date.now() + 60_000);
  send(
    "/org/freedesktop/login1",
    "org.freedesktop.login1.Manager.PrepareForSleep",
    "boolean:false",
  );
  // A screen saver that ends must add no event.
  send("/org/gnome/ScreenSaver", "org.gnome.ScreenSaver.ActiveChanged", "boolean:false");
  send("/org/freedesktop/login1/session/_31", "org.freedesktop.login1.Session.Lock");
  send("/org/xfce/ScreenSaver", "org.xfce.ScreenSaver.ActiveChanged", "boolean:true");
  // The one bus here stands for both, so that each signal is heard more than once.
  const distinct = () => heard.filter((event, index) => event !== heard[index - 1]);
  const all = ["suspend", "resume", "lock-screen"];
  await vi.waitFor(() => expect(distinct()).toEqual(all), 15_000);
  // Time for two more looks: the resume signal has moved the last look past the jump, so they find
  // no gap.
  vi.advanceTimersByTime(10_000);
  expect(distinct()).toEqual(all);
  bus.kill();
});
