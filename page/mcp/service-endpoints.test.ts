/*
 * Checks that switching endpoint options rewrites only the part of the address they concern. The
 * GitHub cases go to read-only, repeat it and come back; the Supabase case reads, writes and reads
 * again.
 */
import { expect, test } from "vitest";
import { mcpService } from "../../common/mcp-services";
import {
  keepSupabaseGroups,
  readSupabaseOptions,
  setGithubReadonly,
  writeSupabaseOptions,
} from "./service-endpoints";

test.each([
  ["/mcp/", "/mcp/readonly"],
  ["/", "/readonly"],
  ["/mcp/?a=1", "/mcp/readonly?a=1"],
])("GitHub's address %s can be made read-only and back", (before, after) => {
  // Taken from the catalog, so only the paths are spelled out here.
  const origin = new URL(mcpService("github")?.endpoint ?? "").origin;
  const readonly = setGithubReadonly(origin + before, true);
  expect(readonly).toBe(origin + after);
  expect(setGithubReadonly(readonly, true)).toBe(readonly);
  expect(setGithubReadonly(readonly, false)).toBe(origin + before);
});

test("Supabase's options are read from its address and written back", () => {
  const plain = mcpService("supabase")?.endpoint ?? "";
  const options = readSupabaseOptions(plain);
  expect(options).toMatchObject({ projectRef: "", readOnly: false });
  expect(options.groups).not.toContain("storage");
  const written = writeSupabaseOptions(`${plain}?x=1`, {
    projectRef: " abc ",
    readOnly: true,
    groups: ["docs", "none such", "storage"],
  });
  expect(written).toBe(`${plain}?x=1&project_ref=abc&features=docs%2Cstorage&read_only=true`);
  expect(readSupabaseOptions(written).groups).toEqual(["docs", "storage"]);
  // The options read from the plain address have no project and no read-only, so both parameters
  // vanish, while x=1 and the features stay.
  expect(writeSupabaseOptions(written, { ...options, groups: ["docs"] })).toBe(
    `${plain}?x=1&features=docs`,
  );
  // Unticking the only group would leave none, which is answered with null.
  expect(keepSupabaseGroups(["docs"], "docs", false)).toBeNull();
});
