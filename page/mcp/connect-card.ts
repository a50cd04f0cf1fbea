/*
 * Builds the card of one service and wires its controls to the `mcp` calls of `vantor`. `show`
 * takes in a stored connection, keeps it in `saved` and repaints the parts from it; the click
 * handlers read `saved` later, when they run. Most work passes through `actions.run`, a sign-in
 * through `actions.signIn`, and both report through the shared `feedback`. After a change the
 * handlers call `reload`, which shows the stored state afresh, so they never set `saved`
 * themselves.
 */
import type { McpConnectionSummary } from "../../common/mcp-connections";
import type { McpCatalogService } from "../../common/mcp-services";
import type { SecurityPolicyView } from "../../common/security-policy";
import { el } from "../shell/element";
import { lucideIcon } from "../shell/icons";
import { createFocusKeeper } from "../shell/keep-focus";
import { createCardActions } from "./card-actions";
import { createCardFeedback } from "./card-feedback";
import { createConnectionFields, type McpProjects } from "./connection-fields";
import { createConnectionPolicyBlock, createPolicyBlock } from "./connection-policy";
import {
  authenticateLabel,
  mcpConnectionActionLabel,
  mcpConnectionDot,
  mcpConnectionStatus,
} from "./connection-status";
import { createDiagnostics } from "./diagnostics";
import { mcpStoredStatusNotice } from "./failure-notices";
import { button, disclosure, field } from "./form-controls";
import { requireOpenKeyring } from "./open-keyring";
import { mcpServiceVisible } from "./service-groups";
import { serviceLogo } from "./service-logo";
import { createToolPermissions } from "./tool-permissions";

export interface CardHooks extends McpProjects {
  /** Shows every connection as it is stored now. */
  reload(): Promise<unknown>;
}

