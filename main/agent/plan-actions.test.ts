import { expect, test } from "vitest";
import { openAgentHost } from "../../test/agent-host-stage";

const PLAN = "---\nname: bell\n---\n\n# Plan\n\n1. Add a bell\n2. Run the tests";

test("saved", async () => {
  const { send, settled, told, host } = await openAgentHost();
  await send("plan", { say: "A question?" });
  await settled();
  await send("plan", { say: PLAN });
  await settled();
  expect(told()).toContain("text: Plan saved as a draft. Choose Queue, Execute, or Stash.");
  console.log(JSON.stringify(await host.history(), null, 1));
});
