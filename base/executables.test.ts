/*
 * Hands the platform in as an argument, so that the Windows rules are checked on any system. No
 * program is started: only the command line and the environment meant for one are compared.
 */
import { expect, test } from "vitest";
import { commandForSpawn, scrubbedEnvironment } from "./executables";

test("other people's programs learn where things are, and nothing else", () => {
  const parent = { PATH: "/bin", Path: "C:\\bin", HOME: "/home/u", USERPROFILE: "", API_KEY: "x" };
  expect(scrubbedEnvironment(parent, "linux")).toEqual({ PATH: "/bin", HOME: "/home/u" });
  // Both spellings are set here, and Path goes before PATH on Windows alone.
  expect(scrubbedEnvironment(parent, "win32")).toEqual({ PATH: "C:\\bin", HOME: "/home/u" });
});

test("only batch files need the command interpreter", () => {
  const run = (file: string, ...args: string[]) => commandForSpawn(file, args, "win32");
  expect(run("C:\\agent.exe", "R&D")).toEqual({ file: "C:\\agent.exe", args: ["R&D"] });
  const { file, args } = run("C:\\my tools\\agent.CMD", "acp", "R&D", 'a\\"b', "%PATH%", "C:\\");
  expect([file, ...args.slice(0, -1)].join(" ")).toBe("cmd.exe /d /e:on /v:off /s /c");
  // Backslashes before a quote or at the end are doubled, or they would escape the quote behind
  // them: C:\ becomes C:\\.
  expect(args.at(-1)).toBe(
    String.raw`""C:\my tools\agent.CMD" "acp" "R&D" "a\\""b" "%%cd:~,%PATH%%cd:~,%" "C:\\""`,
  );
  expect(() => run("C:\\agent.cmd", "one\ntwo")).toThrow("A batch file takes no line breaks");
});
