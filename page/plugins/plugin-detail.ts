/*
 * Lays out the whole detail of one plug-in from a snapshot: heading, actions, connections,
 * capabilities, permissions and the advanced part. It holds no state and sends nothing; buttons
 * call the hooks, and the connections arrive as a finished element. The snapshot's primary action
 * decides which buttons stand at the top. Capabilities are grouped first and their rows built
 * late, while the advanced facts are filtered so that empty ones take no row.
 */
import type { PluginCapabilityView, PluginDetail } from "../../common/plugins";
import { el } from "../shell/element";
import { button, caption, detailSection, facts } from "./plugin-parts";
import { capabilityGroup, countOf, joined, orNone, riskLabel } from "./plugin-texts";
import type { PluginButton } from "./primary-actions";

interface DetailHooks {
  back(): unknown;
  /** Runs what a button's label names. */
  run(label: PluginButton): unknown;
  addConnection(): unknown;
  /** Missing where every connection works. */
  fixConnection?(): unknown;
  connections: HTMLElement;
}

/** All that is known of one plug-in. */
export function pluginDetail(detail: PluginDetail, hooks: DetailHooks): Node[] {
  const { name, publisher, verification_label, status, description } = detail;
  return [
    button("Back", "quiet plugins-back", hooks.back),
    el("h3", { className: "plugins-title" }, name),
    el(
      "div",
      { className: "plugins-body" },
      caption(joined(publisher, verification_label)),
      el("p", {}, status),
      ...(description ? [el("p", {}, description)] : []),
    ),
    el("div", { className: "plugins-actions" }, ...detailActions(detail, hooks)),
    hooks.connections,
    capabilitiesSection(detail),
    detailSection(
      "Permissions",
      "",
      facts(detail.permissions.map(({ label, value }) => [label, value])),
    ),
    advancedSection(detail, hooks.run),
  ];
}

function detailActions(detail: PluginDetail, hooks: DetailHooks) {
  // The label is both what the user reads and what run is given, so the two can't drift apart.
  const named = (...labels: PluginButton[]) =>
    labels.map((label) => button(label, "primary", () => hooks.run(label)));
  // The card has one button for the primary action; here it widens into the set that fits the same
  // situation.
  switch (detail.primary) {
    case "Enable":
      return named("Enable", "View");
    case "View Security Event":
      // Its answer tells what has happened, and asks before anything is enabled.
      return named("Enable");
    case "Configure":
      // Without any connection type the dialog would have nothing to offer, so the plug-in's own
      // Configure action is run instead.
      return detail.connection_types.length > 0
        ? [button("Add Connection", "primary", hooks.addConnection)]
        : named("Configure");
    case "Repair": {
      const { fixConnection } = hooks;
      // Where no connection needs repair the hook is undefined, and Disable is the only button.
      const fix = fixConnection ? [button("Fix Connection", "primary", fixConnection)] : [];
      return [...fix, ...named("Disable")];
    }
    case "Update":
    case "Review Update":
      return named("Update", "Disable");
    case "Install":
    case "View":
      return detail.installed ? named("Disable") : [];
  }
}

function capabilitiesSection(detail: PluginDetail) {
  const { capabilities, connection_types: types, connections } = detail;
  // A Map keeps the order of insertion, so groups stand in the order of their first capability:
  // Issues, Health, Issues gives Issues with 2 members, then Health with 1.
  const groups = new Map<string, PluginCapabilityView[]>();
  for (const capability of capabilities) {
    const name = capabilityGroup(capability.id, capability.group);
    const members = groups.get(name);
    if (members) members.push(capability);
    else groups.set(name, [capability]);
  }
  // A plug-in that offers no connection types needs none, so it gets no such hint.
  const isUnconnected = types.length > 0 && connections.length === 0;
  // The total is the snapshot's own number, while each group's count is taken from its members.
  return detailSection(
    "Capabilities",
    `${detail.capability_count} available`,
    ...(isUnconnected ? [caption("All capabilities require an active connection.")] : []),
    ...[...groups].map(([name, members]) => capabilityBlock(name, members)),
  );
}

function capabilityBlock(name: string, members: readonly PluginCapabilityView[]) {
  const count = countOf(members.length, "capability", "capabilities");
  const row = ({ id, title, risk, state }: PluginCapabilityView) =>
    el(
      "li",
      {},
      el("div", {}, el("p", {}, title), caption(id)),
      el("span", { className: "text-muted" }, joined(riskLabel(risk), state)),
    );
  // Stays empty until the block is opened; the count in the summary doesn't depend on the rows.
  const list = el("ul", { className: "plugins-capabilities" });
  const block = el(
    "details",
    { className: "settings-card settings-more" },
    el("summary", {}, name, el("span", { className: "text-muted" }, count)),
    list,
  );
  // There may be tens of thousands: they are built when they are first looked at.
  const fill = () => {
    for (const member of members) list.append(row(member));
  };
  // The first toggle is the opening. Without "once", closing the block and opening it again would
  // append the same rows anew.
  block.addEventListener("toggle", fill, { once: true });
  return block;
}

function advancedSection(detail: PluginDetail, run: DetailHooks["run"]) {
  const { name, latest, review, changelog, danger } = detail;
  // Rows with an empty string are filtered out below, and orNone is what keeps a row: an empty
  // homepage vanishes, but an empty latest version reads "None".
  const rows: [string, string | Node][] = [
    ["Source", orNone(detail.source_label)],
    ["Plugin ID", detail.id],
    ["Installed version", detail.installed ? detail.version : "None"],
    ["Latest version", orNone(latest)],
    ["Requires Vantor", orNone(detail.minimum_vantor)],
    ["Plugin API", joined(orNone(detail.api), detail.channel)],
    ["Contributes to", detail.surfaces.join(", ")],
    ["Homepage", detail.support_url],
    ["Install path", detail.local_path],
    ["Package signature", signature(detail.signature)],
    ["Managed by", detail.managed_by],
  ];
  // The class name also decides the look of the buttons: with "" the expression label stays "",
  // with "settings-error" it becomes "danger".
  const managed = (title: string, className: string, labels: readonly PluginButton[]) => [
    el("h4", { className: `settings-group ${className}` }, title),
    el(
      "div",
      { className: "plugins-actions" },
      ...labels.map((label) => button(label, className && "danger", () => run(label))),
    ),
  ];
  return el(
    "details",
    { className: "settings-card settings-more" },
    el("summary", { ariaLabel: "Advanced plugin metadata" }, "Advanced"),
    el(
      "div",
      { className: "plugins-advanced" },
      facts(rows.filter(([, value]) => value !== "")),
      ...(review.length > 0
        ? [caption(`${name} ${latest} requests new access. ${review.join(" ")}`)]
        : []),
      ...(changelog ? [facts([["Changelog", changelog]])] : []),
      ...(detail.installed ? managed("Plugin management", "", ["Rollback"]) : []),
      ...(danger.length > 0 ? managed("Danger zone", "settings-error", danger) : []),
    ),
  );
}

function signature(value: string) {
  // An empty value and "unsigned" in any case, such as "Unsigned", give the warning; other text is
  // shown as it came.
  if (value !== "" && value.toLowerCase() !== "unsigned") return value;
  const title = "This plugin package does not contain a verified publisher signature.";
  return el("span", { title }, "⚠  Unsigned package");
}
