import { isSamePathList } from "../../../common/memory-documents";
import type {
  MemoryArchivePreview,
  MemoryArchiveResult,
  MemoryRestoreResult,
} from "../../../common/memory-engine";
import { engineFailure } from "./engine-text";
import type { LocalMemory } from "./local-memory";

interface MemoryArchiveInput {
  /** Fails with why there is no engine. */
  localMemory(): Promise<
    Pick<LocalMemory, "archivePreview" | "archiveExecute" | "get" | "restore">
  >;
  /** The engine's index holds other documents now. */
  onChange(): void;
}

export type MemoryArchive = ReturnType<typeof createMemoryArchive>;

/** Moves documents from the disk into the engine's index and back, as the user has confirmed. */
export function createMemoryArchive({ localMemory, onChange }: MemoryArchiveInput) {
  async function preview(project: string): Promise<MemoryArchivePreview> {
    if (project === "") return refused("Archive failed: no project selected.");
    try {
      const { ok, paths, message } = await (await localMemory()).archivePreview(project);
      return ok ? { ok, paths, message: "" } : refused(message || "Archive preview failed.");
    } catch (error) {
      return refused(error);
    }
  }

  async function execute(project: string, confirmed: string[]): Promise<MemoryArchiveResult> {
    if (project === "" || confirmed.length === 0) {
      return { ...refused("Archive failed: nothing was confirmed."), changed: false };
    }
    const fresh = await preview(project);
    if (!fresh.ok) return { ...fresh, changed: false };
    if (!isSamePathList(fresh.paths, confirmed)) {
      const message = "The archive preview changed. Confirm the updated list.";
      return { ok: false, changed: true, paths: fresh.paths, message };
    }
    try {
      const { ok, paths, message } = await (await localMemory()).archiveExecute(project);
      if (ok && isSamePathList(paths, confirmed)) return { ok, changed: false, paths, message: "" };
      const failure = engineFailure(ok ? "" : message, "Archive failed.");
      return { ok: false, changed: false, paths, message: failure };
    } catch (error) {
      const message = engineFailure(error, "Archive failed.");
      return { ok: false, changed: false, paths: [], message };
    } finally {
      onChange();
    }
  }

  async function restore(project: string, path: string): Promise<MemoryRestoreResult> {
    if (project === "" || path === "") {
      return { ok: false, message: "Restore failed: no archived document was selected." };
    }
    try {
      const memory = await localMemory();
      const { ok, document } = await memory.get(path, project);
      if (!ok || document?.storage !== "db_only") {
        return { ok: false, message: "Only archived documents can be restored." };
      }
      const restored = await memory.restore(path, project);
      if (restored.ok) return { ok: true, message: "" };
      return { ok: false, message: engineFailure(restored.message, "Restore failed.") };
    } catch (error) {
      return { ok: false, message: engineFailure(error, "Restore failed.") };
    } finally {
      onChange();
    }
  }

  return { preview, execute, restore };
}

function refused(reason: unknown): MemoryArchivePreview {
  return { ok: false, paths: [], message: engineFailure(reason, "Archive preview failed.") };
}
