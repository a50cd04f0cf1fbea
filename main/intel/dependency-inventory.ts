import { TOOL_FOLDERS } from "../../base/tool-folders";
import { walkFolder } from "../../base/walk-folder";
import type {
  DependencyImpact,
  DependencyPackage,
  DependentLine,
  ImportLine,
} from "../../common/dependencies";
import { readPlainFile } from "../projects/plain-file";
import { realFolder } from "../projects/root-jail";
import { importReader } from "./dependency-imports";
import { manifestReader } from "./dependency-manifests";

const MAX_FILE_BYTES = 512 * 1024;
const MANIFEST_DEPTH = 12;
const IMPORT_DEPTH = 10;
const MAX_IMPORTING_FILES = 400;
const MAX_PACKAGES = 2000;

const enters = ({ name }: { name: string }) => !TOOL_FOLDERS.includes(name.toLowerCase());

async function textOf(path: string): Promise<string | undefined> {
  const bytes = await readPlainFile(path, MAX_FILE_BYTES).catch(() => undefined);
  // Leaves out a byte order mark, which would belong to the first name.
  return bytes && new TextDecoder().decode(bytes);
}

/** What the manifests of a project ask for. */
export async function findPackages(projectPath: string): Promise<DependencyPackage[]> {
  const packages: DependencyPackage[] = [];
  await walkFolder(await realFolder(projectPath), {
    maxDepth: MANIFEST_DEPTH,
    enters,
    async visit({ path, relativePath, name }) {
      const read = manifestReader(name);
      const text = read && (await textOf(path));
      if (!read || text === undefined) return true;
      const found = read(text).slice(0, MAX_PACKAGES);
      packages.push(...found.map((each) => ({ ...each, manifest: relativePath })));
      return packages.length < MAX_PACKAGES;
    },
  });
  return packages.slice(0, MAX_PACKAGES);
}

/** Who imports what, as the first few hundred source files of a project have it. */
export async function findImports(projectPath: string): Promise<DependentLine[]> {
  const imports: DependentLine[] = [];
  let files = 0;
  await walkFolder(await realFolder(projectPath), {
    maxDepth: IMPORT_DEPTH,
    enters,
    async visit({ path, relativePath, name }) {
      const read = importReader(name);
      const text = read && (await textOf(path));
      if (!read || text === undefined) return true;
      imports.push(...read(text).map((each) => ({ path: relativePath, ...each })));
      files += 1;
      return files < MAX_IMPORTING_FILES;
    },
  });
  return imports;
}

/** The lines that seem to import a package or a file. Texts are compared, nothing is resolved. */
export function dependentsOf(imports: readonly DependentLine[], query: string): DependentLine[] {
  const stem = stemOf(query);
  return imports.filter(
    ({ specifier }) => isSame(specifier, query) || (stem !== "" && specifier.includes(stem)),
  );
}

export function impactOf(imports: readonly DependentLine[], path: string): DependencyImpact {
  const own: ImportLine[] = imports
    .filter((each) => isSame(each.path, path))
    .map(({ specifier, line }) => ({ specifier, line }));
  return { imports: own, dependents: dependentsOf(imports, path) };
}

const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

/** The last piece of a path without its ending. */
function stemOf(path: string): string {
  const name = path.slice(path.search(/[^/\\]*$/));
  return name.replace(/(?<=.)\.[^.]*$/, "");
}
