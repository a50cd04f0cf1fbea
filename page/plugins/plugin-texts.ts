/** Which connections are in use or still being set up; all others need repair. */
const READY_STATES = ["ready", "connected"];
const SETUP_STATES = ["disabled", "configuring", "unconfigured", "testing", "removed"];

const CATEGORIES = [
  "Infrastructure",
  "Observability",
  "Security & Secrets",
  "Containers",
  "Databases",
  "Source Control",
  "CI/CD",
];

/** What the user reads, then what the main process knows it by. */
export const PLUGIN_FILTERS: readonly (readonly [label: string, value: string])[] = [
  ["All", ""],
  ["Installed", "installed"],
  ["Not Installed", "not-installed"],
  ["Verified", "verified"],
  ["First-party", "first-party"],
  ["Third-party", "third-party"],
  ["Local Development", "local"],
  ["Update Available", "update"],
  ["Needs Setup", "needs-setup"],
  ["Needs Attention", "needs-attention"],
  ["Disabled", "disabled"],
  ["Incompatible", "incompatible"],
  ...CATEGORIES.map((name) => [name, `category:${name}`] as const),
];

/** By a word in the capability's id: packages name their groups each in their own way. */
const GROUPS: readonly [word: RegExp, group: string][] = [
  [/health/, "Health"],
  [/release/, "Releases"],
  [/issue|event/, "Issues"],
  [/resource/, "Resources"],
  [/discover|project|organization|environment/, "Discovery"],
];

export const isWorking = (state: string): boolean => READY_STATES.includes(state);
export const needsRepair = (state: string): boolean =>
  !isWorking(state) && !SETUP_STATES.includes(state);

export function stateLabel(state: string): string {
  return state === "" ? "Unknown" : capitalised(state).replaceAll("-", " ");
}

export function capabilityGroup(id: string, group: string): string {
  const [, known] = GROUPS.find(([word]) => word.test(id.toLowerCase())) ?? [];
  return known ?? (group.trim() === "" ? "General" : capitalised(group));
}

export function riskLabel(risk: string): string {
  return risk
    .replace(/external-side-effect/gi, "External Write")
    .replace(/write/gi, "Write")
    .replace(/read/gi, "Read");
}

export const countOf = (count: number, one: string, several: string): string =>
  `${count} ${count === 1 ? one : several}`;

/** What is said about one thing on one line; what is empty is left out. */
export const joined = (...parts: string[]): string => parts.filter(Boolean).join(" · ");

export const orNone = (value: string): string => (value.trim() === "" ? "None" : value);

function capitalised(text: string) {
  return text.charAt(0).toUpperCase() + text.slice(1);
}
