/*
 * Builds the menu that opens a terminal with a chosen profile or changes the default one, and
 * keeps a hidden select in step with it. Each paint makes all items anew from the state, so they
 * hold no state of their own, and the caller has to paint again when the catalog changes.
 */
import { el } from "../shell/element";
import { elements } from "../shell/elements";
import { enabledProfiles, type PanelState } from "./panel-state";
import { bindSubmenu, menuItem } from "./terminal-menus";

interface ProfileMenuHooks {
  open(profileId: string): void;
  setDefault(profileId: string): Promise<void>;
}

/**
 * Keyed by catalogState and shown only when no profile is enabled; "ready" therefore means that
 * the catalog was read but offers nothing to open.
 */
const WITHOUT_PROFILES = {
  loading: "Loading terminal profiles…",
  error: "Terminal profiles could not be loaded.",
  ready: "Enable a profile in Settings → Terminal",
};

/** A new terminal with any of the shells, and which one the others start with. */
export function createProfileMenu(state: PanelState, { open, setDefault }: ProfileMenuHooks) {
  const { menu, options, chooser } = elements({
    menu: "details#terminal-profile-menu",
    options: "#terminal-profile-options",
    /** Hidden: the enabled profiles for whoever reads the page by its fields. */
    chooser: "select#terminal-profile",
  });
  function defaultChoices() {
    const { defaultProfileId } = state.catalog;
    const choices = enabledProfiles(state).map(({ id, name }) => {
      const item = menuItem(labelOf(id, name), async () => {
        // Keeps a second click from sending the same request while the first is under way.
        item.disabled = true;
        await setDefault(id);
        item.disabled = false;
      });
      item.role = "menuitemradio";
      item.ariaChecked = String(id === defaultProfileId);
      return item;
    });
    const trigger = menuItem("Select Default Profile", () => undefined);
    trigger.className = "terminal-submenu";
    trigger.ariaHasPopup = "menu";
    trigger.append(el("span", { ariaHidden: "true" }, "›"));
    const submenu = el("div", { className: "terminal-choices", role: "menu" }, ...choices);
    submenu.ariaLabel = "Select Default Profile";
    // The trigger and its submenu are new at each paint, so they have to be bound each time.
    bindSubmenu(trigger, submenu).fold();
    return [trigger, submenu];
  }

  // A const, yet used in defaultChoices above: that runs only from paint, when this is already
  // set.
  const labelOf = (id: string, name: string) =>
    id === state.catalog.defaultProfileId ? `${name} (Default)` : name;

  return function paint() {
    const enabled = enabledProfiles(state);
    const profiles = enabled.map(({ id, name }) =>
      menuItem(labelOf(id, name), () => {
        chooser.value = id;
        menu.open = false;
        open(id);
      }),
    );
    options.replaceChildren(
      ...(profiles.length > 0
        ? [...profiles, el("hr"), ...defaultChoices()]
        : [menuItem(WITHOUT_PROFILES[state.catalogState])]),
    );
    // Read before the options are replaced, as the value goes with them. If "a" was chosen and
    // only "b" and "c" are enabled now, the default is taken instead.
    const chosen = chooser.value;
    chooser.replaceChildren(...enabled.map(({ id, name }) => el("option", { value: id }, name)));
    const isThere = enabled.some(({ id }) => id === chosen);
    chooser.value = isThere ? chosen : (state.catalog.defaultProfileId ?? "");
  };
}
