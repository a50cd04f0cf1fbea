// Plays the agent of `npm run demo`. Vantor starts it for every turn, gives it the prompt on its
// standard input and shows what it prints. It explains the sample project; in Plan mode it asks two
// questions and then proposes a plan, and in Execute mode it writes a file when it is asked for a
// change. A message with the word "long" gets a very long answer, one with "fail" a turn that fails.
import { mkdir, writeFile } from "node:fs/promises";
import { text } from "node:stream/consumers";
import { setTimeout as wait } from "node:timers/promises";

const prompt = await text(process.stdin);
const [guidance, afterProject = ""] = prompt.split(/^Project: .*\n/m);
// What Vantor says of memory and tool servers stands before it.
const mode = guidance.match(/^(?:Plan|Ask|Execute) mode: /gm)?.at(-1);
const [message = ""] = afterProject.split(/\n(?:Knowledge paths:|Vantor files)/);

const EXPLANATION = `
The project is a small **tea timer** for the command line. It heats nothing itself: it tells you how hot the water should be, counts the seconds and calls you when the tea is ready.

## How it works

\`src/cli.js\` reads the name of the tea, looks it up in \`src/teas.js\` and hands the time to \`src/timer.js\`:

\`\`\`js
const tea = teas[name];
console.log(\`Heat the water to \${tea.water} °C.\`);
await brew(tea.seconds, (left) => process.stdout.write(formatTime(left)));
\`\`\`

\`\`\`mermaid
flowchart TD
  A[cli.js] -->|name| B[teas.js]
  B -->|seconds| C[timer.js]
  C -->|tick| A
\`\`\`

## What it knows

| Tea | Water | Time |
|---|---|---|
| Green | 75 °C | 2 min |
| White | 80 °C | 3 min |
| Black | 95 °C | 4 min |
| Herbal | 100 °C | 7 min |

Two things I noticed:

1. An unknown name ends with exit code 1 and a list of the teas, which is friendly.
2. \`test/timer.test.js\` covers \`formatTime\` only. Nothing tests \`brew\`.

Ask me to add something, such as a sound when the tea is ready. In **Plan** mode I propose it first.
<!--vantor-title: Tea Timer Explained-->`;

const QUESTIONS = `
I can add a sound when the tea is ready. Two things are yours to decide:

\`\`\`vantor-questions
${JSON.stringify({
  questions: [
    {
      id: "sound",
      prompt: "Which sound do you want?",
      type: "single_choice",
      choices: [
        { label: "A short chime", value: "chime" },
        { label: "A kettle's whistle", value: "whistle" },
      ],
    },
    {
      id: "repeat",
      prompt: "Should it repeat until you come?",
      type: "single_choice",
      choices: [
        { label: "Once is enough", value: "once" },
        { label: "Every ten seconds", value: "repeat" },
      ],
    },
  ],
})}
\`\`\``;

const PLAN = `
---
name: ready sound
---

# Plan: a sound when the tea is ready

The terminal bell needs no library and works on every system.

1. Add \`src/chime.js\` with a function that rings the bell.
2. Call it in \`src/cli.js\` once \`brew\` has settled.
3. Document the sound in \`README.md\`.
4. Run \`npm test\`.
<!--vantor-title: Ready Sound Plan-->`;

const CHIME = `/** Rings the terminal's bell, which needs no library. */
export function chime(times = 1) {
  process.stdout.write("\\u0007".repeat(times));
}
`;

function asksForChange() {
  const isQuestion = /^\s*(?:what|how|why|where|which|explain|tell|show)\b/i.test(message);
  return !isQuestion && /\b(?:add|write|create|implement|change|fix|build|put)\b/i.test(message);
}

async function execute() {
  await say("I'll put the sound into a file of its own.\n");
  await wait(1200);
  await mkdir("src", { recursive: true });
  await writeFile("src/chime.js", CHIME);
  await say(`Created \`src/chime.js\`:

\`\`\`js
${CHIME}\`\`\`

Call \`chime()\` at the end of \`src/cli.js\` to hear it.
<!--vantor-title: Chime For The Timer-->`);
}

async function answer() {
  if (/\blong\b/i.test(message)) {
    const lines = Array.from(
      { length: 5000 },
      (_, index) => `${index + 1}. Steep tea number ${index + 1}.`,
    );
    console.log(lines.join("\n"));
  } else if (/\bfail\b/i.test(message)) {
    await say("I lose the connection now, as you asked.\nThe connection timed out.");
    process.exitCode = 1;
  } else if (mode === "Execute mode: " && asksForChange()) {
    await execute();
  } else if (mode === "Plan mode: ") {
    await say(message.includes('"answers"') ? PLAN : QUESTIONS);
  } else {
    await say(EXPLANATION);
  }
}

/** At the pace at which an agent writes. */
async function say(reply) {
  for (const line of reply.trim().split("\n")) {
    await wait(line === "" ? 250 : 30 + line.length);
    console.log(line);
  }
}

await wait(800);
await answer();
