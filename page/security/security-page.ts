/*
 * Joins the keyring card, the connection list and the policy tab into one page and switches
 * between its two tabs. refresh reads the security summary and paints the facts and lists from it,
 * then has the idle lock and the policy brought up to date. The keyring card and the connection
 * list call back after changes, which first informs the owner of the page through the hooks and
 * then refreshes it.
 */
import type { SecuritySummary } from "../../common/security-summary";
import { el } from "../shell/element";
import { settingsError } from "../shell/error-texts";
import { createLatestRequest } from "../shell/latest-request";
import { namedParts } from "../shell/named-parts";
import { createOneAtATime } from "../shell/one-at-a-time";
import { requireElement } from "../shell/page-regions";
import { userText } from "../shell/user-text";
import { mountConnectionList } from "./connection-list";
import { mountKeyringCard } from "./keyring-card";
import { mountPolicyTab } from "./policy-tab";

interface SecurityHooks {
  /** Reads the Key Pairs card anew. */
  refreshVault(): Promise<void>;
  onConnectionsChanged(): void;
  onPolicyChanged(): void;
}

/** The frame of the Security settings: what agents can reach, and what they may do. */
export function mountSecurity(hooks: SecurityHooks) {
  const section = requireElement("#settings-security");
  const parts = namedParts(section, ["keyring", "keyPairs", "database", "ssh", "paths", "mcp"]);
  const tabs = ["access", "policy"].map((name) => {
    const tab = section.querySelector<HTMLElement>(`#security-tab-${name}`);
    const panel = section.querySelector<HTMLElement>(`#security-${name}`);
    if (!tab || !panel) throw new Error("Missing security control");
    return { name, tab, panel };
  });
  const latest = createLatestRequest();
  // One instance for the policy tab and the keyring card, so both are held to the same limit
  // rather than to one each.
  const oneAtATime = createOneAtATime();
  const policyTab = mountPolicyTab(section, oneAtATime, hooks.onPolicyChanged);
  const keyringCard = mountKeyringCard(section, oneAtATime, async () => {
    await hooks.refreshVault();
    await refresh();
  });
  const connections = mountConnectionList(section, () => {
    hooks.onConnectionsChanged();
    return refresh();
  });

  // The steps run in order under one catch: if the summary can't be read, the other two are not
  // tried. The failure is shown on the keyring card, so callers may drop the promise.
  async function refresh() {
    try {
      await latest(vantor.security.summary(), paintSummary);
      await keyringCard.paintIdleLock();
      await policyTab.refresh();
    } catch (failure) {
      const title = settingsError(userText(failure), "The action could not be completed.");
      keyringCard.showNotice({ variant: "error", title });
    }
  }

  function paintSummary(next: SecuritySummary) {
    // Each name is both a part of the section and a field of the summary.
    for (const fact of ["keyring", "keyPairs", "database", "ssh"] as const) {
      parts[fact].textContent = String(next[fact]);
    }
    keyringCard.paint(next.keyringState);
    connections.show(next);
    const paths = next.paths.map(({ kind, path }) => `${kind} · ${path}`);
    const accounts = next.mcp.map(({ name, transport, tokenName }) =>
      [name, transport, tokenName ? `token name ${tokenName}` : "no token name"].join(" · "),
    );
    paintLines(parts.paths, paths, "No project or knowledge paths.");
    paintLines(parts.mcp, accounts, "No MCP accounts.");
  }

  // Not called while mounting, so the markup decides which panel is open at first.
  function showTab(name: string) {
    for (const { name: each, tab, panel } of tabs) {
      tab.ariaSelected = String(each === name);
      panel.hidden = each !== name;
    }
  }

  for (const { name, tab } of tabs) tab.addEventListener("click", () => showTab(name));
  void refresh();

  return {
    refresh,
    refreshProjects: connections.refreshProjects,
    /** For whoever comes to create the keyring, or to unlock it. */
    showAccess() {
      // Comes before the focus, since a field inside a hidden panel can't take it.
      showTab("access");
      keyringCard.focusPassphrase();
    },
  };
}

function paintLines(list: HTMLElement, lines: readonly string[], empty: string) {
  const shown = lines.length > 0 ? lines : [empty];
  list.replaceChildren(...shown.map((line) => el("li", {}, line)));
}
