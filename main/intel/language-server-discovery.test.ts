/*
 * Checks how language servers are discovered, how the user's overrides are judged and stored, and
 * how files map to languages. Discovery runs on made-up machines: an input describes the platform
 * and its folders, and probes answer from a short list of files. So Windows and Linux cases run on
 * either system without touching the disk. Most tests are tables whose rows give an input and the
 * expected outcome.
 */
import { expect, test } from "vitest";
import {
  type LanguageSlotId,
  languageForPath,
  slotForLanguageId,
} from "../../common/language-slots";
import {
  type DiscoveryInput,
  discoverLanguageServices,
  languageServerArguments,
  storedOverride,
} from "./language-server-discovery";

const LINUX: DiscoveryInput = {
  platform: "linux",
  path: "/usr/bin: /opt/bin ::",
  home: "/home/me",
  projectRoot: "/app",
};
const WINDOWS: DiscoveryInput = {
  platform: "win32",
  path: "C:\\tools",
  home: "C:\\me",
  localAppData: "C:\\local",
  appData: " ",
  scoop: "C:\\scoop",
  programFiles: "C:\\Programs",
};

function find(slot: LanguageSlotId, input: DiscoveryInput, files: string[], override?: string) {
  const probes = {
    exists: (path: string) => files.includes(path),
    // The home folder is the one directory that exists, which the override "~" relies on.
    kind: (path: string) => {
      if (files.includes(path)) return "file" as const;
      return path === input.home ? ("directory" as const) : ("missing" as const);
    },
  };
  const overrides = override === undefined ? {} : { [slot]: override };
  const { slots } = discoverLanguageServices(input, overrides, probes);
  const found = slots.find(({ id }) => id === slot);
  // Only these three fields are kept, so a test can compare the whole object with toEqual.
  return found && { state: found.state, path: found.path, detail: found.detail };
}

// The first file of a row is the one that has to win. In the Python row it lies in the project,
// yet beats another server that is on PATH.
test.each<[string, LanguageSlotId, DiscoveryInput, string[]]>([
  ["one on PATH", "typescript", LINUX, ["/opt/bin/typescript-language-server"]],
  ["one of npm's", "php", LINUX, ["/home/me/.local/bin/intelephense"]],
  [
    "the better one, even in the project",
    "python",
    LINUX,
    ["/app/node_modules/.bin/basedpyright-langserver", "/usr/bin/pyright-langserver"],
  ],
  ["OmniSharp where nothing else is", "csharp", LINUX, ["/usr/bin/omnisharp"]],
  ["one in a fixed place", "markdown", LINUX, ["/home/me/.local/bin/marksman"]],
  ["a batch file", "json", WINDOWS, ["C:\\local\\npm\\vscode-json-language-server.cmd"]],
  ["an installed program", "csharp", WINDOWS, ["C:\\Programs\\OmniSharp\\OmniSharp.exe"]],
  ["one of Scoop's", "markdown", WINDOWS, ["C:\\scoop\\apps\\marksman\\current\\marksman.exe"]],
])("finds %s", (_what, slot, input, files) => {
  expect(find(slot, input, files)).toMatchObject({ state: "stopped", path: files[0] });
});

test("looks for Markdown's server in no project", () => {
  // The file does exist in the project's packages, so "missing" shows that this place was not
  // searched.
  expect(find("markdown", LINUX, ["/app/node_modules/.bin/marksman"])).toEqual({
    state: "missing",
    path: "",
    detail: "Not found on PATH (discover-only).",
  });
});

test.each([
  ["/my//server", "stopped", "/my/server"],
  ["~/server", "stopped", "/home/me/server"],
  ["server", "invalid", "Override must be an absolute path."],
  ["~you/server", "invalid", "Override must be an absolute path."],
  ["~", "invalid", "Override is a directory."],
  ["/gone", "invalid", "Override is not an existing file."],
])("takes the override %j for %s", (override, state, detail) => {
  // intelephense is on PATH in every row, so an invalid override has to be reported and not
  // replaced by the server that would be found. For a valid one, the detail is the resolved path.
  const files = ["/my/server", "/home/me/server", "/usr/bin/intelephense"];
  expect(find("php", LINUX, files, override)).toMatchObject({ state, detail });
});

test("saves a path that leads to a file in its plain form, and anything else as typed", () => {
  // kindOf is declared below, which works because the probe calls it only once the texts are
  // mapped.
  const probes = { exists: () => true, kind: (path: string) => kindOf(path) };
  const kindOf = (path: string) => (path === "/home/me/server" ? "file" : "missing");
  // The first becomes /home/me/server once trimmed, expanded and resolved. The second leads to no
  // file and is only trimmed, and the blank one gives undefined, so nothing is stored.
  const texts = [" ~/x/../server ", " later ", "  "];
  expect(texts.map((text) => storedOverride(text, LINUX, probes))).toEqual([
    "/home/me/server",
    "later",
    undefined,
  ]);
});

// The upper-case ending in the first row shows that the program's name is recognised whatever its
// case.
test.each([
  ["C:\\Tools\\marksman.EXE", "server"],
  ["/opt/OmniSharp", "-lsp"],
  ["/usr/bin/csharp-ls", "--stdio"],
])("starts %s with %s", (path, argument) => {
  expect(languageServerArguments(path)).toEqual([argument]);
});

test.each([
  ["README.MD", "markdown", "markdown"],
  ["a\\b\\C.TSX", "typescript", "typescriptreact"],
  ["x.d.ts", "typescript", "typescript"],
  ["style.scss", "css", "scss"],
  ["notes.txt", undefined, undefined],
])("knows the language of %s", (path, slot, languageId) => {
  // Without a slot the expected value is undefined, as for notes.txt.
  expect(languageForPath(path)).toEqual(slot && { slot, languageId });
  // The row without a language tries "Python" instead: with a capital letter it must match no
  // slot.
  expect(slotForLanguageId(languageId ?? "Python")).toBe(slot);
});
