import type { AgentHostInputs } from "./turns/agent-host-inputs";

/** The project that the window's panels are about. It does not decide where a turn runs. */
export function createProjectFocus({
  projects,
  onFocusChange,
}: Pick<AgentHostInputs, "projects" | "onFocusChange">) {
  let focusedRootId: string | null = null;
  let begun = 0;
  /** The request that has decided the focus. One that began before it comes too late. */
  let decisive = 0;

  /** A project on a slow disk is found late: of several requests, the one that began last counts. */
  async function focusOn(find: () => Promise<string | null>): Promise<void> {
    begun += 1;
    const own = begun;
    const rootId = await find();
    if (own < decisive) return;
    decisive = own;
    if (rootId === focusedRootId) return;
    focusedRootId = rootId;
    onFocusChange?.();
  }

  const rootOpens = (rootId: string) => projects.resolveProjectPath({ rootId, relativePath: "" });

  return {
    rootId: () => focusedRootId,

    /** Fails for a project that is not registered or can't be found. */
    focus: (rootId: string): Promise<void> =>
      focusOn(async () => {
        await rootOpens(rootId);
        return rootId;
      }),

    /** The first project on show, or none when there is none or it can't be found. */
    focusPrimary: (): Promise<void> =>
      focusOn(async () => {
        const primary = (await projects.loadProjects()).find(({ visible }) => visible);
        const opens = primary && (await rootOpens(primary.id).catch(() => undefined));
        return primary && opens !== undefined ? primary.id : null;
      }),
  };
}
