/*
 * Checks the readers that turn what an MCP server sends into something usable, without a server or
 * a network. Hand-built reply bodies go through `findRpcReply`, content through `readToolText` and
 * a tool listing through `readToolList`, while `mcpArgumentProblem` holds arguments against a
 * schema. The tables mix well-formed with malformed input and pin the text or flags that come out.
 */
import { expect, test } from "vitest";
import { mcpArgumentProblem, mcpArgumentShape } from "./argument-schema";
import { readToolText } from "./result-text";
import { findRpcReply } from "./rpc";
import { readToolList } from "./tool-list";

const reply = (id: number, result: unknown) => ({ jsonrpc: "2.0", id, result });
/**
 * The blank line at the end closes an event, so that several can be strung together into one
 * stream.
 */
const event = (...lines: string[]) => `event: message\n${lines.join("\n")}\n\n`;

// The stream puts a log message without an id first, and the last case a reply to request 2: the
// search has to go past both.
test.each([
  ["plain JSON", JSON.stringify(reply(3, "yes"))],
  ["JSON over several lines", JSON.stringify(reply(3, "yes"), null, 2)],
  [
    "a stream of events",
    event('data: {"method":"log"}') + event(`data: ${JSON.stringify(reply(3, "yes"))}`),
  ],
  [
    "an event over several lines",
    event(
      ...JSON.stringify(reply(3, "yes"), null, 1)
        .split("\n")
        .map((line) => `data:${line}`),
    ),
  ],
  ["lines", `${JSON.stringify(reply(2, "no"))}\n${JSON.stringify(reply(3, "yes"))}`],
])("finds the reply in %s", (_case, body) => {
  expect(findRpcReply(body, 3)).toEqual({ result: "yes" });
  // Each body answers request 3, so a search for 4 must find nothing rather than settle for
  // another reply.
  expect(findRpcReply(body, 4)).toBeUndefined();
});

const text = { type: "text", text: "done" };
const note = { uri: "file:///a", text: "note" };
/**
 * 80,000 is divisible by four and `A` belongs to the base64 alphabet, so this counts as readable
 * binary; the lone `?` further down doesn't.
 */
const picture = { type: "image", data: "A".repeat(80_000), mimeType: "image/png" };

test.each<[string, unknown, string | undefined]>([
  ["text and a large picture", [text, picture], "done\n[Binary MCP resource omitted.]"],
  ["a document", [{ type: "resource", resource: { ...note, mimeType: "text/x; a=b" } }], "note"],
  ["a document without a type", [{ type: "resource", resource: note }], "note"],
  ["a link", [{ type: "resource_link", uri: "a:b" }], "[MCP resource link omitted.]"],
  ["a picture that is none", [{ ...picture, data: "?" }], "[Unreadable MCP content omitted.]"],
  [
    "something new",
    [{ type: "hologram" }, null, text],
    "[Unreadable MCP content omitted.]\n[Unreadable MCP content omitted.]\ndone",
  ],
  ["no list", undefined, "[Unreadable MCP content omitted.]"],
])("reads a result with %s", (_case, content, expected) => {
  expect(readToolText({ content }).text).toBe(expected);
});

const schema = {
  required: ["issue"],
  properties: {
    issue: { type: "string" },
    limit: { type: ["integer", "null"] },
    kind: { enum: ["a"] },
  },
  additionalProperties: false,
};

test.each([
  [{ issue: "A", limit: 2, kind: "a" }, true],
  [{}, false],
  [{ issue: "A", limit: 1.5 }, false],
  [{ issue: "A", kind: "b" }, false],
  [{ issue: "A", more: 1 }, false],
])("judges the arguments %o", (args, fits) => {
  const problem = mcpArgumentProblem(args, schema);
  expect(problem === undefined).toBe(fits);
  // `kind` lists values but no type, so the shape calls it `value`; the `!` marks `issue` as
  // required.
  if (!fits) expect(problem).toContain("Expected {issue:string!, limit:integer|null, kind:value}.");
  expect(mcpArgumentShape({})).toBe("");
});

test("lists what can be used, and says what it has left out", () => {
  const large = { properties: { a: { description: "x".repeat(32_000) } } };
  const { tools, catalog } = readToolList({
    tools: [{ name: "a b" }, { name: "long", description: "x".repeat(1001), inputSchema: large }],
    nextCursor: "2",
  });
  // `a b` is the tool that is skipped. `long` stays, with its description cut from 1001 to 1000
  // characters.
  expect(catalog).toEqual({ pagination: "more_available", skipped: 1 });
  expect(tools).toMatchObject([
    {
      name: "long",
      description: "x".repeat(1000),
      definitionComplete: false,
      discoveryNotes: ["description_truncated", "schema_omitted"],
    },
  ]);
  expect(tools[0]).not.toHaveProperty("inputSchema");
});
