/*
 * Checks the titles and descriptions that failures are turned into, for sign-ins as well as for
 * other actions.
 */
import { expect, test } from "vitest";
import { MCP_TOOL_LOCKED_MESSAGE, mcpErrorNotice } from "./failure-notices";

/**
 * Wraps the text as Electron does when a handler in the main process throws, so the tests also
 * show that this prefix is left out.
 */
const failed = (text: string) =>
  new Error(`Error invoking remote method 'vantor:mcp:authorize': Error: ${text}`);

// "Keyring timed out" fits both the lock and the timeout pattern; the first row makes sure that
// the lock wins.
test.each([
  ["Keyring timed out", "Security vault is locked"],
  ["The request timed out", "Authorization timed out"],
  ["Authorization was denied.", "Authorization was cancelled"],
  ["HTTP 401", "Authorization expired"],
  ["Browser sign-in did not finish.", "Authorization failed"],
])("a sign-in that fails with %j reads %j", (text, title) => {
  expect(mcpErrorNotice(failed(text), "authorize").title).toBe(title);
});

test("a failure is told in its own words, unless these are unfit to be shown", () => {
  expect(mcpErrorNotice(failed("Alias is invalid or already in use.")).title).toBe(
    "Alias is invalid or already in use.",
  );
  // A message with a file path is not shown, and the general sentence takes its place.
  expect(mcpErrorNotice(failed("No such file: /home/ada")).title).toBe(
    "The action could not be completed.",
  );
  const refused = (text: string) => mcpErrorNotice(failed(text), "tool-permission").description;
  expect(refused("Unlock the Security vault before changing MCP tool permissions.")).toBe(
    MCP_TOOL_LOCKED_MESSAGE,
  );
  expect(refused("Unknown MCP tool")).toBe("The change was not saved. Unknown MCP tool");
});