/** One service of the catalog: how its connection stands, and all that one can do with it. */
export function createConnectCard(service: McpCatalogService, hooks: CardHooks) {
  const { mcp } = vantor;
  const { reload } = hooks;
  // Undefined as long as the service has no connection. Handlers that need an id look here when
  // they run, so they work on what was shown last.
  let saved: McpConnectionSummary | undefined;

  const nickname = el("em", { className: "truncate" });
  const dot = el("span", { className: "mcp-dot" });
  const statusText = el("span");
  const statusNote = el("span", { className: "text-muted" });
  const inlineToken = el("input", {
    type: "password",
    autocomplete: "off",
    spellcheck: false,
    placeholder: "Access token",
    ariaLabel: `${service.name} access token`,
  });
  const primary = button("Connect", "primary", clickConnect);

  const feedbackHost = el("div", { className: "mcp-feedback", hidden: true });
  const feedback = createCardFeedback(feedbackHost);
  // The callback names controls that are declared further down, so it can run only once the whole
  // card is built. The two sign-in buttons are not in its list: a second sign-in may begin while
  // one is waiting, and `isNewest` in `connect` deals with that.
  const actions = createCardActions(feedback, (isSigningIn) => {
    for (const control of [save, remove, checkReadiness, fields.loadScopes, ownPart]) {
      control.disabled = isSigningIn;
    }
  });

  const fields = createConnectionFields(service, {
    ...hooks,
    onProblem: (title) => feedback.show({ variant: "error", title }),
    onLoadScopes: loadScopes,
  });
  const token = field("Access token", "password");
  const authenticate = button("", "", clickConnect);
  // Enter in either token field does the same as the button. A held key repeats the event, and
  // `repeat` keeps that from starting several sign-ins.
  for (const input of [inlineToken, token.input]) {
    input.addEventListener("keydown", ({ key, repeat }) => {
      if (key === "Enter" && !repeat) void connect();
    });
  }
  const save = button("Save", "primary", saveChanges);
  const remove = button("Remove connection", "danger", removeConnection);
  const formActions = el("div", { className: "toolbar" }, authenticate, save);
  const dangerZone = el("div", { className: "mcp-danger" }, remove);
  const settings = section(
    "connection",
    "settings-2",
    "Connection settings",
    ...fields.rows,
    token.row,
    formActions,
    dangerZone,
  );
  // These events bubble, so one listener on the section serves all its fields. "click" is needed
  // for buttons such as "Add scope", which change the form without an "input" event of their own.
  for (const event of ["input", "change", "click"]) settings.addEventListener(event, paintForm);

  const overrides = createConnectionPolicyBlock(actions, feedback, reload);
  const tools = createToolPermissions({ act: actions.run, reload }, { isEmbedded: true });
  // A fieldset, because disabling it disables the controls inside it too; the sign-in callback
  // above relies on that.
  const ownPart = el("fieldset", {}, overrides.element, tools.element);
  const permissions = section("permissions", "shield-check", "Permissions & tools", ownPart);

  const checkReadiness = button("Check readiness", "", check);
  const facts = createDiagnostics();
  const policyBlock = createPolicyBlock();
  const diagnostics = section(
    "diagnostics",
    "activity",
    "Diagnostics",
    el("div", { className: "toolbar" }, checkReadiness),
    facts.element,
    policyBlock.element,
  );

  const advanced = disclosure(
    "mcp-advanced",
    [el("span", {}, "Advanced settings")],
    settings,
    permissions,
    diagnostics,
  );
  const element = el(
    "li",
    { className: "settings-card mcp-card" },
    el(
      "div",
      { className: "mcp-card-head" },
      serviceLogo(service.id),
      el(
        "div",
        { className: "mcp-card-text" },
        el("div", { className: "mcp-card-name" }, el("strong", {}, service.name), nickname),
        el("div", { className: "mcp-card-status" }, dot, statusText, statusNote),
      ),
      el("div", { className: "mcp-card-action" }, inlineToken, primary),
    ),
    feedbackHost,
    advanced,
  );
  const keepFocus = createFocusKeeper([element], advanced.querySelector("summary") ?? element);

  // The order matters. `saved` is set first because both paint functions read it, `paintStatus`
  // comes before `paintForm` because the latter looks at `primary.hidden`, and `fields.show` comes
  // before `paintForm` so that the edited state is up to date.
  function show(next: McpConnectionSummary | undefined, policy: SecurityPolicyView | null) {
    saved = next;
    nickname.textContent = next?.nickname ?? "";
    nickname.title = nickname.textContent;
    paintStatus();
    // The status says by itself that one must sign in again.
    const isTold = next && next.authState !== "stale";
    feedback.showStored(isTold ? mcpStoredStatusNotice(next.authState, next.lastError) : null);
    fields.show(next);
    paintForm();

    // Without a connection the fields themselves stay in view, so settings can be chosen before
    // the first sign-in; `connect` then saves them along the way.
    for (const part of [formActions, dangerZone, permissions, diagnostics]) part.hidden = !next;
    if (next) {
      overrides.show(next);
      tools.show(next, policy);
      tools.element.hidden = next.tools.length === 0;
      checkReadiness.hidden = next.transport !== "http";
      facts.show(next);
      policyBlock.show(policy);
    }
    keepFocus();
  }

  function paintStatus() {
    const { tone, text, note, action } = mcpConnectionStatus(saved);
    dot.dataset.state = mcpConnectionDot(tone);
    statusText.textContent = text;
    // A null note empties the element, since setting `textContent` to null removes its text.
    statusNote.textContent = note;
    primary.textContent = mcpConnectionActionLabel(action);
    primary.hidden = action === null;
    // Joins what is spread over several elements into one label, for example "Sentry, Connected,
    // Blocked by your Global Policy". Without a note the last part is left out.
    element.ariaLabel = [service.name, text, ...(note ? [note] : [])].join(", ");
  }

  /** What depends on what is typed and ticked. */
  function paintForm() {
    const usesToken = fields.usesToken();
    // True just when the row is about to appear or vanish: hidden while a token is wanted, or
    // visible while none is. So a typed token doesn't outlive a change of the sign-in method, yet
    // survives the repaint that follows each keystroke.
    if (token.row.hidden === usesToken) clearTokens();
    token.row.hidden = !usesToken;
    inlineToken.hidden = !usesToken || primary.hidden;
    authenticate.textContent = authenticateLabel(saved, usesToken);
    save.hidden = !saved || !fields.isEdited();
  }

  function clearTokens() {
    inlineToken.value = "";
    token.input.value = "";
  }

  /** A double click would begin the sign-in anew, in another tab of the browser. */
  function clickConnect({ detail }: MouseEvent) {
    // `detail` counts the clicks in a row: 0 when the button is pressed by keyboard, 1 for a
    // single click, 2 for the second half of a double click, which is dropped here.
    if (detail < 2) void connect();
  }

  async function connect() {
    // Read before anything is awaited, because `clearTokens` empties both inputs below. The field
    // in the card's head wins if both are filled.
    const typed = inlineToken.value || token.input.value;
    const usesToken = fields.usesToken();
    if (usesToken && typed === "") {
      return feedback.show({ variant: "error", title: "Enter an access token." });
    }
    await actions.signIn(async (isNewest) => {
      // Comes before `clearTokens`, so that if it rejects, the typed token is still in its field
      // for another try. It also stands outside the `try`, as nothing has been saved yet that
      // would need a reload.
      if (usesToken) await requireOpenKeyring();
      clearTokens();
      const waiting = usesToken
        ? "Checking your access token…"
        : "Waiting for you to sign in in your browser…";
      feedback.progress(waiting);
      try {
        // A stored connection without edits is used as it is. A first sign-in or an edited form is
        // saved beforehand, so that the sign-in applies to the settings on screen and there is an
        // id to send.
        const id = saved && !fields.isEdited() ? saved.id : (await saveDraft()).id;
        const connections = await (usesToken
          ? mcp.validate({ id, token: typed })
          : mcp.authorize({ id }));
        // Who is signed in may still be unable to use the service.
        const connection = connections.find((each) => each.id === id);
        // A connection missing from the answer fails here as well, because undefined is not
        // "healthy".
        if (connection?.authState !== "healthy") throw new Error(connection?.lastError);
        if (isNewest()) feedback.success("Connected.");
      } finally {
        // What was saved stays saved, and why it can't be used is known by now.
        if (isNewest()) await reload();
      }
    });
  }

  // `accept` comes after the call has succeeded. If saving fails, the fields still count as edited
  // and a later `show` doesn't overwrite them.
  async function saveDraft() {
    const { payload, accept } = fields.draft(saved);
    const answer = await mcp.catalogSave(payload);
    accept();
    return answer;
  }

  function saveChanges() {
    return actions.run(async () => {
      const { invalidated } = await saveDraft();
      await reload();
      // Told only after the reload has ended, so a reload that rejects leaves no word of success.
      feedback.success(
        invalidated
          ? "Saved. Reconnect to apply the changed permissions."
          : "Saved. Changes apply from the next message.",
      );
    });
  }

  function loadScopes() {
    return actions.run(async () => {
      feedback.progress("Loading provider scope metadata…");
      // Asks with the endpoint as it is typed now, which need not be saved; no connection id is
      // sent, so this works before the first save.
      const { scopes, message } = await mcp.scopes({ endpoint: fields.endpoint() });
      fields.offerScopes(scopes);
      feedback.show({ variant: scopes.length > 0 ? "success" : "warning", title: message });
    });
  }

  async function check() {
    if (fields.isEdited()) {
      const title = "Save your changes before checking readiness.";
      const description =
        "The check uses the saved endpoint and settings. Save first, then check again.";
      return feedback.show({ variant: "warning", title, description });
    }
    await actions.run(async () => {
      // Looked up inside the action and not at the click, since the connection may be gone by the
      // time this runs.
      if (!saved) return;
      feedback.progress("Checking MCP readiness…");
      await mcp.check({ id: saved.id });
      await reload();
      feedback.success("Readiness check completed.");
    });
  }

  function removeConnection() {
    return actions.run(async () => {
      if (!saved) return;
      await mcp.delete({ id: saved.id });
      // Must come before the reload. With unsaved edits `fields.show` would otherwise leave the
      // removed connection's values in the form. It follows the delete, so a failed removal keeps
      // them.
      fields.reset();
      await reload();
      feedback.success("Connection removed.");
    });
  }

  return {
    element,
    show,
    // Reads the nickname at each call, so a search finds the name that was shown last.
    matches: (query: string) => mcpServiceVisible(query, service.name, saved?.nickname ?? ""),
  };
}

/**
 * Wraps the content in a collapsible part. The type of `picture` is taken from `lucideIcon`, so a
 * name which that function doesn't accept fails to compile.
 */
function section(
  id: string,
  picture: Parameters<typeof lucideIcon>[0],
  title: string,
  ...content: Node[]
) {
  const element = disclosure(
    "mcp-section",
    [lucideIcon(picture), el("span", {}, title)],
    el("div", { className: "mcp-section-body" }, ...content),
  );
  element.dataset.section = id;
  return element;
}
