import { chmodSync, writeFileSync } from "node:fs";
import { createServer, type Socket } from "node:net";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { onTestFinished } from "vitest";
import { temporaryFolder } from "../temporary-folder";

type Params = Record<string, unknown>;

/** What the app-server answers a request with. "never" is no answer, "refused" an error. */
type Answer = Params | "never" | "refused";
type Answers = Record<string, Answer | ((params: Params) => Answer)>;

const PICTURE_TOOLS_OFF = ["view_image", "image_generation"].map((name) => ({
  name,
  enabled: false,
}));

interface CodexRequest {
  method: string;
  params: Params;
}

/**
 * A Codex that the test plays. `program` is a real one that can be started, frozen and killed; what
 * it reads comes to the test, and what the test says it prints. A program that is started again
 * finds the same test at its other end.
 */
export async function openCodexPeer(answers: Answers = {}) {
  const folder = temporaryFolder();
  const address = join(folder, "codex.sock");
  const requests: CodexRequest[] = [];
  const replies = new Map<unknown, (reply: Params) => void>();
  const watchers = new Set<() => void>();
  let socket: Socket | undefined;
  let lastThread = 0;
  let lastTurn = 0;
  let lastQuestion = 0;

  const usual: Answers = {
    initialize: {},
    "experimentalFeature/list": { data: PICTURE_TOOLS_OFF },
    "account/read": { account: { type: "chatgpt", email: "ada@example.com", planType: "plus" } },
    "account/login/start": {},
    "account/logout": {},
    "account/rateLimits/read": {},
    "model/list": { data: [{ id: "gpt-5.5", isDefault: true }] },
    "thread/start": () => thread(),
    "thread/fork": () => thread(),
    "thread/archive": {},
    "thread/unarchive": {},
    "turn/start": () => {
      lastTurn += 1;
      return { turn: { id: `turn-${lastTurn}` } };
    },
    "turn/interrupt": {},
    ...answers,
  };
  function thread() {
    lastThread += 1;
    return { thread: { id: `thread-${lastThread}` } };
  }

  const send = (message: Params) => void socket?.write(`${JSON.stringify(message)}\n`);

  function hear(line: string) {
    const message = JSON.parse(line);
    if (!message.method) replies.get(message.id)?.(message);
    else {
      requests.push({ method: message.method, params: message.params });
      const known = usual[message.method];
      const answer = typeof known === "function" ? known(message.params) : known;
      if (answer === "refused") send({ id: message.id, error: { code: -32600, message: "No" } });
      else if (answer && answer !== "never") send({ id: message.id, result: answer });
    }
    for (const watch of watchers) watch();
  }

  const server = createServer((connection) => {
    socket = connection;
    // Vantor ends the program whenever it likes. The interface reports what its input reports.
    connection.on("error", () => undefined);
    createInterface({ input: connection })
      .on("line", hear)
      .on("error", () => undefined);
  });
  await new Promise<void>((resolve) => server.listen(address, resolve));
  onTestFinished(() => {
    socket?.destroy();
    server.close();
  });

  const program = join(folder, "codex");
  writeFileSync(
    program,
    `#!${process.execPath}
const socket = require("node:net").connect(${JSON.stringify(address)});
process.stdin.pipe(socket).pipe(process.stdout);
socket.on("close", () => process.exit());
`,
  );
  chmodSync(program, 0o755);

  /** Settles when so many requests of this method have come. The answer is the last of them. */
  function asked(method: string, count = 1): Promise<Params> {
    return new Promise((resolve) => {
      const watch = () => {
        const found = requests.filter((request) => request.method === method)[count - 1];
        if (!found) return;
        watchers.delete(watch);
        resolve(found.params);
      };
      watchers.add(watch);
      watch();
    });
  }

  return {
    program,
    requests,
    /** Changes what the next requests are answered with. */
    answers: usual,
    asked,
    methods: () => requests.map(({ method }) => method),
    notify: (method: string, params: Params) => send({ method, params }),
    /** Asks Vantor something. */
    async ask(method: string, params: Params): Promise<Params> {
      lastQuestion += 1;
      const id = lastQuestion;
      send({ id, method, params });
      return new Promise((resolve) => replies.set(id, resolve));
    },
    /** Bytes as they are. */
    print: (text: string) => void socket?.write(text),
    /** The program ends. */
    die: () => socket?.destroy(),
  };
}
