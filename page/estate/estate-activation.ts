export interface EstateActivationHooks {
  reloadProjects(): Promise<unknown>;
  showEditor(): void;
}

/** Makes a project the one that is worked on. Answers false when the main process won't have it. */
export async function activateEstateProject(
  projectId: string,
  { reloadProjects, showEditor }: EstateActivationHooks,
): Promise<boolean> {
  const { ok, projectId: activated, root } = await vantor.estate.activate({ projectId });
  if (!ok || activated !== projectId || root === "") return false;
  await vantor.agent.focusGrant({ rootId: projectId });
  await reloadProjects();
  showEditor();
  return true;
}
