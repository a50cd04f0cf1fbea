/*
 * Opens a page with nothing but the chat mounted, and plays the main process for it. Requests of
 * the page go through a proxy that looks first in `main.answers` and then in the standard answers,
 * which read `main` at the moment of the call. A test can thus change `main` at any time, push
 * events with `hear`, and see the outcome with `look`.
 */
import type { AgentEvent } from "../common/agent-events";
import type { AgentStatus } from "../common/agent-status";
import type { AttachmentChip } from "../common/composer";
import type { ConversationHistory, ConversationView } from "../common/conversations";
import type { ProjectSummary } from "../common/projects";
import { openStage, type StageOptions } from "./stage";

/**
 * Runs inside the page, so it can't use anything from this module. Callbacks worth checking are
 * noted in `told`, the others do nothing. Of file paths, those that begin with "src/" are found
 * and the rest are missing.
 */
const MOUNT = `
  import { mountAgent } from "./chat/agent-panel";
  import { createFilePathActions } from "./chat/file-path-actions";
  import { installConfirm } from "./shell/dialogs";
  import { paintIcons } from "./shell/icons";
  document.getElementById("startup-screen").remove();
  paintIcons();
  installConfirm();
  window.told = [];
  const tell = (what) => (...details) => { told.push([what, ...details]); };
  window.chat = mountAgent({
    filePaths: createFilePathActions({
      resolve: async (paths, rootId = "root") => paths.map((path) => path.startsWith("src/")
        ? { status: "file", rootId, relativePath: path, name: path.split("/").at(-1), absolutePath: "/" + path }
        : { status: "missing" }),
      open: async (...file) => told.push(["open", ...file]),
      copyPath: async () => {}, copyText: async () => {}, reveal: async () => {},
      notify: tell("notice"), platform: "linux",
    }),
    projectName: () => "app",
    showPlanDocument: tell("plan"), onModel: tell("model"), onEffort: tell("effort"),
    onTurnSettled: tell("settled"), onUnsavedChange: () => {}, openSettings: tell("settings"), revealComposer: tell("reveal"),
  });
`;

/**
 * Expects a single character, as eight of them fill the first group: "a" gives
 * "aaaaaaaa-0000-4000-8000-000000000000".
 */
export const chatId = (digit: string) => `${digit.repeat(8)}-0000-4000-8000-000000000000`;

export const status = (id: string, more: Partial<AgentStatus> = {}): AgentStatus => ({
  conversationId: id,
  state: "idle",
  mode: null,
  focusedRootId: "root",
  provider: "ready",
  planCta: null,
  ...more,
});

/**
 * The title comes from the first character of the id, so `chatId("c")` is "Chat c". The time 1 is
 * just after the epoch, which makes a chat old unless the test says otherwise.
 */
export const stored = (id: string, more: Partial<ConversationView> = {}): ConversationView => ({
  id,
  projectId: "root",
  providerId: "claude",
  modelId: "",
  title: `Chat ${id.charAt(0)}`,
  preview: "",
  updatedAt: 1,
  interrupted: false,
  outcome: null,
  turns: [],
  fault: null,
  ...more,
});

export type ChatStage = Awaited<ReturnType<typeof openChatStage>>;

