/*
 * Checks on three platforms that a run from the sources keeps its data under "Vantor Dev", and
 * puts platform and environment back after each case.
 */
import { afterEach, expect, test, vi } from "vitest";
import { userDataRoot } from "./build-facts";

const { platform } = process;
const on = (value: string) => Object.defineProperty(process, "platform", { value });

afterEach(() => {
  vi.unstubAllEnvs();
  on(platform);
});

test.each(["linux", "darwin", "win32"])("the demo keeps its data apart on %s", (system) => {
  on(system);
  vi.stubEnv("XDG_CONFIG_HOME", "/demo");
  vi.stubEnv("APPDATA", "/demo");
  expect(userDataRoot()).toBe("/demo/Vantor Dev");
});
