import { createSerialQueue } from "../../base/serial-queue";
import type { AgentHostInputs } from "./agent-host-inputs";

/** The project that the window's panels are about. It does not decide where a turn runs. */
export function createProjectFocus({ projects }: Pick<AgentHostInputs, "projects">) {
  const inTurn = createSerialQueue();
  let focusedRootId: string | null = null;
  /** Of several requests at once, the one that began last counts. */
  let latest = 0;

  const rootOpens = (rootId: string) => projects.resolveProjectPath({ rootId, relativePath: "" });

  return {
    rootId: () => focusedRootId,

    /** Fails for a project that is not registered or can't be found. */
    async focus(rootId: string): Promise<void> {
      latest += 1;
      const own = latest;
      await rootOpens(rootId);
      if (own === latest) focusedRootId = rootId;
    },

    /** The primary project, or none when there is none or it can't be found. */
    focusPrimary: (): Promise<void> =>
      inTurn(async () => {
        const [primary] = await projects.loadProjects();
        const opens = primary && (await rootOpens(primary.id).catch(() => undefined));
        focusedRootId = primary && opens !== undefined ? primary.id : null;
      }),
  };
}
