import { shortcutKey } from "../../common/shortcut-key";
import type { BrowserEvent, BrowserGrants } from "../../common/views";
import { BLANK_PAGE, hostOf, isAllowedBrowserUrl } from "../../common/web-address";
import { el } from "../shell/element";
import { safeProductMessage } from "../shell/error-texts";
import { userText } from "../shell/user-text";
import { createAddressBox } from "./address-box";
import { toolButton } from "./tool-button";
import { createViewPlace } from "./view-place";

const ADDRESS_REFUSED =
  "Enter an HTTP or HTTPS URL. Search queries and custom schemes are not supported.";

type TabState = Extract<BrowserEvent, { kind: "state" }>;

interface BrowserHostOptions {
  sessionId: string;
  /** A blank page without one. */
  initialUrl?: string;
  /** The tab's name and what the agents may do have changed. */
  onState(): void;
  /** Something to tell the user; an empty text takes back what was told. */
  onStatus(message: string): void;
}

export type BrowserHost = ReturnType<typeof createBrowserHost>;

/** A web page with its toolbar. It stays the same for as long as its tab is open. */
export function createBrowserHost(options: BrowserHostOptions) {
  const { sessionId, initialUrl, onState, onStatus } = options;
  const { browser } = vantor;
  const tab = { sessionId };
  let state: TabState | undefined;

  const address = createAddressBox({
    onGo(url) {
      onStatus("");
      browser.navigate({ ...tab, url }).catch(showFailure);
      // Its view is made anew when the first one could not be.
      tell(browser.attach(tab));
      place.focus();
    },
    onRefuse: () => onStatus(ADDRESS_REFUSED),
  });
  const back = toolButton("←", "Back", () => tell(browser.back(tab)));
  const forward = toolButton("→", "Forward", () => tell(browser.forward(tab)));
  const reload = toolButton("↻", "Reload", () => tell(browser.reload(tab)));
  const inspect = toolButton("Inspect", "Open DevTools (F12)", () =>
    tell(browser.openDevTools(tab)),
  );
  const openLabel = "Open current URL in the default browser";
  const external = toolButton("Open externally", openLabel, openExternally);
  // The boxes say what holds: the next state tells, and until then the last one does.
  const grants = createGrantBoxes((wanted) => browser.setGrant({ ...tab, ...wanted }).catch(paint));
  const toolbar = el(
    "div",
    { className: "browser-toolbar", role: "toolbar", ariaLabel: "Browser" },
    back,
    forward,
    reload,
    address.element,
    inspect,
    external,
    grants.element,
  );

  browser.create({ ...tab, url: initialUrl }).catch(showFailure);
  const place = createViewPlace(sessionId, browser);
  const host = { className: "view-host", ariaLabel: "Vantor Browser" };
  const element = el("section", host, toolbar, place);

  function showFailure(failure: unknown) {
    onStatus(safeProductMessage(userText(failure)));
  }

  function paint() {
    const url = state?.url ?? initialUrl ?? "";
    const isBlank = url === "" || url.toLowerCase() === BLANK_PAGE;
    address.show(isBlank ? "" : url, state?.answers);
    back.disabled = !state?.canGoBack;
    forward.disabled = !state?.canGoForward;
    inspect.hidden = !state?.hasDevTools;
    external.disabled = isBlank;
    grants.show(state);
    // A disabled button would keep the keyboard, and no shortcut would do anything.
    if (toolbar.querySelector(":focus:disabled")) place.focus();
  }

  function openExternally() {
    const url = state?.url ?? initialUrl ?? "";
    if (!isAllowedBrowserUrl(url)) return;
    vantor.app
      .openExternal(url)
      .catch((failure) => onStatus(userText(failure) || "Could not open the default browser."));
  }

  /** While the keyboard is in the toolbar or in the page itself. */
  function takeKey(event: KeyboardEvent) {
    const key = event.ctrlKey ? `Ctrl+${shortcutKey(event)}` : event.key;
    const act = {
      F12: () => inspect.click(),
      "Ctrl+l": address.focus,
      "Ctrl+r": () => reload.click(),
    }[key];
    if (!act || event.defaultPrevented || event.shiftKey || event.altKey) return;
    event.preventDefault();
    act();
  }

  element.addEventListener("keydown", takeKey);
  paint();

  return {
    sessionId,
    element,
    focusAddress: address.focus,
    takeKey,
    /** Why the page stays where it is. */
    showStatus(message: string) {
      address.giveUp();
      onStatus(message);
    },
    end: () => tell(browser.destroy(tab)),
    applyState(next: TabState) {
      state = next;
      paint();
      onState();
    },
    get url(): string {
      return state?.url ?? initialUrl ?? "";
    },
    get title(): string {
      return state?.title.trim() || "Browser";
    },
    /** What agents may do with the page; empty when they don't see it. */
    get grantStatus(): string {
      if (!state?.shared) return "";
      if (!state.control) return "Shared with agent · view only";
      const name = hostOf(state.url);
      return name ? `Control on · ${name}` : "Control on";
    },
  };
}

/** It failed because the tab is gone, and who closed it waits for nothing. */
function tell(request: Promise<void>) {
  request.catch(() => undefined);
}

/** Nobody controls what is not shared. */
function createGrantBoxes(onChange: (wanted: BrowserGrants) => void) {
  const shared = grantBox("Agent view", "Share this browser tab's rendered state with agents");
  const control = grantBox(
    "Control",
    "While checked, Execute-mode agents may click, type, and submit on this tab. Global Policy Block still refuses. Uncheck or stop the chat to take control back.",
  );
  const element = el("span", { className: "browser-grants" }, shared.label, control.label);

  function show(grants?: BrowserGrants) {
    shared.box.checked = grants?.shared ?? false;
    control.box.checked = grants?.control ?? false;
    control.box.disabled = !shared.box.checked;
  }

  element.addEventListener("change", () => {
    const isShared = shared.box.checked;
    const wanted = { shared: isShared, control: isShared && control.box.checked };
    show(wanted);
    onChange(wanted);
  });
  return { element, show };
}

function grantBox(text: string, title: string) {
  const box = el("input", { type: "checkbox", title, ariaLabel: title });
  return { box, label: el("label", { title }, box, text) };
}
