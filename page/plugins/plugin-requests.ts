import type {
  PluginActionPayload,
  PluginActionResult,
  PluginManagerQuery,
  PluginManagerSnapshot,
} from "../../common/plugins";
import type { ProjectSummary } from "../../common/projects";
import { settingsError } from "../shell/error-texts";
import { userText } from "../shell/user-text";

export interface PluginView {
  snapshot: PluginManagerSnapshot;
  /** Known while the shown plug-in has connections, which may be bound to them. */
  projects: readonly ProjectSummary[];
}

interface RequestHooks {
  query(): PluginManagerQuery;
  /** With what there is to tell in place of the last action's outcome. */
  paint(view: PluginView, message: string): void;
  tell(message: string): void;
}

/** Answers nothing when it was dropped or has failed. */
export type PluginAct = (
  action: string,
  payload: Partial<PluginActionPayload>,
  follow?: (result: PluginActionResult) => void,
) => Promise<PluginActionResult | undefined>;

export type PluginRequests = ReturnType<typeof createPluginRequests>;

/** One request at a time: what the user does meanwhile is dropped. */
export function createPluginRequests({ query, paint, tell }: RequestHooks) {
  let isBusy = false;
  let shown: PluginView | undefined;

  async function load(message: string) {
    const snapshot = await vantor.plugins.snapshot(query());
    const known = shown?.projects ?? [];
    const projects = snapshot.detail?.connections.length
      ? await vantor.projects.list().catch(() => known)
      : known;
    shown = { snapshot, projects };
    paint(shown, message);
  }

  async function refresh(message = ""): Promise<void> {
    if (isBusy) return;
    isBusy = true;
    try {
      let asked: string;
      do {
        asked = JSON.stringify(query());
        await load(message);
        // Else another tab than the chosen one would go on being shown.
      } while (asked !== JSON.stringify(query()));
    } catch (failure) {
      tell(failureText(failure));
    } finally {
      isBusy = false;
    }
  }

  /** `follow` changes the page by the result before that is shown. */
  const act: PluginAct = async (action, payload, follow) => {
    if (isBusy) {
      // A choice that was dropped may not look as if it were taken.
      if (shown) paint(shown, "");
      return undefined;
    }
    isBusy = true;
    let result: PluginActionResult | undefined;
    let message = "";
    try {
      result = await vantor.plugins.action({ action, payload });
      follow?.(result);
    } catch (failure) {
      message = failureText(failure);
    } finally {
      isBusy = false;
    }
    await refresh(message);
    return result;
  };

  return { refresh, act };
}

function failureText(failure: unknown) {
  return settingsError(userText(failure), "The action could not be completed.");
}
