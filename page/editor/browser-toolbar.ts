import type { BrowserEvent } from "../../common/views";
import {
  BLANK_PAGE,
  hostOf,
  isAllowedBrowserUrl,
  normalizeBrowserUrl,
} from "../../common/web-address";
import { el } from "../shell/element";
import { safeProductMessage } from "../shell/error-texts";
import { leaveFocus } from "../shell/keep-focus";
import { userText } from "../shell/user-text";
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
  /** The user is writing another address. */
  let isTyping = false;
  /** The address of the page from which the user has asked for another one. */
  let left: string | undefined;

  const back = toolButton("←", "Back", () => tell(browser.back(tab)));
  const forward = toolButton("→", "Forward", () => tell(browser.forward(tab)));
  const reload = toolButton("↻", "Reload", () => tell(browser.reload(tab)));
  const address = el("input", {
    type: "text",
    className: "browser-address",
    placeholder: "https:// or localhost URL",
    ariaLabel: "Browser address",
    title: "Browser address",
    spellcheck: false,
    autocomplete: "off",
  });
  const go = toolButton("Go", "Navigate", navigate);
  const inspect = toolButton("Inspect", "Open DevTools (F12)", () =>
    tell(browser.openDevTools(tab)),
  );
  const external = toolButton(
    "Open externally",
    "Open current URL in the default browser",
    openExternally,
  );
  const shared = grantBox("Agent view", "Share this browser tab's rendered state with agents");
  const control = grantBox(
    "Control",
    "While checked, Execute-mode agents may click, type, and submit on this tab. Global Policy Block still refuses. Uncheck or stop the chat to take control back.",
  );
  const toolbar = el(
    "div",
    { className: "browser-toolbar", role: "toolbar", ariaLabel: "Browser" },
    ...[back, forward, reload, address, go, inspect, external],
    el("span", { className: "browser-grants" }, shared.label, control.label),
  );
  const element = el("section", { className: "view-host", ariaLabel: "Vantor Browser" }, toolbar);

  browser
    .create({ ...tab, url: initialUrl })
    .catch((failure) => onStatus(safeProductMessage(userText(failure))));
  const place = createViewPlace(sessionId, browser);
  element.append(place);

  function paint() {
    const { url = initialUrl ?? "", canGoBack = false, canGoForward = false } = state ?? {};
    const isBlank = url === "" || url.toLowerCase() === BLANK_PAGE;
    back.disabled = !canGoBack;
    forward.disabled = !canGoForward;
    external.disabled = isBlank;
    inspect.hidden = !state?.hasDevTools;
    paintAddress(isBlank ? "" : url);
    shared.box.checked = state?.shared ?? false;
    control.box.checked = state?.control ?? false;
    control.box.disabled = !shared.box.checked;
  }

  function paintAddress(shown: string) {
    // The page that the user has left stays until the next one comes.
    if (isTyping || (state && state.url === left)) return;
    left = undefined;
    if (address.value === shown) return;
    address.value = shown;
    if (document.activeElement === address) address.select();
  }

  function navigate() {
    const url = normalizeBrowserUrl(address.value);
    if (url === undefined) return onStatus(ADDRESS_REFUSED);
    isTyping = false;
    left = state?.url;
    address.value = url;
    onStatus("");
    tell(browser.navigate({ ...tab, url }));
    place.focus();
  }

  function openExternally() {
    const url = state?.url ?? "";
    if (!isAllowedBrowserUrl(url) || url.toLowerCase() === BLANK_PAGE) return;
    vantor.app
      .openExternal(url)
      .catch((failure) => onStatus(userText(failure) || "Could not open the default browser."));
  }

  function focusAddress() {
    address.focus();
    address.select();
  }

  function grant() {
    const grants = {
      shared: shared.box.checked,
      control: shared.box.checked && control.box.checked,
    };
    control.box.disabled = !grants.shared;
    // The boxes say what holds: the next state does, and until then the last one.
    browser.setGrant({ ...tab, ...grants }).catch(paint);
  }

  /** What the user can do about the page while the keyboard is in the toolbar or in the page itself. */
  function takeKey(event: KeyboardEvent) {
    const key = event.ctrlKey ? `Ctrl+${event.key.toLowerCase()}` : event.key;
    const act = {
      F12: () => inspect.click(),
      "Ctrl+l": focusAddress,
      "Ctrl+r": () => reload.click(),
    }[key];
    if (!act || event.defaultPrevented || event.shiftKey || event.altKey) return;
    event.preventDefault();
    act();
  }

  // Whoever clicks on "Go" has not turned away from what was typed.
  go.addEventListener("mousedown", leaveFocus);
  address.addEventListener("input", () => {
    isTyping = true;
  });
  address.addEventListener("keydown", (event) => {
    if (event.isComposing) return;
    if (event.key === "Enter") navigate();
    else if (event.key === "Escape") {
      isTyping = false;
      left = undefined;
      paint();
      address.select();
    } else return;
    event.preventDefault();
  });
  address.addEventListener("blur", ({ relatedTarget }) => {
    // The window itself has lost the keyboard, or the button that goes there has it.
    if (relatedTarget === go || document.activeElement === address) return;
    isTyping = false;
    paint();
  });
  for (const { box } of [shared, control]) box.addEventListener("change", grant);
  element.addEventListener("keydown", takeKey);
  paint();

  return {
    sessionId,
    element,
    focusAddress,
    takeKey,
    /** Why the page stays where it is. */
    showStatus(message: string) {
      left = undefined;
      paint();
      onStatus(message);
    },
    end: () => tell(browser.destroy(tab)),
    applyState(next: TabState) {
      state = next;
      paint();
      onState();
    },
    get title(): string {
      return state?.title.trim() || "Browser";
    },
    /** What agents may do with the page; empty when they don't see it. */
    get grantStatus(): string {
      if (!state?.shared) return "";
      if (!state.control) return "Shared with agent · view only";
      const host = hostOf(state.url);
      return host ? `Control on · ${host}` : "Control on";
    },
  };
}

/** It failed because the tab is gone, and who closed it waits for nothing. */
function tell(request: Promise<void>) {
  request.catch(() => undefined);
}

function toolButton(text: string, label: string, onclick: () => void) {
  return el("button", { type: "button", ariaLabel: label, title: label, onclick }, text);
}

function grantBox(text: string, title: string) {
  const box = el("input", { type: "checkbox", title, ariaLabel: title });
  return { box, label: el("label", { title }, box, text) };
}
