/*
 * Judges what a listing asks for. manifestProblem turns an unknown risk into a ready-made refusal,
 * and newPrivileges compares an installed version with an offered one and returns lines that
 * reviewText wraps into a question for the user. It all works on the values passed in and changes
 * nothing.
 */
import type { PluginActionResult } from "../../common/plugins";
import { knownRisk, type PluginListing, type PluginPermissions } from "./plugin-listing";

/** What keeps a plug-in from being installed, or nothing. */
export function manifestProblem({ capabilities }: PluginListing): PluginActionResult | undefined {
  // Only the first unknown risk is reported, by its place counted from 0: if the third capability
  // is at fault, the field reads capabilities[2].risk. A plug-in without capabilities passes.
  const at = capabilities.findIndex(({ risk }) => !knownRisk(risk));
  if (at < 0) return undefined;
  const lines = [
    "Installation failed",
    "Manifest validation failed.",
    `Field: capabilities[${at}].risk`,
    "Reason: Unknown risk classification.",
  ];
  return { ok: false, code: "install-failed", message: lines.join("\n") };
}

const NAMED_ACCESS = [
  ["shell", "Shell execution"],
  ["filesystem", "Filesystem access"],
  ["sockets", "Local sockets"],
] as const;

/** What an offered version may reach that the installed one may not, a line for each. */
export function newPrivileges(
  { capabilities, permissions }: Pick<PluginListing, "capabilities" | "permissions">,
  offer: PluginListing,
): string[] {
  const offered = offer.permissions;
  const knownIds = new Set(capabilities.map(({ id }) => id));
  return [
    ...NAMED_ACCESS.filter(
      ([kind]) => blankPrivilege(permissions, kind) && !blankPrivilege(offered, kind),
    ).map(([, label]) => label),
    ...(offered.external_write_capabilities > permissions.external_write_capabilities
      ? ["External write"]
      : []),
    ...offered.network
      .filter((host) => !permissions.network.includes(host))
      .map((host) => `Network ${host}`),
    ...offer.capabilities
      .filter(({ id, risk }) => !knownIds.has(id) && risk !== "read")
      .map(({ id, title }) => title || id),
  ];
}

function blankPrivilege(permissions: PluginPermissions, kind: (typeof NAMED_ACCESS)[number][0]) {
  // An empty string and "None" both stand for no access; any other word counts as access.
  return ["", "None"].includes(permissions[kind]);
}

/**
 * createPluginActions compares this whole text to tell whether the user has seen the present
 * question, so a change in wording, version or order of the lines makes it a new one.
 */
export function reviewText(added: readonly string[], { name, version }: PluginListing): string {
  return [
    `${name} ${version} requests new access:`,
    "",
    ...added,
    "",
    "This permission was not requested by the installed version.",
  ].join("\n");
}
