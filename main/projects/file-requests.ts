/*
 * Connects the file channels to the services that do the work. Each channel is registered with a
 * parser, which turns an unknown payload into a typed request or throws, and with a handler that
 * gets the result. Handlers that create, rename or trash an entry do so first and then tell the
 * folder watch which page made the change, so that it isn't taken for somebody else's.
 */
import {
  FILES_COPY_PATH_CHANNEL,
  FILES_CREATE_CHANNEL,
  FILES_LIST_CHANNEL,
  FILES_OPEN_IN_BROWSER_CHANNEL,
  FILES_RENAME_CHANNEL,
  FILES_RESOLVE_REPORTED_CHANNEL,
  FILES_REVEAL_CHANNEL,
  FILES_TRASH_CHANNEL,
  MARKDOWN_IMAGE_READ_CHANNEL,
} from "../../bridge/channels";
import { hasExactKeys, isPlainObject, isRootId } from "../../common/checks";
import type {
  FileCreateRequest,
  FileRenameRequest,
  MarkdownImageRequest,
} from "../../common/projects";
import { MAX_REPORTED_PATHS, type ReportedPathsRequest } from "../../common/reported-path";
import type { Sender } from "../../desktop/desktop";
import { handle } from "../core/requests";
import type { Services } from "../services";
import { parseEntryName } from "./file-operations";
import { loadMarkdownImage } from "./markdown-images";
import { parseFilesListPayload } from "./payloads";
import { resolveReportedPaths } from "./resolve-paths";

/**
 * Counted in UTF-16 units, the limit itself included: 1024 pass, 1025 don't.
 */
const MAX_REPORTED_LENGTH = 1024;

export function registerFileRequests(services: Services): void {
  const { desktop, fileOperations, projectRoots, requireGrantFsWatch } = services;
  const { listProjectFiles, resolveProjectPath } = projectRoots;
  // The page's id comes from the sender and not from the payload. The watch is asked for at each
  // change, not when the handlers are registered.
  const noteOwnChange = (path: string, { rootId }: { rootId: string }, { pageId }: Sender) =>
    requireGrantFsWatch().noteOwnChange(path, { pageId, rootId });

  handle(FILES_LIST_CHANNEL, parseFilesListPayload, listProjectFiles);
  handle(FILES_REVEAL_CHANNEL, parseFilesListPayload, async (ref) =>
    desktop.reveal(await resolveProjectPath(ref)),
  );
  handle(FILES_COPY_PATH_CHANNEL, parseFilesListPayload, async (ref) =>
    desktop.writeClipboardText(await resolveProjectPath(ref)),
  );
  handle(FILES_OPEN_IN_BROWSER_CHANNEL, parseFilesListPayload, async (ref) => {
    const failure = await desktop.openPath(await resolveProjectPath(ref));
    // The answer of openPath is a reason for failure, not an exception. The page gets only this
    // general message.
    if (failure) throw new Error("The action could not be completed.");
  });

  handle(FILES_CREATE_CHANNEL, parseFileCreatePayload, async (request, sender) => {
    // The inner call has to finish first: it gives the path to note, and when it throws nothing is
    // noted.
    await noteOwnChange(await fileOperations.createProjectEntry(request), request, sender);
  });
  handle(FILES_RENAME_CHANNEL, parseFileRenamePayload, async (request, sender) => {
    const changed = await fileOperations.renameProjectEntry(request);
    // A rename to the same name answers an empty list: both are undefined then, no move is told
    // and the loop below has nothing to note.
    const [from, to] = changed;
    // The other windows may show the file too. Nobody waits for them.
    const madeBy = { pageId: sender.pageId, rootId: request.rootId };
    if (from !== undefined && to !== undefined) requireGrantFsWatch().noteMove(from, to, madeBy);
    // Both paths are noted, since watchers tell of the old one as removed and of the new one as
    // added.
    await Promise.all(changed.map((path) => noteOwnChange(path, request, sender)));
  });
  handle(FILES_TRASH_CHANNEL, parseFilesListPayload, async (ref, sender) => {
    // A link is not followed here, so the link goes to the trash and its target stays. The
    // project's own folder is refused.
    const path = await fileOperations.entryPath(ref);
    await desktop.trash(path);
    await noteOwnChange(path, ref, sender);
  });

  handle(FILES_RESOLVE_REPORTED_CHANNEL, parseReportedPathsRequest, (request) =>
    resolveReportedPaths(projectRoots, request, services.focusedProjectId()),
  );
  handle(MARKDOWN_IMAGE_READ_CHANNEL, parseMarkdownImageRequest, (request) =>
    loadMarkdownImage(resolveProjectPath, request),
  );
}

