/*
 * Builds the settings form of one service and knows whether the user has changed it. The state of
 * the controls is turned into one string, and `baseline` holds that string as of the last fill or
 * accepted save. `show` fills the form only while the two agree, `draft` turns the controls into a
 * payload, and its `accept` moves the baseline once the caller has stored it. The endpoint field
 * is shared with the service's own options, which read and write its text.
 */
import type { McpCatalogSavePayload, McpConnectionSummary } from "../../common/mcp-connections";
import type { McpCatalogService } from "../../common/mcp-services";
import type { ProjectSummary } from "../../common/projects";
import { el } from "../shell/element";
import { createEndpointOptions } from "./endpoint-options";
import { button, field, showProjects, tickBox } from "./form-controls";
import { createScopeBoxes } from "./scope-boxes";
import { displayEndpoint, readSupabaseOptions, writeSupabaseOptions } from "./service-endpoints";

export interface McpProjects {
  projects(): readonly ProjectSummary[];
  focusedProjectId(): string | null;
}

interface Hooks extends McpProjects {
  onProblem(title: string): void;
  onLoadScopes(): unknown;
}

/** The settings of a service's connection. What the user changes here stays until it is saved. */
export function createConnectionFields(service: McpCatalogService, hooks: Hooks) {
  const nickname = field("Nickname (optional)");
  const endpoint = field("Endpoint", "url");
  const options = createEndpointOptions(service.id, endpoint.input, hooks.onProblem);
  const alias = field("Agent @alias");
  const enabled = tickBox("Connection enabled");
  const allProjects = tickBox("Make this connection visible in every project");
  const project = el("select", { ariaLabel: "Project" });
  const orphanNote = el(
    "p",
    { className: "settings-warning" },
    "The project this connection was saved for is no longer in Vantor. Your sign-in is kept. Choose a project, or make it visible in every project, then Save; you do not need to authenticate again.",
  );
  const scopes = createScopeBoxes(service);
  const furtherScope = field("Additional OAuth scope");
  // Text in the extra field is not part of `snapshot`, so it counts as a change only after this
  // button has handed it to the scope boxes.
  const addScope = button("Add scope", "", () => {
    scopes.addTyped(furtherScope.input.value);
    furtherScope.input.value = "";
  });
  const loadScopes = button("Load available scopes", "", hooks.onLoadScopes);
  const useToken = tickBox("Use an access token instead of browser sign-in");
  /** As it was when nothing was changed yet. */
  let baseline: string | undefined;

  // A string, so that two states can be compared with `===`. The token tick is in it although
  // `draft` doesn't send it, so changing the tick counts as an edit too.
  function snapshot() {
    return JSON.stringify([
      ...[nickname, endpoint, alias].map(({ input }) => input.value),
      ...[enabled, allProjects, useToken].map(({ box }) => box.checked),
      project.value,
      scopes.isConsent(),
      scopes.chosen(),
    ]);
  }

  // False before the first `show` and after `reset`, when there is no baseline; that is what lets
  // `show` fill the form then.
  const isEdited = () => baseline !== undefined && snapshot() !== baseline;

  function fill(saved: McpConnectionSummary | undefined) {
    nickname.input.value = saved?.nickname ?? "";
    endpoint.input.value = displayEndpoint(service.id, saved?.url ?? service.endpoint);
    // Setting a value by script fires no "input" event, so the options have to be told of the new
    // address, and only after it is in the field.
    options.show();
    alias.input.value = saved?.alias ?? "";
    enabled.box.checked = saved?.enabled ?? true;
    allProjects.box.checked = saved?.allProjects ?? true;
    scopes.show(saved);
  }

  /** Supabase's tool groups are always named. */
  function chosenEndpoint() {
    // Text that can't be parsed as a URL goes out trimmed but otherwise as typed; only a parsable
    // address is taken apart and put together again.
    const url = endpoint.input.value.trim();
    return service.id === "supabase" && URL.canParse(url)
      ? writeSupabaseOptions(url, readSupabaseOptions(url))
      : url;
  }

  return {
    rows: [
      nickname.row,
      endpoint.row,
      ...options.rows,
      alias.row,
      enabled.row,
      allProjects.row,
      project,
      orphanNote,
      scopes.element,
      furtherScope.row,
      el("div", { className: "toolbar" }, addScope, loadScopes),
      useToken.row,
    ],
    loadScopes,
    isEdited,
    usesToken: () => useToken.box.checked,
    endpoint: () => endpoint.input.value,
    offerScopes: scopes.offer,

    /** Leaves alone what the user has changed. */
    show(saved: McpConnectionSummary | undefined) {
      // Has to be asked first: `showProjects` below works on the project select, which is part of
      // the snapshot.
      const wasEdited = isEdited();
      const preferred = saved?.projectId ?? hooks.focusedProjectId() ?? "";
      // The list of projects is renewed even in an edited form, but then with the user's own
      // choice. Otherwise the saved project comes first, then the focused one, then none.
      showProjects(project, hooks.projects(), wasEdited ? project.value : preferred);
      orphanNote.hidden = saved?.readinessState !== "project_missing";
      if (wasEdited) return;
      // Nobody keeps how the user signs in: the choice holds as long as the window.
      if (baseline === undefined) useToken.box.checked = service.tokenByDefault;
      fill(saved);
      // Read back from the controls after filling, not taken from `saved`, so a value that a
      // control alters on its own doesn't look like an edit.
      baseline = snapshot();
    },

    /** Next time everything is shown as for a new connection. */
    reset() {
      baseline = undefined;
    },

    /** What is sent now; once it is kept, `accept` makes it what later changes are measured by. */
    draft(saved: McpConnectionSummary | undefined) {
      // Taken before the request is sent. What the user types while it is under way differs from
      // this string and still counts as unsaved after `accept`.
      const sent = snapshot();
      // An empty list can mean two things, and `scopesSelected` tells them apart. Consent gives []
      // with true, two ticked scopes give both with true, and nothing ticked gives [] with false.
      const chosen = scopes.isConsent() ? [] : scopes.chosen();
      // A project is sent only when the connection isn't meant for all of them; an empty choice in
      // the select becomes null as well.
      const payload: McpCatalogSavePayload = {
        id: saved?.id ?? null,
        serviceId: service.id,
        nickname: nickname.input.value.trim(),
        endpoint: chosenEndpoint(),
        alias: alias.input.value,
        enabled: enabled.box.checked,
        allProjects: allProjects.box.checked,
        projectId: allProjects.box.checked ? null : project.value || null,
        scopes: chosen,
        scopesSelected: scopes.isConsent() || chosen.length > 0,
      };
      return {
        payload,
        accept() {
          baseline = sent;
        },
      };
    },
  };
}
