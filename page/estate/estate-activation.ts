interface EstateActivationHooks {
  /** Makes every panel follow. */
  focusProject(projectId: string): Promise<unknown>;
  showEditor(): void;
}

/** Makes a project the one that is worked on. Answers false when the main process won't have it. */
export async function activateEstateProject(
  projectId: string,
  { focusProject, showEditor }: EstateActivationHooks,
): Promise<boolean> {
  const { ok, projectId: activated, root } = await vantor.estate.activate({ projectId });
  if (!ok || activated !== projectId || root === "") return false;
  await focusProject(projectId);
  showEditor();
  return true;
}
