/*
 * Compares the app on a home full of generated records with the app on an empty one. Records are
 * built in memory and written before the first start; then both homes go through the same
 * measurement in turn, and medians are printed beside their aims without failing on them. A
 * measurement covers the start, one scripted turn and the first look at the jobs. It combines
 * processor time read from /proc, hence Linux, with a watch inside the page for missed frames and
 * slow answers.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Job } from "../common/jobs";
import type { Conversation } from "../main/agent/chats/conversation";
import type {} from "../page/start/page";
import type { App } from "./app";
import { prepareHome } from "./chat-app";
import { agentScript, startAppWithAgent } from "./main-with-agent";
import type { AgentStep } from "./scripted-agent";

/*
 * A start and a turn with the records of a year's work, against both in a fresh installation. In
 * turns, medians.
 */
const DAYS = 250;
/**
 * With 250 days this makes 7500 jobs, 1500 chats of five turns, and 675,000 events.
 */
const TURNS_A_DAY = 30;
const TURNS_A_CHAT = 5;
const EVENTS_A_JOB = 90;
/**
 * Odd, so that the median is a measured value.
 */
const ROUNDS = 3;
/** Until then all that is stored has been read. */
const SETTLE_MS = 5000;
const LOOK_MS = 1000;

const PROJECT = "aaaaaaaa-0000-4000-8000-000000000000";
/**
 * The kind must be a single hexadecimal digit to give a well-formed id: "b" and 7 give
 * "bbbbbbbb-0000-4000-8000-000000000007".
 */
const idOf = (kind: string, at: number) =>
  `${kind.repeat(8)}-0000-4000-8000-${String(at).padStart(12, "0")}`;

const jobs = Array.from({ length: DAYS * TURNS_A_DAY }, (_, at): Job => {
  // In seconds; 2880 of them apart makes 30 jobs a day.
  const createdAt = 1_700_000_000 + at * 2880;
  return {
    jobId: idOf("b", at),
    projectId: PROJECT,
    conversationId: idOf("c", Math.floor(at / TURNS_A_CHAT)),
    providerId: "claude",
    model: "a-model",
    title: `Do the thing number ${at}`,
    state: "succeeded",
    createdAt,
    startedAt: createdAt,
    completedAt: createdAt + 90,
    failure: "",
    changedFiles: [`src/part-${at % 50}.ts`],
    kind: "turn",
    childJobIds: [],
    events: Array.from({ length: EVENTS_A_JOB }, (_event, step) => ({
      at: createdAt + step,
      kind: "tool",
      label: `Tool: read src/part-${step}.ts`,
    })),
  };
});

/**
 * The ids must match those that the jobs refer to: jobs 0 to 4 belong to chat 0, jobs 5 to 9 to
 * chat 1. Times here are in milliseconds, unlike those of the jobs.
 */
const conversations = Array.from(
  { length: jobs.length / TURNS_A_CHAT },
  (_, at): Conversation => ({
    id: idOf("c", at),
    projectId: PROJECT,
    providerId: "claude",
    modelId: "a-model",
    title: `Chat ${at}`,
    preview: "All of it is done.",
    titleGenerated: true,
    updatedAt: 1_700_000_000_000 + at,
    mode: "execute",
    open: false,
    interrupted: false,
    outcome: "completed",
    deleted: false,
    turns: Array.from({ length: TURNS_A_CHAT }, (_turn, turn) => [
      { role: "user", text: `Do the thing number ${turn}` } as const,
      { role: "assistant", text: "I have changed one more line of it.\n".repeat(75) } as const,
    ]).flat(),
    fault: null,
    lastPlanRelativePath: "",
    dismissedPlanKeys: [],
  }),
);

/** About ten seconds of work. */
const steps: AgentStep[] = Array.from({ length: 300 }, (_, at): AgentStep[] => [
  { activity: { op: "phase", phase: `Reading part ${at}` } },
  { say: `Line ${at} of the reply.` },
  { waitMs: 30 },
]).flat();

/** Milliseconds that the processor was busy with a process and all that it started. */
function processorTimeOf(leader = 0): number {
  const processes = new Map(
    readdirSync("/proc")
      .filter((name) => /^\d+$/.test(name))
      .map((name) => {
        // If the process is gone, the text stays empty and the defaults below give it parent 0 and
        // no time.
        let stat = "";
        try {
          stat = readFileSync(`/proc/${name}/stat`, "utf8");
        } catch {
          // It has ended meanwhile.
        }
        // The program's name stands in parentheses and may itself contain spaces or parentheses,
        // so counting starts at the last closing one.
        const fields = stat.slice(stat.lastIndexOf(")")).split(" ").map(Number);
        const [, , parent = 0, , , , , , , , , , user = 0, system = 0] = fields;
        // Times are in clock ticks, taken as 10 ms each: 30 for the user and 12 for the system
        // make 420 ms.
        return [Number(name), { parent, ms: (user + system) * 10 }] as const;
      }),
  );
  // Climbs from parent to parent until it meets the leader, or process 1 or 0, where the chain
  // ends. A parent missing from the list counts as 0.
  const belongs = (pid: number): boolean =>
    pid === leader || (pid > 1 && belongs(processes.get(pid)?.parent ?? 0));
  return [...processes].reduce((sum, [pid, { ms }]) => sum + (belongs(pid) ? ms : 0), 0);
}

