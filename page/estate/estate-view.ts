/*
 * Turns the text of an estate snapshot into rows ready to be shown. `readEstate` checks the shape,
 * has each project worded by `readRow`, drops those without an id, then sorts and finds the latest
 * observation. Values of the wrong type fall back to defaults instead of failing, so one odd field
 * doesn't cost the whole row.
 */
import { isPlainObject } from "../../common/checks";
import { parsedJson } from "../../common/json";

export interface EstateRow {
  projectId: string;
  displayName: string;
  git: string;
  build: string;
  memory: string;
  environment: string;
  /** "-" when there is nothing to attend to. */
  attention: string;
  attentionDetail: string;
  archetype: string;
  maintenance: string;
  maintenanceObservedAt: string;
  observedAt: string;
}

interface EstateView {
  rows: EstateRow[];
  /** The latest observation; empty when there is none. */
  updated: string;
}

/**
 * The same object is handed out for each unreadable snapshot, so its rows must not be changed in
 * place.
 */
export const EMPTY_ESTATE: EstateView = { rows: [], updated: "" };

export function needsAttention({ attention }: EstateRow): boolean {
  return attention !== "-";
}

/** What the page shows of a snapshot. Whatever can't be read is left out. */
export function readEstate(json: string): EstateView {
  const snapshot = parsedJson(json);
  if (!isPlainObject(snapshot) || !Array.isArray(snapshot.projects)) return EMPTY_ESTATE;
  const rows = snapshot.projects
    .filter(isPlainObject)
    .map(readRow)
    .filter(({ projectId }) => projectId !== "");
  // With base sensitivity neither case nor accents count: "Émile" sorts as "emile".
  const inOrder = new Intl.Collator(undefined, { sensitivity: "base" });
  // True counts as 1: if only `b` needs attention, 1 - 0 is positive and `b` goes first. Names
  // decide when the difference is 0.
  rows.sort(
    (a, b) =>
      Number(needsAttention(b)) - Number(needsAttention(a)) ||
      inOrder.compare(a.displayName, b.displayName),
  );
  // Times are compared as text, which fits timestamps of one ISO form. Empty ones sort last, and
  // without rows the default applies.
  const [updated = ""] = rows
    .map(({ observedAt }) => observedAt)
    .sort((a, b) => b.localeCompare(a));
  return { rows, updated };
}

function readRow(project: Record<string, unknown>): EstateRow {
  // An empty string counts as missing, so it gets the fallback as well.
  const text = (key: string, fallback = "") => {
    const value = project[key];
    return typeof value === "string" && value !== "" ? value : fallback;
  };
  // What isn't a finite number counts as 0, and fractions are cut off: 2.7 gives 2, 0.5 gives 0.
  const count = (key: string) => {
    const value = project[key];
    return typeof value === "number" && Number.isFinite(value) ? Math.trunc(value) : 0;
  };
  const projectId = text("projectId");
  // `attentionText` compares these finished wordings, not the raw values, so a changed wording
  // must be changed there too.
  const shown = {
    git: gitText(text("git"), count("gitAhead"), count("gitBehind")),
    build: buildText(text("build")),
    memory: text("memory", "Unavailable"),
    environment: environmentText(text("access"), project.accessUniform !== false),
  };
  // An `attention` that the snapshot has wins, even when empty or no string, which gives "-". It
  // is derived from the other values only when the key is missing.
  return {
    projectId,
    displayName: text("displayName", projectId),
    ...shown,
    attention: "attention" in project ? text("attention", "-") : attentionText(shown),
    attentionDetail: text("attentionDetail"),
    archetype: text("archetype"),
    maintenance: text("maintenance", "Not checked"),
    maintenanceObservedAt: text("maintenanceObservedAt"),
    observedAt: text("lastObservedAt"),
  };
}

/**
 * Ahead and behind are told only of a clean tree: with 2 ahead and 1 behind it reads "Ahead /
 * Behind", while a dirty one reads "Modified" whatever the counts.
 */
function gitText(git: string, ahead: number, behind: number) {
  if (git === "Unavailable") return git;
  if (git === "dirty") return "Modified";
  if (git !== "clean") return "Unknown";
  const sides = [ahead > 0 && "Ahead", behind > 0 && "Behind"].filter(Boolean);
  return sides.join(" / ") || "Clean";
}

function buildText(build: string) {
  if (build === "Succeeded") return "Passed";
  return build === "Failed" ? build : "Not checked";
}

function environmentText(access: string, isUniform: boolean) {
  return isUniform ? access || "N/A" : "Mixed";
}

/**
 * Only the first problem is named, so the order is the ranking: a failed build hides unavailable
 * memory.
 */
function attentionText({ build, memory, environment }: Record<string, string>) {
  if (build === "Failed") return "Build failed";
  if (memory === "Unavailable") return "Memory unavailable";
  if (environment === "Unavailable") return "Access unavailable";
  return environment === "Not configured" ? "Environment not configured" : "-";
}
