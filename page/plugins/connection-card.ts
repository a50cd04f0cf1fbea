/*
 * Builds the elements of one connection: a card with its state, environment, health and credential
 * references, and the form that may stand inside it. Nothing is kept here. Typed text comes in as
 * a draft and each change goes out through the hooks, so the elements can be thrown away and built
 * again at any paint. The page finds a card by its data-id when it moves the focus into a newly
 * opened form.
 */
import { CONNECTION_ENVIRONMENTS, type PluginConnectionView } from "../../common/plugins";
import type { ProjectSummary } from "../../common/projects";
import { el } from "../shell/element";
import { button, caption, select } from "./plugin-parts";
import { isWorking, joined, stateLabel } from "./plugin-texts";

interface FormHooks {
  type(field: string, text: string): void;
  setEnvironment(environment: string): unknown;
  bindScope(project: ProjectSummary): unknown;
  unbindScope(scope: string): unknown;
  test(): unknown;
  apply(): unknown;
  cancel(): unknown;
}

export function connectionCard(
  { id, name, state, environment, capabilities, health, credentials }: PluginConnectionView,
  error: string,
  form: Node[],
  buttons: HTMLButtonElement[],
) {
  // For zero this is empty, and joined then leaves out the separator too: 3 adds " · 3
  // capabilities" after the environment, 0 adds nothing.
  const granted = capabilities > 0 ? `${capabilities} capabilities` : "";
  const healthClass = `plugins-health${isWorking(state) ? "" : " is-warning"}`;
  const card = el(
    "div",
    { className: "settings-card plugins-connection" },
    el("header", {}, el("h5", {}, name), el("span", { className: "badge" }, stateLabel(state))),
    caption(joined(`Environment: ${environment}`, granted)),
    ...(health ? [el("p", { className: healthClass, role: "status" }, health)] : []),
    ...credentials.map(({ ref, label }) => caption(joined(ref, label))),
    // That a provider can't be reached is told once, and not as if Vantor had failed.
    ...(error && error !== health
      ? [el("p", { className: "settings-error", role: "alert" }, error)]
      : []),
    ...form,
    el("div", { className: "plugins-actions" }, ...buttons),
  );
  card.dataset.id = id;
  return card;
}

/** Secrets are typed in the clear: a field takes no more than a reference to one. */
export function connectionForm(
  connection: PluginConnectionView,
  projects: readonly ProjectSummary[],
  draft: Readonly<Record<string, string>>,
  hooks: FormHooks,
) {
  const environment = select(
    "Environment",
    CONNECTION_ENVIRONMENTS.map((name) => [name, name]),
  );
  // Set once the options exist, as a select takes only a value that one of its options has.
  environment.value = connection.environment;
  environment.onchange = () => hooks.setEnvironment(environment.value);
  return el(
    "div",
    { className: "plugins-form" },
    ...connection.fields.map(({ id, label, secret, required }) => {
      const field = el("input", {
        type: "text",
        autocomplete: "off",
        spellcheck: false,
        placeholder: `${label}${secret ? ": keyring://NAME" : ""}${required ? " (required)" : ""}`,
        ariaLabel: `${label}${secret ? " reference" : ""}`,
        value: draft[id] ?? "",
      });
      // Goes into the notes without a repaint, so the field keeps its focus and caret while the
      // user types.
      field.oninput = () => hooks.type(id, field.value);
      return field;
    }),
    caption("Environment"),
    environment,
    ...scopeRows(connection, projects, hooks),
    el(
      "div",
      { className: "plugins-actions" },
      button("Test", "", hooks.test),
      button("Apply", "primary", hooks.apply),
      button("Cancel", "", hooks.cancel),
    ),
  );
}

function scopeRows(
  { scopes }: PluginConnectionView,
  projects: readonly ProjectSummary[],
  hooks: FormHooks,
) {
  const bound = scopes.map((scope) => {
    // A bound project that isn't in the list is shown by its id, so that it can still be unbound.
    const name = projects.find(({ id }) => id === scope)?.name ?? scope;
    const unbind = button("Unbind", "quiet", () => hooks.unbindScope(scope));
    unbind.ariaLabel = `Unbind ${name}`;
    return el("div", { className: "plugins-scope" }, el("span", {}, name), unbind);
  });
  const unbound = projects.filter(({ id }) => !scopes.includes(id));
  const choice = select(
    "Scope",
    unbound.map(({ id, name }) => [name, id]),
  );
  // The select holds ids only. The whole project is looked up again because the question that may
  // follow needs its name.
  const bind = button("Bind scope", "", () => {
    const project = unbound.find(({ id }) => id === choice.value);
    return project && hooks.bindScope(project);
  });
  return [
    caption(bound.length > 0 ? "Scopes" : "Scopes: None"),
    ...bound,
    ...(unbound.length > 0 ? [el("div", { className: "plugins-scope" }, choice, bind)] : []),
  ];
}
