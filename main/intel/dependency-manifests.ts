/*
 * Turns the text of npm, Python and NuGet manifests into lists of packages. The file name, in any
 * letter case, picks the reader, and the caller adds which manifest a package came from. Only
 * package.json is parsed as a whole; the other readers search the text with patterns, and a
 * manifest in which they recognise nothing gives an empty list.
 */
import { isPlainObject, isString } from "../../common/checks";
import type { DependencyPackage } from "../../common/dependencies";
import { parsedObject } from "../../common/json";

type Package = Omit<DependencyPackage, "manifest">;
type ReadManifest = (text: string) => Package[];

const READERS = new Map<string, ReadManifest>([
  ["package.json", readPackageJson],
  ["requirements.txt", readRequirements],
  ["pyproject.toml", readPyproject],
]);

/** Nothing for a file that is no manifest. */
export function manifestReader(fileName: string): ReadManifest | undefined {
  const name = fileName.toLowerCase();
  return name.endsWith(".csproj") ? readCsproj : READERS.get(name);
}

const NPM_KINDS: Record<string, DependencyPackage["kind"]> = {
  dependencies: "production",
  devDependencies: "development",
  peerDependencies: "production",
  optionalDependencies: "production",
};

function readPackageJson(text: string): Package[] {
  const manifest = parsedObject(text);
  if (!manifest) return [];
  return Object.entries(NPM_KINDS).flatMap(([key, kind]) => {
    const packages = manifest[key];
    // A section that is missing or no object, such as "peerDependencies": [], counts as empty. A
    // package named in two sections is listed twice.
    return Object.entries(isPlainObject(packages) ? packages : {})
      .filter(([name]) => name !== "")
      .map(([name, version]) => ({
        name,
        version: isString(version) ? version : "",
        kind,
        manager: "npm" as const,
      }));
  });
}

const pythonPackage = (name: string, version: string): Package => ({
  name,
  version,
  kind: "production",
  manager: "python",
});

function readRequirements(text: string): Package[] {
  // Trimming the end also removes the "\r" of Windows line ends. Comments, options such as "-r
  // more.txt" and paths such as "./local" are dropped by their first character.
  return text
    .split("\n")
    .map((line) => line.trimEnd())
    .filter((line) => line !== "" && !/^[#.-]/.test(line))
    .flatMap((line) => {
      // "django >=4,<5" is cut into "django" and ">=4,<5". "~x" is cut at 0, which leaves an empty
      // name, and requirement drops it.
      const at = line.search(/[=><~![]/);
      if (at < 0) return [pythonPackage(line, "")];
      // What follows the extras of a package is left out with them.
      return requirement(line.slice(0, at), line[at] === "[" ? "" : line.slice(at));
    });
}

function requirement(name: string, version: string): Package[] {
  const trimmed = name.trimEnd();
  return trimmed === "" ? [] : [pythonPackage(trimmed, version)];
}

function readPyproject(text: string): Package[] {
  return [...readRequirementList(text), ...readPoetryTable(text)];
}

function readRequirementList(text: string): Package[] {
  const start = /dependencies\s*=\s*\[/i.exec(text);
  // Without a match the slice is empty. An empty rest means that no "]" follows, so an unclosed
  // list is not read on to the end of the file.
  const [list, ...rest] = text
    .slice(start ? start.index + start[0].length : text.length)
    .split("]");
  if (!start || rest.length === 0) return [];
  return [...(list ?? "").matchAll(/"([^"[]+)"/g)].flatMap(([, text = ""]) => {
    const at = text.search(/[=><~!]/);
    return at < 0 ? requirement(text, "") : requirement(text.slice(0, at), text.slice(at));
  });
}

function readPoetryTable(text: string): Package[] {
  const lines = text.split("\n");
  const start = lines.findIndex((line) => line.includes("[tool.poetry.dependencies]"));
  if (start < 0) return [];
  const rest = lines.slice(start + 1);
  // Without a further table this is -1, which as an end for slice would lose the last line; hence
  // the undefined below.
  const end = rest.findIndex((line) => line.startsWith("["));
  return rest.slice(0, end < 0 ? undefined : end).flatMap((line) => {
    // Only quoted values match, so "extra = {}" is passed over.
    const [, name, version = ""] = /^\s*([\w.-]+)\s*=\s*"([^"]*)"/.exec(line) ?? [];
    return name === undefined || name.toLowerCase() === "python"
      ? []
      : [pythonPackage(name, version)];
  });
}

function readCsproj(text: string): Package[] {
  // Each piece stops before ">", so a version in a child element is not seen and stays empty.
  const tags = (text.match(/PackageReference[^>]*/gi) ?? []).map(String);
  const nameFirst = tags.flatMap((tag) => {
    const attributes =
      /^PackageReference\s+Include\s*=\s*"([^"]*)"(?:\s+Version\s*=\s*"([^"]*)")?/i.exec(tag);
    return attributes ? [{ name: attributes[1] ?? "", version: attributes[2] ?? "" }] : [];
  });
  // Looks for Include only behind Version, so tags with the name first give nothing here.
  const versionFirst = tags.flatMap((tag) => {
    const version = /Version\s*=\s*"([^"]*)"/i.exec(tag);
    const rest = version ? tag.slice(version.index + version[0].length) : "";
    const name = /Include\s*=\s*"([^"]*)"/i.exec(rest);
    return name ? [{ name: name[1] ?? "", version: version?.[1] ?? "" }] : [];
  });
  // Names that were also found name first are removed, so that entry wins and no name comes from
  // both lists.
  const packages = new Map(versionFirst.map((each) => [each.name, each]));
  for (const { name } of nameFirst) packages.delete(name);
  return [...nameFirst, ...packages.values()]
    .filter(({ name }) => name !== "")
    .map((each) => ({ ...each, kind: "production", manager: "nuget" }));
}
