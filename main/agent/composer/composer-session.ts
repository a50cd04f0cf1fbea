/*
 * Holds the files that wait to go out with a conversation's next message, and answers the
 * composer's requests for completions and thumbnails. Picking, dropping and pasting put a private
 * copy in the attachment store and an entry in `staged`, which lives in memory only. Sending takes
 * two steps: `preview` adds the list of files to the text, and `commit`, given that same text,
 * forgets the entries it names while the copies stay on disk. `move` carries entries over to
 * another conversation by copying their files. Entries belong to a conversation, and the user's
 * own actions work on the open one.
 */
import { realpath, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { HOST_PATH_STYLE, isInsideRoot } from "../../../base/path-containment";
import { quietly } from "../../../base/quietly";
import { isAnswerMessage } from "../../../common/agent-answers";
import { TURN_NOTICES } from "../../../common/agent-events";
import { isPlainObject } from "../../../common/checks";
import type { AttachmentChip, AttachmentPreview, CompletionRow } from "../../../common/composer";
import type { ConnectionRecord } from "../../../common/connections";
import type { KeyringEntry } from "../../../common/keyring";
import {
  attachmentPayload,
  type DisplayAttachment,
  displayAttachments,
} from "../../../common/user-display";
import type { Desktop } from "../../../desktop/desktop";
import { discoverComposerSkills, type SkillRoot } from "../documents/skills";
import {
  type AttachmentOwner,
  createAttachmentStore,
  extensionOf,
  readSmallFile,
} from "./attachment-store";
import {
  isImageName,
  MAX_ATTACHMENT_BYTES,
  parseThumbnailRequest,
  thumbnails,
} from "./attachment-thumbnails";
import {
  connectionCompletions,
  fileCompletions,
  parseCompletionRequest,
  projectFiles,
  skillCompletions,
  vaultCompletions,
} from "./composer-completions";

/**
 * Counts the files waiting in one conversation, and also caps how many paths are taken from one
 * payload.
 */
const MAX_ATTACHMENTS = 20;
/**
 * The check itself uses MAX_ATTACHMENT_BYTES; the size is spelled out again here, so the two must
 * change together.
 */
const TOO_LARGE = "Image attachment exceeds the 10 MiB limit.";

export interface ComposerInput {
  userDataRoot: string;
  desktop: Pick<Desktop, "openFile" | "readClipboardImage" | "focusedWindow" | "windows">;
  /** The project of the open conversation. */
  focusedProject(): Promise<{ id: string; name: string; path: string } | null>;
  /**
   * Null when no conversation is open: the list is then empty, and adding a file is refused.
   */
  focusedConversation(): string | null;
  /** The keyring's own file must never leave it this way. */
  vaultFile: string;
  listSecrets(): Promise<KeyringEntry[]>;
  /**
   * Without it, completing connections gives no rows.
   */
  loadConnections?(): Promise<ConnectionRecord[]>;
  skillRoots(): Promise<SkillRoot[]>;
}

/** A file that goes out with the next message of its conversation. */
type StagedAttachment = DisplayAttachment & AttachmentOwner;

export type ComposerSession = ReturnType<typeof createComposerSession>;

/** What the user adds to a message: files, and mentions of files, secrets, connections and skills. */
export function createComposerSession(input: ComposerInput) {
  const { desktop, userDataRoot, focusedConversation, focusedProject } = input;
  const store = createAttachmentStore(userDataRoot);
  /** By attachment id, in the order in which they were added. */
  const staged = new Map<string, StagedAttachment>();

  // Keeps the order of the map, so chips and the agent's list show files as they were added.
  const stagedFor = (conversationId: string | null) =>
    [...staged.values()].filter((each) => each.conversationId === conversationId);

  // Asks for the open conversation at the moment of the call, which after a slow copy may be
  // another than the one that got the file.
  function chips(): AttachmentChip[] {
    return stagedFor(focusedConversation()).map(({ id, label, image }) => ({
      id,
      label,
      image,
      available: true,
    }));
  }

  // Settles once, at the start of an action, where its files belong. Both a project and a
  // conversation are needed, since the store keeps files by the two together.
  async function requireOwner(): Promise<AttachmentOwner> {
    const conversationId = focusedConversation();
    const project = await focusedProject();
    if (!project || !conversationId) throw new Error(TURN_NOTICES.noProject);
    return { conversationId, projectId: project.id };
  }

  // Refuses or stages one file. The entry is set only after the copy is written, so a failure at
  // an earlier step leaves no entry behind.
  async function stageFile(owner: AttachmentOwner, source: string): Promise<void> {
    if (stagedFor(owner.conversationId).length >= MAX_ATTACHMENTS) {
      throw new Error("Could not attach files: too many attachments.");
    }
    // Links are resolved first, so that a link to the vault is compared by where it leads.
    const path = await realpath(source);
    // The vault's path may itself contain links. If it can't be resolved, for instance because
    // there is no vault yet, the path is compared as given.
    if (path === (await realpath(input.vaultFile).catch(() => input.vaultFile))) {
      throw new Error("Could not attach files: that file cannot be attached.");
    }
    const stats = await stat(path);
    if (!stats.isFile()) throw new Error("Could not attach files: only files can be attached.");
    if (stats.size === 0) throw new Error("Could not attach files: the file is empty.");
    if (stats.size > MAX_ATTACHMENT_BYTES) throw new Error(TOO_LARGE);
    // The limit is passed along although the size was just checked, because the file can grow in
    // between.
    const bytes = await readSmallFile(path, MAX_ATTACHMENT_BYTES);
    if (!bytes) throw new Error("Could not attach files: the file could not be read.");
    // The extension comes from the path the user gave, not from the target of a link.
    const copy = await store.add(owner, "file", extensionOf(source), bytes);
    // The agent gets a list with one file on each line.
    const label = basename(source).replace(/[\r\n]/g, " ");
    staged.set(copy.id, { ...owner, ...copy, label, image: isImageName(label) });
  }

  async function stageAll(
    owner: AttachmentOwner,
    paths: readonly string[],
  ): Promise<AttachmentChip[]> {
    // One after the other, because each file is counted against the limit before the next is
    // looked at; side by side, they could all pass at 19. Files staged before a failure stay.
    for (const path of paths) await stageFile(owner, path);
    return chips();
  }

  async function complete(payload: unknown): Promise<CompletionRow[]> {
    const request = parseCompletionRequest(payload);
    // An unreadable request ends here without asking for the project; without a project there are
    // no rows of any kind.
    const project = request && (await focusedProject());
    if (!project) return [];
    const { kind, query } = request;
    // Loads only what the asked kind needs, so that completing a file doesn't touch the keyring.
    switch (kind) {
      case "file":
        return fileCompletions(await projectFiles(project.path), query);
      case "vault":
        return vaultCompletions(await input.listSecrets(), project.id, query);
      case "connection":
        return connectionCompletions((await input.loadConnections?.()) ?? [], project, query);
      case "skill":
        return skillCompletions(await discoverComposerSkills(await input.skillRoots()), query);
    }
  }

  return {
    list: chips,

    async pick(): Promise<AttachmentChip[]> {
      // Taken before the dialog opens, so that the files go to this conversation even if another
      // is opened meanwhile.
      const owner = await requireOwner();
      // Falls back to the first window when none has focus. Without any window, the dialog is
      // opened with no parent.
      const parent = desktop.focusedWindow() ?? desktop.windows()[0];
      return stageAll(owner, await desktop.openFile({ multiple: true, ...(parent && { parent }) }));
    },

    drop: async (payload: unknown): Promise<AttachmentChip[]> =>
      stageAll(await requireOwner(), attachmentPaths(payload)),

    async pasteImage(): Promise<AttachmentChip[]> {
      const owner = await requireOwner();
      const bytes = await desktop.readClipboardImage();
      if (!bytes?.length) throw new Error("Could not paste image: the clipboard has no image.");
      if (bytes.length > MAX_ATTACHMENT_BYTES) throw new Error(TOO_LARGE);
      // The kind becomes the start of the file's name, from which `move` later tells a pasted
      // image from a file.
      const copy = await store.add(owner, "paste", ".png", bytes);
      staged.set(copy.id, { ...owner, ...copy, label: "Pasted image", image: true });
      return chips();
    },

    async remove(payload: unknown): Promise<AttachmentChip[]> {
      const id = isPlainObject(payload) ? payload.id : undefined;
      // Looks only in the open conversation. An unknown id, or a payload that is no object,
      // changes nothing and just returns the list.
      const attachment = stagedFor(focusedConversation()).find((each) => each.id === id);
      if (attachment) {
        // Forgotten before the file is deleted, so that a move under way notices at once and
        // doesn't carry it along.
        staged.delete(attachment.id);
        await store.remove(attachment, attachment.id, attachment.path);
      }
      return chips();
    },

    /** What can't be found, is locked or is not asked for properly gives no rows, and no error. */
    complete: (payload: unknown): Promise<CompletionRow[]> => complete(payload).catch(() => []),

    async thumbnails(payload: unknown): Promise<AttachmentPreview[]> {
      const request = parseThumbnailRequest(payload);
      return request ? thumbnails(userDataRoot, store, request) : [];
    },

    /** Which of the paths are files among the attachments. */
    async availability(payload: unknown): Promise<boolean[]> {
      // Resolved just as each path is, so that both sides compare alike. Without the folder, each
      // answer is false.
      const folder = await realpath(join(userDataRoot, "attachments")).catch(() => undefined);
      return Promise.all(
        attachmentPaths(payload).map(async (path) => {
          const real = await realpath(path).catch(() => undefined);
          if (!folder || !real || !isInsideRoot(folder, real, HOST_PATH_STYLE)) return false;
          return (await stat(real).catch(() => undefined))?.isFile() ?? false;
        }),
      );
    },

    /** The message as the agent gets it, or why its files can't go out. */
    async preview(
      conversationId: string,
      text: string,
    ): Promise<{ text: string; error: string | null }> {
      // The files are for the message that the user is still writing.
      if (isAnswerMessage(text)) return { text, error: null };
      const attachments = stagedFor(conversationId);
      for (const { path, image } of attachments) {
        // The copies may have changed or vanished on disk since they were staged. The first bad
        // one stops the message, and the text comes back without a list.
        const stats = await stat(path).catch(() => undefined);
        if (!stats?.isFile() || stats.size === 0) {
          const error = image ? "Could not read image attachment." : "Could not attach files.";
          return { text, error };
        }
        if (stats.size > MAX_ATTACHMENT_BYTES) return { text, error: TOO_LARGE };
      }
      return { text: attachmentPayload(text, attachments), error: null };
    },

    /**
     * The message is on its way, and its files with it; what was added since waits for the next one.
     * The copies stay for the agent.
     */
    commit(message: string): void {
      // The ids are read from the text itself, so it must be what `preview` returned. One that is
      // no longer staged is passed over.
      for (const { id } of displayAttachments(message)) staged.delete(id);
    },

    /**
     * The conversation goes on as another one, whose agent can read only that one's files. When one
     * can't go along, all of them stay.
     */
    async move(fromId: string, toId: string): Promise<void> {
      // Pairs each entry with its copy in the other conversation. `staged` isn't touched until it
      // is known whether all could be copied.
      const copies: { former: StagedAttachment; own: StagedAttachment }[] = [];
      let isWhole = false;
      try {
        for (const former of stagedFor(fromId)) {
          const { path, projectId, label, image } = former;
          const bytes = await readSmallFile(path, MAX_ATTACHMENT_BYTES);
          // Must come before the check of the bytes: a file removed during the reading may have
          // none, and that is no reason to fail the move.
          if (!staged.has(former.id)) continue;
          if (!bytes) throw new Error("Could not attach files.");
          const owner = { conversationId: toId, projectId };
          const kind = basename(path).startsWith("paste-") ? "paste" : "file";
          const copy = await store.add(owner, kind, extensionOf(path), bytes);
          copies.push({ former, own: { ...owner, ...copy, label, image } });
        }
        isWhole = true;
      } finally {
        // Picks the file of each pair that has to go. After a failure, or if the user removed the
        // entry, that is the new copy; otherwise the new entry takes over and the former file
        // goes. Nothing is awaited here, so no other call sees the entries half swapped.
        const leftOver = copies.map(({ former, own }) => {
          // The user may have removed it meanwhile.
          if (!isWhole || !staged.delete(former.id)) return own;
          staged.set(own.id, own);
          return former;
        });
        // Files are deleted last, when no entry points to them any more.
        for (const each of leftOver) await quietly(() => store.remove(each, each.id, each.path));
      }
    },

    readRoots: store.readRoots,
  };
}

/**
 * Accepts anything and never throws. Entries that are no strings, are empty or have 4096
 * characters or more are dropped first, and then the first 20 are kept, so bad ones don't use up
 * places.
 */
export function attachmentPaths(payload: unknown): string[] {
  const paths = isPlainObject(payload) && Array.isArray(payload.paths) ? payload.paths : [];
  return paths
    .filter((path): path is string => typeof path === "string" && path !== "")
    .filter((path) => path.length < 4096)
    .slice(0, MAX_ATTACHMENTS);
}