/** The longest time that the window drew nothing or got no answer, in milliseconds. */
async function longestSilence({ page }: App, work: () => Promise<unknown>): Promise<number> {
  await page.evaluate(() => {
    const watch = { isOver: false, longest: 0 };
    // Kept on the global object, because the second call into the page has to find it again.
    Object.assign(globalThis, { watch });
    let last = performance.now();
    const note = (since: number) => {
      watch.longest = Math.max(watch.longest, performance.now() - since);
    };
    // Measures the gap between one drawn frame and the next; a page that is blocked draws none.
    requestAnimationFrame(function frame() {
      note(last);
      last = performance.now();
      if (!watch.isOver) requestAnimationFrame(frame);
    });
    // Runs beside the frames and is not returned, so the call into the page ends while the loop
    // goes on. Each answer is timed from its request, and the pause of 20 ms between them does not
    // count.
    void (async () => {
      while (!watch.isOver) {
        const asked = performance.now();
        await vantor.settings.get();
        note(asked);
        await new Promise((later) => setTimeout(later, 20));
      }
    })();
  });
  await work();
  return page.evaluate(() => {
    const { watch } = globalThis as never as { watch: { isOver: boolean; longest: number } };
    watch.isOver = true;
    return watch.longest;
  });
}

/** What follows a start is no part of a turn. */
async function untilQuiet({ page, process: { pid } }: App) {
  // Goes on while the last second cost more than 50 ms of processor time. Readings of 4000, 4300
  // and 4320 cause two waits: 300 is too much, 20 is quiet.
  for (let last = 0, now = processorTimeOf(pid); now - last > 50; ) {
    await page.waitForTimeout(1000);
    last = now;
    now = processorTimeOf(pid);
  }
}

async function measure(home: string) {
  const started = Date.now();
  const app = await startAppWithAgent({ home });
  const startMs = Date.now() - started;
  const startSilenceMs = await longestSilence(app, () => app.page.waitForTimeout(SETTLE_MS));
  await untilQuiet(app);
  // Read only once the app is quiet, or work left over from the start would be charged to the
  // turn.
  const before = processorTimeOf(app.process.pid);
  const turnSilenceMs = await longestSilence(app, async () => {
    const text = agentScript("Go on", ...steps);
    await app.page.evaluate((message) => vantor.agent.send(message), {
      mode: "ask",
      text,
    } as const);
    await app.page.evaluate(async () => {
      // Asks from within the page until the agent is idle again, so the watch covers the whole
      // turn.
      while ((await vantor.agent.status()).state !== "idle") {
        await new Promise((later) => setTimeout(later, 100));
      }
    });
  });
  // Processor time, not time on the clock as for the start, so the pauses in the script add
  // nothing to it.
  const turnMs = processorTimeOf(app.process.pid) - before;
  const jobsSilenceMs = await longestSilence(app, async () => {
    await app.page.click("#agent-view-jobs");
    await app.page.waitForSelector(".job-card");
    await app.page.waitForTimeout(LOOK_MS);
  });
  await app.stop();
  return { startMs, startSilenceMs, turnMs, turnSilenceMs, jobsSilenceMs };
}

const fresh = await prepareHome({ isAllowed: true });
/**
 * Prepared just like the fresh home, so the two files stored below are the only difference at
 * first.
 */
const old = await prepareHome({ isAllowed: true });
const store = (name: string, content: object) =>
  writeFileSync(join(old.userData, name), `${JSON.stringify(content, undefined, 2)}\n`);
store("jobs.json", { jobs });
store("conversations.json", { activeId: null, conversations });

const samples = { fresh: [], old: [] } as Record<
  "fresh" | "old",
  Awaited<ReturnType<typeof measure>>[]
>;
// Taking turns spreads a slow spell of the machine over both. The homes are kept between rounds,
// so later rounds also find the records of earlier turns.
for (let round = 0; round < ROUNDS; round += 1) {
  samples.fresh.push(await measure(fresh.home));
  samples.old.push(await measure(old.home));
}

/**
 * Sorts a new array, so the samples keep their order. Of 900, 700 and 800 it takes the one at
 * index 1, which is 800.
 */
const median = (who: "fresh" | "old", what: keyof (typeof samples)["old"][number]) =>
  samples[who].map((sample) => sample[what]).sort((one, other) => one - other)[ROUNDS >> 1] ?? 0;

for (const [label, what, aim] of [
  ["processor time of a turn", "turnMs", 1.5],
  ["start", "startMs", 1.3],
] as const) {
  const [own, peer] = [median("old", what), median("fresh", what)];
  // Above 1 means that the old home costs more: 1500 against 1000 ms gives 1.50.
  const ratio = (own / peer).toFixed(2);
  console.log(`${label}: ${own} ms, fresh ${peer} ms, ratio ${ratio} (aim ${aim})`);
}
for (const [label, what] of [
  ["after a start", "startSilenceMs"],
  ["during a turn", "turnSilenceMs"],
  ["at the first look at Jobs", "jobsSilenceMs"],
] as const) {
  const [own, peer] = [median("old", what), median("fresh", what)].map(Math.round);
  console.log(`longest silence ${label}: ${own} ms, fresh ${peer} ms (aim 100 ms)`);
}
// Retries help where a file in the folder is still busy for a moment.
for (const { home } of [fresh, old]) rmSync(home, { recursive: true, force: true, maxRetries: 5 });
// Ends the run even if something still keeps Node.js waiting.
process.exit();