/** The chat alone, on one open conversation. `main` is what the main process knows and answers. */
export async function openChatStage({
  answers: firstAnswers = {},
  ...options
}: Pick<StageOptions, "size" | "answers"> = {}) {
  // The object stays the same while its fields may be replaced, since the answers below look them
  // up with each call.
  const main = {
    status: status(chatId("a")),
    history: { activeId: null, conversations: [] } as ConversationHistory,
    attachments: [] as AttachmentChip[],
    answers: { ...firstAnswers } as Record<string, (payload: never) => unknown>,
  };
  const standard: Record<string, () => unknown> = {
    "vantor:agent:status": () => main.status,
    "vantor:agent:history": () => structuredClone(main.history),
    "vantor:agent:workspace": () => ({
      conversationId: main.status.conversationId,
      rootId: "root",
      bound: true,
      available: true,
      focusedRootId: "root",
    }),
    "vantor:settings:get": () => ({ defaultProvider: "claude" }),
    "vantor:agent:approvals": () => [],
    "vantor:agent:safeguard-dismiss": () => main.status,
    "vantor:composer:list": () => main.attachments,
    "vantor:composer:thumbnail": () => [],
  };
  // Turns a plain history into the update that the window expects, with all chats as changed and
  // their ids as the order. The `await` lets a test answer with a promise and hold a read back for
  // as long as it likes.
  const asNews = async (history: unknown) => {
    const { conversations, ...rest } = (await history) as ConversationHistory;
    const order = conversations.map(({ id }) => id);
    return { ...rest, answerId: 1, more: false, order, changed: conversations };
  };
  const answers = new Proxy(
    {},
    {
      // Looks up the answer anew each time, so deleting an entry from `main.answers` brings the
      // standard one back. Only the history is wrapped, which lets tests return the plain form.
      get(_target, channel: string) {
        const answer = main.answers[channel] ?? standard[channel];
        if (channel !== "vantor:agent:history") return answer;
        return (payload: never) => asNews(answer?.(payload));
      },
    },
  );
  const stage = await openStage({ script: MOUNT, answers, ...options });
  const { page, push } = stage;
  // Has the same id as the `projectId` that `stored` fills in, so stored chats belong to this
  // project by default.
  const project = { id: "root", name: "app", visible: true } as ProjectSummary;
  await page.evaluate(
    (projects) =>
      (globalThis as never as { chat: { setProjects(list: unknown): void } }).chat.setProjects(
        projects,
      ),
    [project],
  );
  return {
    ...stage,
    main,
    event: (event: AgentEvent) => push("vantor:agent:event", event),
    /** An event that is a text: lines of the reply, a status or an exit. */
    hear: (id: string, kind: "text" | "status" | "exit", text: string) =>
      push("vantor:agent:event", { conversationId: id, kind, text }),
    type: (text: string) => page.fill("#agent-prompt", text),
    /** What the user sees, once everything is drawn. */
    look: () =>
      page.evaluate(async () => {
        // Waits for three frames one after another, with the resolver of each promise as the frame
        // callback. It never returns while the page runs no frames.
        for (let frame = 0; frame < 3; frame += 1) await new Promise(requestAnimationFrame);
        const get = (id: string) => document.getElementById(id) as HTMLElement;
        // Gives an empty text for a hidden element, so leftovers that the user can't see don't
        // count.
        const text = (id: string) => (get(id).checkVisibility() ? (get(id).textContent ?? "") : "");
        // Joins all white space into single blanks: "One\nTwo" is compared as "One Two".
        const shown = (element: Element) => (element.textContent ?? "").replace(/\s+/g, " ").trim();
        const prompt = get("agent-prompt") as HTMLTextAreaElement;
        // The transcript follows the order of the page, marks what the user said with "> " and
        // drops hidden and empty entries.
        return {
          title: text("agent-title"),
          badge: text("agent-turn-state"),
          activity: text("agent-status"),
          transcript: [
            ...document.querySelectorAll(".agent-user, .agent-output, .agent-subagent-event"),
          ]
            .filter((element) => element.checkVisibility())
            .map((element) => `${element.matches(".agent-user") ? "> " : ""}${shown(element)}`)
            .filter(Boolean),
          draft: prompt.value,
          tiles: [...get("agent-attachments").children].map(shown),
          canSend: !get("agent-send").hidden && !(get("agent-send") as HTMLButtonElement).disabled,
          canStop: !get("agent-cancel").hidden,
          isHeld: !get("agent-safeguard").hidden,
        };
      }),
    // Returns the calls noted so far, each as its name followed by its arguments.
    told: () => page.evaluate(() => (globalThis as never as { told: unknown[][] }).told),
  };
}
