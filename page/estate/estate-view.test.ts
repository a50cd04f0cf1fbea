/*
 * Checks how `readEstate` turns snapshot texts into rows: what an unreadable snapshot gives, how
 * single values are worded, and how rows are ordered.
 */
import { expect, test } from "vitest";
import { readEstate } from "./estate-view";

/**
 * Goes through real JSON, as a snapshot does, so fields that are undefined would vanish here too.
 */
const read = (...projects: unknown[]) => readEstate(JSON.stringify({ projects }));

// Covers text that isn't JSON, JSON of the wrong shape, and `projects` that is no list.
test.each(["", " ", "{", "[]", "null", '{"projects":{}}'])("%j shows an empty estate", (json) => {
  expect(readEstate(json)).toEqual({ rows: [], updated: "" });
});

test.each([
  [{ git: "clean", gitAhead: 2, gitBehind: 1 }, { git: "Ahead / Behind" }],
  [{ git: "clean", gitBehind: 1 }, { git: "Behind" }],
  [{ git: "clean" }, { git: "Clean" }],
  [{ git: "dirty", gitAhead: 3 }, { git: "Modified" }],
  [{ git: "odd" }, { git: "Unknown" }],
  [
    { build: "Succeeded", memory: "Connected" },
    { build: "Passed", attention: "-" },
  ],
  [{ build: "Failed" }, { attention: "Build failed" }],
  [{}, { displayName: "p", memory: "Unavailable", attention: "Memory unavailable" }],
  [{ access: "Ready", accessUniform: false }, { environment: "Mixed" }],
  [{ attention: "" }, { attention: "-" }],
])("%j reads as %j", (project, shown) => {
  // `toMatchObject` compares only the fields named in the table, so each case can leave the others
  // out.
  expect(read({ projectId: "p", ...project }).rows[0]).toMatchObject(shown);
});

test("what needs attention comes first, each group by name; the latest look counts", () => {
  const project = (displayName: string, attention: string, lastObservedAt: string) => ({
    projectId: displayName,
    displayName,
    attention,
    lastObservedAt,
  });
  // The project without an id must vanish, and the one without a time must not win as the latest.
  const { rows, updated } = read(
    project("zebra", "-", "2024-05-01T10:00:00Z"),
    project("Émile", "-", "2024-05-02T10:00:00Z"),
    { displayName: "without an id" },
    project("yak", "Access unavailable", ""),
  );
  // "yak" leads because it alone needs attention; "Émile" precedes "zebra" as its accent is
  // ignored, where a comparison by code units would put it last.
  expect(rows.map(({ displayName }) => displayName)).toEqual(["yak", "Émile", "zebra"]);
  expect(updated).toBe("2024-05-02T10:00:00Z");
});
