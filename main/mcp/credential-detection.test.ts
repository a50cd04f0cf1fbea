import { expect, test } from "vitest";
import { apiToken, signedToken } from "../../test/made-up-secrets";
import { requireNoCommandCredential, requireNoUrlCredential } from "./credential-detection";

function placeIn(check: () => void): string {
  try {
    check();
    return "nothing";
  } catch (error) {
    return /\((.*)\)/.exec((error as Error).message)?.[1] ?? "";
  }
}

test.each([
  ["https://mcp.test/a?name=b", "nothing"],
  ["https://user@mcp.test/", "nothing"],
  ["https://user:pass@mcp.test/", "user information"],
  ["https://mcp.test/?access_token=abc", 'query parameter "access_token"'],
  ["https://mcp.test/?access_token=$TOKEN", "nothing"],
  ["https://mcp.test/?access_token=<token>", "nothing"],
  ["https://mcp.test/?auth=none", "nothing"],
  ["https://mcp.test/?sig=abc", 'query parameter "sig"'],
  ["https://mcp.test/?key=123456789012345", "nothing"],
  ["https://mcp.test/?key=1234567890123456", 'query parameter "key"'],
  [`https://mcp.test/?q=${apiToken}`, 'query parameter "q" value'],
  [`https://mcp.test/#q=${apiToken}`, 'fragment parameter "q" value'],
  [`https://mcp.test/${encodeURIComponent(signedToken)}/mcp`, "path"],
])("finds in %s: %s", (url, place) => {
  expect(placeIn(() => requireNoUrlCredential(url))).toBe(place);
});

test.each([
  [["--port", "8080"], "nothing"],
  [["--token", "short"], "nothing"],
  [["--token", "longenough"], "argument 1 (token"],
  [["--token", "--verbose"], "nothing"],
  [["run", "API_KEY=abc"], "argument 2 (API_KEY"],
  [["--api-key="], "nothing"],
  [["sig=abc"], "nothing"],
  [[`--x=${apiToken}`], "argument 1 (x value"],
  [[apiToken], "argument 1"],
  [["https://mcp.test/?token=abc"], 'argument 1 (URL query parameter "token"'],
  [["--db=postgres://me:pass@db.test/a"], "argument 1 (URL user information"],
  [["--db=postgres://me@db.test/a"], "nothing"],
  [["Authorization: Basic"], "argument 1"],
])("finds in the arguments %j: %s", (args, place) => {
  const found = placeIn(() => requireNoCommandCredential([apiToken, ...args]));
  expect(found.replace(/\)$/, "")).toBe(place);
});
