/*
 * Follows a proposed plan through the agent host, with a scripted agent in place of a real one. A
 * first turn proposes the plan, then the tests queue, stash, build or cancel it, or break
 * something on the way. A plan's state shows in two places that have to agree: the offer in the
 * status of the host, planCta, and the Markdown file, which moves between folders named after its
 * status. A crash is played by opening a second host on the same folder.
 */
import { existsSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { quietly } from "../../base/quietly";
import { type AgentHostStage, openAgentHost } from "../../test/agent-host-stage";
import type { AgentStep } from "../../test/scripted-agent";
import type { AgentHostInputs } from "./turns/agent-host-inputs";

// The ledger keeps no line that names a password; a plan without it would lack a step.
const PLAN = "# Plan\n\n1. Add a bell\n2. Ask for the password\n3. Run the tests";

/** A chat whose agent has proposed a plan. */
async function openWithPlan(options: Parameters<typeof openAgentHost>[0] = {}) {
  // The options hold for this planning turn as well as for what the test does later, so a fault
  // passed in here must not keep the plan from being proposed.
  const stage = await openAgentHost(options);
  await stage.send("plan", { say: `---\nname: bell\n---\n\n${PLAN}` });
  // The draft is there once the turn has ended, not when it has been sent.
  await stage.settled();
  return stage;
}

/**
 * The project and the name in the front matter make up the file name: app and bell.
 */
const plan = "app_bell.plan.md";
/**
 * Reading fails when the file is not in the folder of that status, so each use checks the place of
 * the plan as well as its text.
 */
const planText = ({ userDataRoot }: AgentHostStage, status: string) =>
  readFileSync(join(userDataRoot, ".vantor/plans", status, plan), "utf8");

/** What the agent of the next turn does, whatever it is told. */
function agentWill(stage: AgentHostStage, ...steps: AgentStep[]) {
  // Has to come before the build starts, as the steps are meant for the turn that the build
  // begins.
  stage.agent.answerWith(steps);
}

test("a proposed plan is kept as a draft and offered", async () => {
  const stage = await openWithPlan();
  expect(stage.told()).toContain("text: Plan saved as a draft. Choose Queue, Execute, or Stash.");
  expect(stage.host.status().planCta).toMatchObject({
    relativePath: `plans/draft/${plan}`,
    status: "draft",
  });
  expect(await stage.host.readPlan()).toMatchObject({ name: plan });
  // The host puts project and status in front of the name that the agent gave. The body stays as
  // it was, with the line about the password.
  expect(planText(stage, "draft")).toBe(
    `---\nproject: app\nstatus: draft\nname: bell\n---\n\n${PLAN}`,
  );
  // What the host says about plans is no part of the conversation.
  const { conversations } = await stage.host.history();
  expect(conversations[0]?.turns).toHaveLength(2);
});

test.each([
  ["queue", "in_queue"],
  ["stash", "backlog"],
])("the user can %s it", async (action, status) => {
  const stage = await openWithPlan();
  const { planCta } = await stage.host.planAction({ action });
  expect(planText(stage, status)).toContain(`status: ${status}`);
  // What waits in the queue is carried out from here.
  expect(planCta?.status).toBe(status === "in_queue" ? status : undefined);
  // A stashed plan is offered no longer, so there is nothing for a build to take up.
  if (planCta) expect(await stage.host.buildPlan()).toMatchObject({ state: "running" });
  else await expect(stage.host.buildPlan()).rejects.toThrow("No plan is ready to build.");
});

test.each<[string, AgentStep[], string]>([
  ["done when the agent completes it", [], "done"],
  ["back in the queue when the agent fails", [{ end: "failed" }], "in_queue"],
  ["back in the queue when the agent dies", [{ die: "Gone" }], "in_queue"],
])("a plan is %s", async (_, steps, status) => {
  const stage = await openWithPlan();
  // The wait keeps the turn running while the next lines look at the plan in progress. Without
  // further steps the turn completes.
  agentWill(stage, { waitMs: 20 }, ...steps);
  expect(await stage.host.buildPlan()).toMatchObject({ state: "running", planCta: null });
  expect(planText(stage, "in_progress")).toContain("status: in_progress");
  await stage.settled();
  expect(planText(stage, status)).toContain(`status: ${status}`);
  expect(stage.host.status().planCta?.status).toBe(status === "done" ? undefined : status);
  // The last turn is the build. Its prompt points to the plan's file by path.
  const { text } = stage.agent.turns.at(-1) ?? {};
  expect(text).toContain(`Implement the approved plan at @"${stage.userDataRoot}/.vantor/plans`);
});

test("a plan leaves the attached files to the message that the user is writing", async () => {
  const stage = await openWithPlan();
  const committed: string[] = [];
  // Set after the plan was proposed, so that commit hears of the build alone. Had the build gone
  // through preview, its message would end in "With files".
  stage.inputs.attachments = {
    preview: async (_id, text) => ({ text: `${text} With files`, error: null }),
    commit: (message) => void committed.push(message),
    move: async () => undefined,
    readRoots: async () => [],
  };
  await stage.host.buildPlan();
  expect(committed).toEqual([expect.not.stringContaining("With files")]);
});

test("a cancelled plan waits in the queue again", async () => {
  const stage = await openWithPlan();
  // This turn never ends by itself, which leaves cancel as the one thing that can end it.
  agentWill(stage, { hang: true });
  await stage.host.buildPlan();
  const { planCta } = await stage.host.cancel();
  expect(planCta?.status).toBe("in_queue");
  expect(existsSync(join(stage.userDataRoot, ".vantor/plans/in_queue", plan))).toBe(true);
});

test.each([
  ["", "openai-chatgpt"],
  [", and no longer in the chat that it comes from", "cursor"],
] as const)(
  "a plan that is cancelled while it starts is offered where it was started last%s",
  async (_, provider) => {
    const stage = await openWithPlan();
    const { conversationId } = stage.host.status();
    // Choosing the provider that the chat already has keeps the chat, while the other one leads to
    // a new chat. The build then starts there, away from the chat that proposed the plan.
    stage.agent.choose(provider);
    const started = stage.host.buildPlan();
    // From here the turn is accepted but buildPlan has not answered, which is the moment that the
    // cancel must hit. The pending call then answers idle with the queued plan instead of failing.
    await stage.until(() => stage.told().at(-1) === "status: Turn accepted");
    stage.host.cancel();
    expect(await started).toMatchObject({ state: "idle", planCta: { status: "in_queue" } });
    expect(planText(stage, "in_queue")).toContain("status: in_queue");
    const isElsewhere = stage.host.status().conversationId !== conversationId;
    expect(isElsewhere).toBe(provider === "cursor");
    const { planCta } = await stage.host.openChat({ conversationId });
    // The plan is offered in one chat at a time: the first chat has lost it exactly when the build
    // was started elsewhere.
    expect(planCta === null).toBe(isElsewhere);
  },
);

test.each<[string, Partial<AgentHostInputs>, string]>([
  [
    "the project is refused",
    { authorizeProjectAccess: async ({ mode }) => mode !== "execute" },
    "Could not start Execute: Project access was denied. The plan was returned to Queue.",
  ],
  [
    "the safeguard holds the prompt",
    {
      // The words "approved plan" stand in the prompt of the build, not in the message that asked
      // for the plan, so the planning turn passes.
      safeguardTurn: (text) => ({
        protectedMaterial: text.includes("approved plan"),
        override: false,
      }),
    },
    "Could not start Execute: Dozo Zodod blocked the plan prompt. The plan was returned to Queue.",
  ],
  ["the broker fails", { openBroker: () => Promise.reject(new Error("No broker")) }, "No broker"],
])("when %s, the plan waits in the queue", async (_, inputs, message) => {
  const stage = await openWithPlan({ inputs });
  await expect(stage.host.buildPlan()).rejects.toThrow(message);
  expect(planText(stage, "in_queue")).toContain("status: in_queue");
});

test("no agent carries out a plan whose chat is deleted while it starts", async () => {
  const stage = await openWithPlan();
  const { conversationId } = stage.host.status();
  const { appTree } = stage.inputs;
  const { setPlanStatus } = appTree;
  // Deletes the chat just before the file is moved, so that the deletion falls between the click
  // and the start of the agent. The real function was taken out above, since calling it through
  // appTree here would run this wrapper again.
  appTree.setPlanStatus = async (...move) => {
    await stage.host.deleteChat({ conversationId });
    return setPlanStatus(...move);
  };
  await expect(stage.host.buildPlan()).rejects.toThrow("That conversation has been deleted.");
  // The one turn is that which proposed the plan: the build never reached the agent.
  expect(stage.agent.turns).toHaveLength(1);
  expect(planText(stage, "in_queue")).toContain("status: in_queue");
});

test("a second click and a plan that was deleted are refused", async () => {
  const stage = await openWithPlan();
  // Both calls are made before either can finish. The second is refused and the first goes on
  // unharmed.
  const [first, second] = [stage.host.buildPlan(), stage.host.buildPlan()];
  await expect(second).rejects.toThrow("This plan is already being started.");
  await first;
  await stage.settled();
  await stage.send("plan", { say: PLAN });
  await stage.settled();
  // Removes the file behind the host's back while the chat still offers the plan.
  rmSync(join(stage.userDataRoot, ".vantor"), { recursive: true });
  await expect(stage.host.buildPlan()).rejects.toThrow("The saved plan is no longer available.");
});

test("after a crash a plan that was being carried out is offered again", async () => {
  const stage = await openWithPlan();
  agentWill(stage, { hang: true });
  await stage.host.buildPlan();
  // The first host still hangs in its turn and has recorded no end, as after a crash. The agent of
  // the second host was given no such step, so the plan can run through to done.
  const next = await openAgentHost({ folder: stage.folder, projects: [] });
  await next.host.history();
  // Plan actions wait for the recovery.
  await quietly(() => next.host.planAction({ action: "execute" }));
  await next.settled();
  expect(planText(next, "done")).toContain("status: done");
});

test("a plan is offered again when the crash came before its chat knew that it had moved", async () => {
  const stage = await openWithPlan();
  await stage.host.stopAll();
  // Moves the file without telling the host, so the chat still has the draft path on record while
  // the plan lies in another folder.
  await stage.inputs.appTree.setPlanStatus(`plans/draft/${plan}`, "in_progress");
  const next = await openAgentHost({ folder: stage.folder, projects: [] });
  await next.host.history();
  expect(await next.host.buildPlan()).toMatchObject({ state: "running" });
});

test.each([
  ["in_queue", "in_queue"],
  ["backlog", undefined],
] as const)(
  "a chat finds its plan when the crash came right after its move to %s",
  async (status, offered) => {
    const stage = await openWithPlan();
    await stage.host.stopAll();
    await stage.inputs.appTree.setPlanStatus(`plans/draft/${plan}`, status);
    const next = await openAgentHost({ folder: stage.folder, projects: [] });
    await next.host.history();
    // Polled, since the offer may be put right after the history has been answered.
    await expect.poll(() => next.host.status().planCta?.status).toBe(offered);
    if (offered) expect(await next.host.readPlan()).toMatchObject({ name: plan });
  },
);

test("two chats that finish the same plan at once keep both", async () => {
  const stage = await openAgentHost();
  // The same short wait in both turns lets them end close together and ask for the same file name.
  const steps: AgentStep[] = [{ waitMs: 10 }, { say: `---\nname: bell\n---\n\n${PLAN}` }];
  await stage.send("plan", ...steps);
  stage.host.newChat();
  await stage.send("plan", ...steps);
  await stage.settled();
  const { conversations } = await stage.host.history();
  const offered = [];
  for (const { id } of conversations) {
    offered.push((await stage.host.openChat({ conversationId: id })).planCta?.relativePath);
  }
  // Either chat may come first, so the names are sorted. The one with "-1" leads because a hyphen
  // sorts before a dot.
  expect(offered.sort()).toEqual(["plans/draft/app_bell.plan-1.md", `plans/draft/${plan}`]);
});
