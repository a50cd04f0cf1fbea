import { expect, test } from "vitest";
import { resolveSubagentPolicy, subagentCapability } from "./subagent-policy";

test("only a provider that can stop and obey a refusal may start sub-agents", () => {
  const ids = ["openai-chatgpt", "claude", "cursor", "openai-api", "claude-api", "new-one"];
  const able = ids.map(subagentCapability).filter(({ supported }) => supported);
  expect(able).toEqual([
    { ...able[0], providerId: "openai-chatgpt", denyEnforced: true, ask: "per_job" },
  ]);
});

test.each([
  ["allow", "ask", "ask"],
  ["block", "allow", "block"],
  ["allow", "allow", "allow"],
] as const)("setting %s under security %s gives %s", (setting, security, effective) => {
  expect(resolveSubagentPolicy(setting, security)).toBe(effective);
});
