import { expect, test } from "vitest";
import { commandForSpawn, scrubbedEnvironment } from "./executables";

test("other people's programs learn where things are, and nothing else", () => {
  const parent = { PATH: "/bin", Path: "C:\\bin", HOME: "/home/u", USERPROFILE: "", API_KEY: "x" };
  expect(scrubbedEnvironment(parent, "linux")).toEqual({ PATH: "/bin", HOME: "/home/u" });
  expect(scrubbedEnvironment(parent, "win32")).toEqual({ PATH: "C:\\bin", HOME: "/home/u" });
});

test("only batch files need the command interpreter", () => {
  const run = (file: string) => commandForSpawn(file, ["acp"], "win32");
  expect(run("C:\\agent.CMD")).toEqual({
    file: "cmd.exe",
    args: ["/d", "/s", "/c", "C:\\agent.CMD", "acp"],
  });
  expect(run("C:\\agent.exe")).toEqual({ file: "C:\\agent.exe", args: ["acp"] });
});
