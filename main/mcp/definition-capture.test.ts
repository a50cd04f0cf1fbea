/*
 * Feeds a made-up tool list through `readToolList` and `createSnapshot`, and checks order,
 * redaction and the marks for cut schemas in the result.
 */
import { expect, test } from "vitest";
import { apiToken } from "../../test/made-up-secrets";
import { readToolList } from "./client/tool-list";
import { createSnapshot } from "./definition-capture";

test("describes a server's tools without what could be a secret or a person's", () => {
  // The capture reaches `deep(3)` at depth 6. That still has properties, so tool `b` is reported
  // as truncated.
  const deep = (levels: number): object =>
    levels === 0 ? {} : { type: "object", properties: { a: deep(levels - 1) } };
  const { tools, catalog } = readToolList({
    tools: [
      { name: "b", inputSchema: deep(9) },
      {
        name: "a",
        description: `Mail ada@acme.test with ${apiToken}, see https://acme.test/a?b=c and https://acme.test/d`,
        inputSchema: { type: "object", properties: { who: { enum: ["ada@acme.test"] } } },
        annotations: { readOnlyHint: true, title: "A" },
      },
    ],
  });
  const connection = { serviceId: null, transport: "http", url: "https://mcp.test/x?y" } as const;
  const snapshot = createSnapshot(connection, tools, catalog);
  // The three redactions are the address, the token and the link that loses `?b=c`. The link
  // without a query stays as it is and is not counted, nor is the omitted enum. Tool `a` comes
  // first though it was listed second.
  expect(snapshot).toMatchObject({
    service: "custom",
    origin: "https://mcp.test",
    catalog: { catalogComplete: true },
    coverage: { tools: 2, readOnlyHintTrue: 1, schemaTruncatedByCapture: 1, redactions: 3 },
    tools: [
      {
        name: "a",
        title: "A",
        annotations: { readOnlyHint: true },
        missing: [],
        description: "Mail <email> with <token>, see https://acme.test/a and https://acme.test/d",
        inputSchema: { properties: [{ name: "who", required: false, enumOmitted: true }] },
      },
      {
        name: "b",
        notes: ["schema_truncated_by_capture"],
        missing: ["description", "annotations"],
      },
    ],
  });
});
