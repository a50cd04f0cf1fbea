import { SCOPE_TABS, type ScopeTab } from "../../common/scope";
import { elements } from "../shell/elements";
import { openSidebarSection } from "../shell/frame/sidebar-sections";
import { addScopeFolder } from "./add-scope-folder";

interface ScopeButtonsHooks {
  manage(tab: ScopeTab): unknown;
  /** Settles when the new folder is shown. */
  onAdded(): Promise<void>;
}

/** The buttons above the projects and the knowledge folders: to manage the scope, or to add to it. */
export function mountScopeButtons({ manage, onAdded }: ScopeButtonsHooks) {
  const places = {
    workspace: elements({
      shortcut: "button#files-shortcut-workspace",
      add: "button#files-add-folder",
      error: "#project-error",
    }),
    knowledge: elements({
      shortcut: "button#files-shortcut-knowledge",
      add: "button#knowledge-add-folder",
      error: "#knowledge-error",
    }),
  };

  /** One at a time, whichever button began it. */
  async function addFolder(tab: ScopeTab) {
    const { add: opener, error } = places[tab];
    const setBusy = (isBusy: boolean) => {
      for (const { add } of Object.values(places)) add.disabled = isBusy;
    };
    setBusy(true);
    error.textContent = "";
    const outcome = await addScopeFolder(tab);
    if (outcome.status === "applied") {
      await onAdded();
      openSidebarSection(opener);
    }
    if (outcome.status === "error") {
      error.textContent = outcome.error ?? "Could not add the folder.";
    }
    setBusy(false);
    // A disabled button loses the keyboard.
    if (document.activeElement === document.body) opener.focus();
  }

  for (const tab of SCOPE_TABS) {
    places[tab].shortcut.addEventListener("click", () => manage(tab));
    places[tab].add.addEventListener("click", () => addFolder(tab));
  }
}
