import type { Stats } from "node:fs";
import { lstat } from "node:fs/promises";
import { basename, join } from "node:path";
import { type WalkedEntry, walkFolder } from "../../base/walk-folder";
import { readDocumentStart } from "./document-start";
import { ownFolder } from "./memory-roots";

/** Of one scan, over all roots. */
export const MEMORY_SCAN_CAP = 1500;
const FILE_BYTE_CAP = 2_000_000;
/** Names the project, the title and the summary. */
const PREFIX_BYTES = 8192;
/** Files that are looked at together. */
const AT_ONCE = 32;

export type MemoryDocumentKind = "handoff" | "plan" | "blueprint";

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
type Placed = Pick<ScannedMemoryDocument, "path" | "project" | "kind" | "origin">;
type Told = Pick<ScannedMemoryDocument, "title" | "summary"> & { project: string | undefined };

export type MemoryDocumentScan = ReturnType<typeof createMemoryDocumentScan>;

/**
 * Finds the hand-offs, plans and blueprints below the memory roots. What a file says of itself is
 * read again only when it has changed.
 */
export function createMemoryDocumentScan() {
  let known = new Map<string, { version: string; told: Told }>();

  async function tell(path: string, { size, ctimeMs }: Stats): Promise<Told> {
    const version = `${size} ${ctimeMs}`;
    const before = known.get(path);
    if (before?.version === version) return before.told;
    const told = readHead((await readDocumentStart(path, PREFIX_BYTES)).text, basename(path));
    known.set(path, { version, told });
    return told;
  }

  /** Nothing for what can't be read, or has vanished since its folder was listed. */
  async function examine(placed: Placed): Promise<ScannedMemoryDocument | undefined> {
    try {
      const stats = await lstat(placed.path);
      if (!stats.isFile() || stats.size > FILE_BYTE_CAP) return undefined;
      const { project = placed.project, title, summary } = await tell(placed.path, stats);
      return { ...placed, project, title, summary, when: stats.mtimeMs };
    } catch {
      return undefined;
    }
  }

  /** As many as are allowed; of one that two roots reach, what the first says counts. */
  async function scanMemoryDocuments(roots: readonly string[]): Promise<ScannedMemoryDocument[]> {
    const found = new Map<string, ScannedMemoryDocument>();
    let next: Placed[] = [];

    async function examineNext() {
      const documents = await Promise.all(next.map(examine));
      next = [];
      for (const document of documents) {
        if (document && found.size < MEMORY_SCAN_CAP) found.set(document.path, document);
      }
    }

    for (const root of roots) {
      for (const { folder, maxDepth, place } of FAMILIES) {
        const top = await ownFolder(join(root, folder));
        if (top === undefined) continue;
        await walkFolder(top, {
          maxDepth,
          foldersLast: true,
          enters: () => true,
          async visit(file) {
            const placed = file.name.startsWith(".") ? undefined : place(file);
            if (placed && !found.has(file.path)) next.push({ path: file.path, ...placed });
            if (next.length === AT_ONCE) await examineNext();
            return found.size < MEMORY_SCAN_CAP;
          },
        });
        await examineNext();
        if (found.size >= MEMORY_SCAN_CAP) break;
      }
      if (found.size >= MEMORY_SCAN_CAP) break;
    }
    if (known.size > 2 * MEMORY_SCAN_CAP) {
      known = new Map([...known].filter(([path]) => found.has(path)));
    }
    return [...found.values()];
  }

  return scanMemoryDocuments;
}

interface Family {
  folder: string;
  maxDepth: number;
  place(file: WalkedEntry): Omit<Placed, "path"> | undefined;
}

const PLAN_STATUS_FOLDERS = ["draft", "backlog", "in_queue", "in_progress", "done"];

const FAMILIES: readonly Family[] = [
  {
    folder: "handoff",
    maxDepth: 1,
    place({ name, relativePath, depth }) {
      // In a project's own folder every file is a hand-off, whatever its ending.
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