/**
 * A wrong shape, a ".." in the parent and a bad name each fail with their own message. The name
 * comes back trimmed, so it may differ from the one sent.
 */
function parseFileCreatePayload(payload: unknown): FileCreateRequest {
  if (hasExactKeys(payload, ["rootId", "parentRelativePath", "name", "directory"])) {
    const { rootId, parentRelativePath, name, directory } = payload;
    const areTexts = typeof rootId === "string" && typeof name === "string";
    if (areTexts && isSlashPath(parentRelativePath) && typeof directory === "boolean") {
      refuseTraversal(parentRelativePath);
      return { rootId, parentRelativePath, name: parseEntryName(name), directory };
    }
  }
  throw new Error("Rejected file create");
}

function parseFileRenamePayload(payload: unknown): FileRenameRequest {
  if (hasExactKeys(payload, ["rootId", "relativePath", "newName"])) {
    const { rootId, relativePath, newName } = payload;
    const areTexts = typeof rootId === "string" && typeof newName === "string";
    // Only the new name has to meet the rules for names. The present one may break them, so that
    // "notes." can still be renamed to "notes.md".
    if (areTexts && isSlashPath(relativePath)) {
      refuseTraversal(relativePath);
      return { rootId, relativePath, newName: parseEntryName(newName) };
    }
  }
  throw new Error("Rejected file rename");
}

/**
 * An empty text passes: as a parent it stands for the project's own folder.
 */
function isSlashPath(value: unknown): value is string {
  return typeof value === "string" && !/[\\\0]/.test(value);
}

/**
 * Compares whole segments: "src/../a" is refused while "..cache/a" passes. It has to see the path
 * before anything normalizes it, which would fold the first one to "a". Splitting at "/" is enough
 * because isSlashPath has already refused backslashes.
 */
function refuseTraversal(path: string) {
  if (path.split("/").includes("..")) throw new Error("Rejected path");
}

function parseReportedPathsRequest(payload: unknown): ReportedPathsRequest {
  if (isPlainObject(payload)) {
    const { paths, preferRootId, ...others } = payload;
    const isList = Array.isArray(paths) && paths.length > 0 && paths.length <= MAX_REPORTED_PATHS;
    // One bad path or one unknown key refuses the whole request.
    if (isList && paths.every(isReportedPath) && Object.keys(others).length === 0) {
      // Asks for the key and not for its value: a key that is there has to hold a valid id, even
      // if its value is undefined.
      if (!("preferRootId" in payload)) return { paths };
      if (isRootId(preferRootId)) return { paths, preferRootId };
    }
  }
  throw new Error("Rejected path request");
}

function isReportedPath(value: unknown): value is string {
  return typeof value === "string" && value.length <= MAX_REPORTED_LENGTH;
}

function parseMarkdownImageRequest(payload: unknown): MarkdownImageRequest {
  if (hasExactKeys(payload, ["rootId", "documentPath", "target"])) {
    const { rootId, documentPath, target } = payload;
    if (
      [rootId, documentPath].every((text) => typeof text === "string") &&
      typeof target === "string"
    ) {
      // The document's path has to meet the same rules as a path in the file list, so that parser
      // is borrowed under its own key. The target is only known to be a text and is passed on as
      // it came.
      const document = parseFilesListPayload({ rootId, relativePath: documentPath });
      return { rootId: document.rootId, documentPath: document.relativePath, target };
    }
  }
  throw new Error("Rejected image");
}
