/*
 * The mocked workspace call succeeds whatever the tool, so the refusal can only come from
 * executeSafeguardedTool, which has no filter for this tool's finds.
 */
import { expect, test, vi } from "vitest";
import { executeSafeguardedTool } from "./safeguarded-tool";

const answer = { ok: true, path: "a.ts", hits: [{ path: "a.ts", text: "", above: "anything" }] };
vi.mock("./workspace-tools", () => ({ executeWorkspaceTool: async () => answer }));

test("refuses the finds of a tool that it can't look through", async () => {
  expect(await executeSafeguardedTool("workspace_outline", {}, [], [])).toEqual({
    ok: false,
    error: "protected content is unavailable",
  });
});
