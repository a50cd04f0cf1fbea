import type { EditorContextMenuRequest, PlatformInfo } from "../../common/platform";
import type { Appearance, SettingsPatch, StoredSettings } from "../../common/settings";
import type { StatusStripSnapshot } from "../../common/status-strip";

export interface CoreRequests {
  "vantor:platform:get": () => PlatformInfo;
  "vantor:app:quit": () => void;
  "vantor:app:newWindow": () => void;
  "vantor:app:openExternal": (url: string) => void;
  /** All that the page has unsaved, by names of its own. Null stands for a text that has not changed. */
  "vantor:app:keepUnsaved": (texts: Record<string, string | null>) => void;
  /** What the window's last page had unsaved when it crashed; null when it did not crash. */
  "vantor:app:unsavedBeforeCrash": () => Record<string, string> | null;
  /** Opens one of the maker's pages; none for an id that stands for no page. */
  "vantor:about:open": (link: string) => void;
  "vantor:settings:get": () => StoredSettings;
  "vantor:settings:patch": (patch: SettingsPatch) => StoredSettings;
  "vantor:appearance:get": () => Appearance;
  "vantor:appearance:patch": (patch: Partial<Appearance>) => Appearance;
  "vantor:appearance:reset": () => Appearance;
  "vantor:status:strip": () => StatusStripSnapshot;
  "vantor:clipboard:read-text": () => string;
  "vantor:clipboard:write-text": (request: { text: string }) => void;
  /** The id of the chosen item; null when the menu closed without a choice. */
  "vantor:editor:contextMenu": (request: EditorContextMenuRequest) => string | null;
}

export interface CoreEvents {
  "vantor:window:fullscreen": boolean;
}
