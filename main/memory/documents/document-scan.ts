import type { Stats } from "node:fs";
import { lstat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { createLimitedQueue } from "../../../base/serial-queue";
import { type WalkedEntry, walkFolder } from "../../../base/walk-folder";
import { documentOwner } from "../../agent/documents/vantor-folder";
import { readDocumentStart } from "./document-start";
import { ownFolder } from "./memory-roots";

/** Of one scan, over all roots: the newest. */
export const MEMORY_SCAN_CAP = 1500;
/** Files whose age is looked at. */
const FILE_CAP = 20_000;
const FILE_BYTE_CAP = 2_000_000;
/** Names the project, the title and the summary. */
const PREFIX_BYTES = 8192;
/** Files that are looked at together. */
const AT_ONCE = 32;

type MemoryDocumentKind = "handoff" | "plan" | "blueprint";

export interface ScannedMemoryDocument {
  /** Holds no links. */
  path: string;
  project: string;
  kind: MemoryDocumentKind;
  title: string;
  summary: string;
  /** When it was last changed, in milliseconds since 1970. */
  when: number;
  /** Plans that are done count as archived, though they still lie on the disk. */
  origin: "local" | "archived";
}

/** What a file's place says of it. */
interface Placed extends Pick<ScannedMemoryDocument, "path" | "project" | "kind" | "origin"> {
  /** It belongs to the project whatever it says of itself. */
  isOwned: boolean;
}
type Told = Pick<ScannedMemoryDocument, "title" | "summary"> & { project: string | undefined };

/**
 * Finds the handoffs, plans and blueprints below the memory roots. What a file says of itself is
 * read again only when it has changed. `sharedRoot` is the real path of the folder for all projects.
 */
export function createMemoryDocumentScan(sharedRoot = () => "") {
  let known = new Map<string, { version: string; told: Told }>();

  async function tell(path: string, { size, ctimeMs }: Stats): Promise<Told> {
    const version = `${size} ${ctimeMs}`;
    const before = known.get(path);
    if (before?.version === version) return before.told;
    const told = readHead((await readDocumentStart(path, PREFIX_BYTES)).text, basename(path));
    known.set(path, { version, told });
    return told;
  }

  async function describe({ placed, stats }: FoundFile): Promise<ScannedMemoryDocument> {
    const { isOwned, ...place } = placed;
    const { project: named = place.project, title, summary } = await tell(place.path, stats);
    const project = isOwned ? place.project : named;
    return { ...place, project, title, summary, when: stats.mtimeMs };
  }

  return async function scanMemoryDocuments(
    roots: readonly string[],
  ): Promise<ScannedMemoryDocument[]> {
    const files = await eachOf(await placedFiles(roots, sharedRoot()), lookAt);
    const documents = await eachOf(newestOf(files), describe);
    if (known.size > 2 * MEMORY_SCAN_CAP) {
      const paths = new Set(documents.map(({ path }) => path));
      known = new Map([...known].filter(([path]) => paths.has(path)));
    }
    return documents;
  };
}

interface FoundFile {
  placed: Placed;
  stats: Stats;
}

/** Of one that two roots reach, what the first says counts. */
async function placedFiles(roots: readonly string[], sharedRoot: string): Promise<Placed[]> {
  const found = new Map<string, Placed>();
  for (const root of roots) {
    const isShared = root === sharedRoot;
    for (const { folder, maxDepth, place } of FAMILIES) {
      const top = await ownFolder(join(root, folder));
      if (top === undefined) continue;
      await walkFolder(top, {
        maxDepth,
        foldersLast: true,
        enters: () => true,
        visit(file) {
          const { path, name } = file;
          const placed = name.startsWith(".") ? undefined : place(file);
          if (placed && !found.has(path)) {
            const inRoot = `${folder}/${file.relativePath}`;
            const owner = isShared ? documentOwner(inRoot) : ownerOf(root);
            const project = owner ?? placed.project;
            found.set(path, { path, ...placed, project, isOwned: owner !== undefined });
          }
          return found.size < FILE_CAP;
        },
      });
      if (found.size === FILE_CAP) return [...found.values()];
    }
  }
  return [...found.values()];
}

/**
 * A project may come from anywhere, with documents under the name of another one. They show under the
 * project in whose folder they lie.
 */
function ownerOf(root: string): string | undefined {
  return basename(root) === ".vantor" ? basename(dirname(root)) : undefined;
}

async function lookAt(placed: Placed): Promise<FoundFile> {
  const stats = await lstat(placed.path);
  if (!stats.isFile() || stats.size > FILE_BYTE_CAP) throw new Error("Not a document");
  return { placed, stats };
}

/** Without those that can't be read, or have vanished since their folder was listed. */
async function eachOf<T, R>(items: readonly T[], look: (item: T) => Promise<R>): Promise<R[]> {
  const few = createLimitedQueue(AT_ONCE);
  const looks = items.map((item) => few(() => look(item)).catch(() => undefined));
  return (await Promise.all(looks)).filter((found) => found !== undefined);
}

/** As many as are allowed, in the order in which they were found. */
function newestOf(files: readonly FoundFile[]): readonly FoundFile[] {
  if (files.length <= MEMORY_SCAN_CAP) return files;
  const newestFirst = files.toSorted((one, other) => other.stats.mtimeMs - one.stats.mtimeMs);
  const newest = new Set(newestFirst.slice(0, MEMORY_SCAN_CAP));
  return files.filter((file) => newest.has(file));
}

interface Family {
  folder: string;
  maxDepth: number;
  place(file: WalkedEntry): Omit<Placed, "path" | "isOwned"> | undefined;
}

const PLAN_STATUS_FOLDERS = ["draft", "backlog", "in_queue", "in_progress", "done"];

const FAMILIES: readonly Family[] = [
  {
    folder: "handoff",
    maxDepth: 1,
    place({ name, relativePath, depth }) {
      // In a project's own folder every file is a handoff, whatever its ending.
      if (depth === 0 && !isMarkdown(name)) return undefined;
      const [folder = ""] = relativePath.split("/");
      return { project: depth === 0 ? "handoff" : folder, kind: "handoff", origin: "local" };
    },
  },
  {
    folder: "plans",
    maxDepth: 3,
    place({ name, relativePath }) {
      if (!isMarkdown(name)) return undefined;
      const folders = relativePath.split("/").slice(0, -1);
      const isStatus = (folder: string) => PLAN_STATUS_FOLDERS.includes(folder.toLowerCase());
      return {
        project: folders.find((folder) => !isStatus(folder)) ?? "plans",
        kind: "plan",
        origin: folders.some((folder) => folder.toLowerCase() === "done") ? "archived" : "local",
      };
    },
  },
  {
    folder: "blueprints",
    maxDepth: 0,
    place: ({ name }) =>
      isMarkdown(name) ? { project: stem(name), kind: "blueprint", origin: "local" } : undefined,
  },
];

function isMarkdown(name: string) {
  return name.toLowerCase().endsWith(".md");
}

function stem(name: string) {
  return name.replace(/\.md$/, "");
}

function readHead(text: string, fileName: string): Told {
  const lines = withoutFrontMatter(text)
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
  const title = (lines[0] ?? "").replace(/^#+\s*/, "") || stem(fileName);
  const summary = lines.find((line) => !line.startsWith("#")) ?? "";
  return {
    project: namedProject(text),
    title: title.slice(0, 200),
    summary: summary.slice(0, 1000),
  };
}

function withoutFrontMatter(text: string) {
  const end = text.startsWith("---") ? text.indexOf("\n---", 3) : -1;
  return end < 0 ? text : text.slice(end + "\n---".length);
}

/** From the front matter, which may also follow a heading. */
function namedProject(text: string): string | undefined {
  const opening = /^---[ \t\r]*$/m.exec(text);
  if (!opening) return undefined;
  const [, name] = /^project:[ \t]*([\w.-]{1,64})[ \t\r]*$/m.exec(text.slice(opening.index)) ?? [];
  return name;
}
