import { mountAugmentations } from "../augmentations/augmentations-pane";
import { installProjectAccess } from "../files/access-prompts";
import { mountPlugins } from "../plugins/plugins-page";
import { createSubagentPolicy } from "../settings/subagent-policy";
import { mountAppearance } from "../shell/frame/appearance-page";
import { createThemeShow } from "../shell/frame/theme";
import { showTruncatedText } from "../shell/frame/truncated-text";
import { paintIcons } from "../shell/icons";
import { PANEL_REGIONS, requireRegion, WINDOW_REGIONS } from "../shell/page-regions";
import { recoverFromCrash } from "./crash-recovery";
import { createEditorPreferences } from "./editor-preferences";
import type { Panels } from "./panels";
import { wireAbout } from "./wire-about";
import { wireAccount } from "./wire-account";
import { wireChat } from "./wire-chat";
import { installDialogs } from "./wire-dialogs";
import { wireEditor } from "./wire-editor";
import {
  followFilesystem,
  followOtherWindows,
  startsBlank,
  wireEstate,
  wireFiles,
  wireKnowledge,
  wireManageScope,
} from "./wire-files";
import { wireGit } from "./wire-git";
import { wireLanguages } from "./wire-languages";
import { wireMcp } from "./wire-mcp";
import { wireMemory } from "./wire-memory";
import { wireProviders } from "./wire-providers";
import { wireSafeguard, wireSecurity, wireStatusStrip } from "./wire-security";
import { wireShell } from "./wire-shell";
import { wireTasks } from "./wire-tasks";
import { wireTerminal } from "./wire-terminal";
import { createWorkspace } from "./workspace";

/**
 * Builds the window, once. It waits six times and nowhere else: what runs between two waits runs
 * without interruption, so a mount starts its requests and returns. The first region that lacks
 * something stops everything after it.
 *
 * A new panel joins with a `wire…` function of its own: it mounts the panel, hands it hooks that
 * reach the others through `panels`, and puts there what others may do with it.
 */
export async function startPage(): Promise<void> {
  // Fails on a system that Vantor doesn't know. The window's frame is the system's own everywhere.
  await vantor.platform.get();

  paintIcons();
  showTruncatedText();
  const projectAccess = installProjectAccess();
  WINDOW_REGIONS.forEach(requireRegion);
  const panels: Panels = {};
  wireAbout(panels);
  PANEL_REGIONS.forEach(requireRegion);
  installDialogs();

  const workspace = createWorkspace(panels);
  const editorPreferences = createEditorPreferences(panels);
  const showTheme = createThemeShow();
  wireEditor(panels, workspace, editorPreferences.commit);
  wireSafeguard(panels);
  wireChat(panels, workspace);
  wireSecurity(panels);
  wireAccount(panels);
  wireGit(panels, workspace);
  wireLanguages(panels, workspace);
  wireTasks(panels, workspace);
  wireKnowledge(panels);
  wireMcp(panels, workspace);
  wireTerminal(panels, workspace);
  wireProviders(panels);
  wireMemory(panels);
  panels.augmentations = mountAugmentations();
  mountPlugins();
  const settings = await vantor.settings.get();

  const { refreshSubagentPolicy } = createSubagentPolicy();
  await refreshSubagentPolicy();

  showTheme(settings.theme);
  editorPreferences.bindEditorSettings(settings);
  await mountAppearance({ showTheme, fallbackTheme: settings.theme });

  wireShell(panels, workspace, editorPreferences.toggleWordWrap, settings.shell);
  wireStatusStrip(panels);
  const filesReady = wireFiles(panels, workspace, projectAccess.manage);
  wireManageScope(panels);
  wireEstate(panels, workspace);
  followFilesystem(panels, workspace);
  followOtherWindows(panels, workspace);
  await filesReady;
  await recoverFromCrash(panels, workspace);
  if (!startsBlank()) void panels.editor?.reopenKeptTabs();
  void panels.account?.refresh();
}
