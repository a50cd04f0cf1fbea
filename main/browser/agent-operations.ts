import { setTimeout as wait } from "node:timers/promises";
import { isOneOf, isString } from "../../common/checks";
import { normalizeBrowserUrl } from "../../common/web-address";
import type { ViewFrame, ViewQuestion } from "../../desktop/embedded-views";
import { ToolRefusal } from "../workspace-tools/changing-tool";
import type { BrowserTab } from "./browser-host";
import type { ElementAction, FrameSnapshot, PageElement } from "./in-page/page-elements";
import { keyPress } from "./key-presses";
import { handsIn } from "./page-scripts";

export interface OperationInput {
  tab: BrowserTab;
  op: string;
  args: Readonly<Record<string, unknown>>;
  /** What `in-page/agent-hands.ts` is built into. */
  script: Promise<string>;
  load(tab: BrowserTab, url: string): void;
  /** Fails when the call has lost its right meanwhile. Asked before each step that changes the page. */
  requireRight(): Promise<unknown>;
  /** Copies of the files that the user has seen, for the browser alone. */
  copyUploads(): Promise<string[]>;
}

/** An operation whose arguments are in order. */
export interface Operation {
  run(): Promise<Record<string, unknown>>;
  /** Where it leads the tab. */
  url?: string;
  /** For the user's card, like the dialog that is to be answered. */
  nameElement?(): Promise<string | undefined>;
  dialog?: ViewQuestion | undefined;
  /** Of a frame within the page, which may be another site's. */
  frameOrigin?(): Promise<string | undefined>;
}

const MAX_ELEMENTS = 500;
/** Agents hang up on a tool that answers with 10 MB, and each answer is sent twice. */
const MAX_SNAPSHOT_CHARACTERS = 1_000_000;
const MAX_TITLE_CHARACTERS = 300;
/** What a frame within the page shows is not worth more than the rest of the page. */
const FRAME_MS = 5000;
const MAX_VALUE_CHARACTERS = 20_000;
const MAX_DIALOG_CHARACTERS = 4000;
const MAX_KEY_CHARACTERS = 40;

const ELEMENT_ACTIONS: readonly ElementAction[] = [
  "click",
  "hover",
  "focus",
  "scroll",
  "fill",
  "select",
  "submit",
];

const invalid = (message: string) => new ToolRefusal("invalid_request", message);
const stale = () =>
  new ToolRefusal("stale_target", "The page changed after this element reference was captured.");

/** Everything that can be wrong with a control call is told before the user is asked about it. */
export async function prepareOperation(input: OperationInput): Promise<Operation> {
  const { tab, op, args, requireRight } = input;
  const { generation } = tab;
  const site = tab.sites.shown();
  const text = (name: string) => (isString(args[name]) ? args[name] : "");
  const done = { operation: op, generation };

  const act = (work: () => unknown): Operation => ({
    async run() {
      await requireRight();
      await work();
      return done;
    },
  });
  switch (op) {
    case "navigate": {
      const url = /^https?:\/\//i.test(text("url")) ? normalizeBrowserUrl(text("url")) : undefined;
      if (url === undefined) throw invalid("Only HTTP and HTTPS browser URLs are supported.");
      return { ...act(() => input.load(tab, url)), url };
    }
    case "back":
      return act(tab.view.goBack);
    case "forward":
      return act(tab.view.goForward);
    case "reload":
      return act(tab.view.reload);
    case "dialog":
      return decideDialog(input, text("value"));
  }
  if (args.generation !== generation) throw stale();
  if (isOneOf(op, ["snapshot", "dom", "context"])) return { run: async () => ({ generation }) };
  // The user was asked about this page. Another may have taken its place until the answer.
  async function requireSamePage() {
    await requireRight();
    if (tab.generation !== generation || tab.sites.shown() !== site) throw stale();
  }
  const onSamePage = { ...input, requireRight: requireSamePage };
  return prepareElementOperation(onSamePage, text("element"), text("value"), done);
}

function decideDialog({ tab, args, requireRight, op }: OperationInput, value: string): Operation {
  const { decision } = args;
  if (!isOneOf(decision, ["accept", "dismiss"])) {
    throw invalid("Dialog decision must be accept or dismiss.");
  }
  if (value.length > MAX_DIALOG_CHARACTERS) throw invalid("Dialog text is too long.");
  const { dialogs } = tab;
  const dialog = dialogs.open();
  return {
    dialog,
    async run() {
      const { generation } = tab;
      await requireRight();
      // Somebody else has answered it, and the page may ask something worse by now.
      if (dialog && dialogs.open() !== dialog) {
        throw new ToolRefusal("stale_target", "The dialog was answered in the meantime.");
      }
      dialogs.decide({ accept: decision === "accept", ...(value !== "" && { text: value }) });
      return { operation: op, generation, dialogDecision: decision, dialogText: value };
    },
  };
}

async function prepareElementOperation(
  input: OperationInput,
  element: string,
  value: string,
  done: Record<string, unknown>,
): Promise<Operation> {
  const { tab, op, args, script, requireRight } = input;
  if (value.length > MAX_VALUE_CHARACTERS) throw invalid("The value is too long.");
  if (op !== "press" && element === "") {
    throw invalid("An element reference from the latest snapshot is required.");
  }
  const { frame, isTop, reference } = await findFrame(tab, element);
  await requirePage(tab);
  const hands = handsIn(frame, script, requireRight);

  async function perform(action: ElementAction, actionValue = value) {
    tab.mayOpenWindow = true;
    const problem = await hands.act(action, reference, actionValue);
    if (problem === "stale_target") throw stale();
    if (problem === "invalid_target") {
      throw new ToolRefusal(problem, "This element does not take that operation.");
    }
    if (problem !== "") {
      throw new ToolRefusal(
        "execution_failed",
        "The browser element operation could not be completed.",
      );
    }
  }

  const steps: Record<string, () => Promise<void>> = {
    async type() {
      await perform("focus");
      await requireRight();
      await frame.send("Input.insertText", { text: value });
    },
    async press() {
      if (reference !== "") await perform("focus");
      await requireRight();
      // Both at once: a key that is held down would go on writing.
      const down = frame.send("Input.dispatchKeyEvent", { type: "keyDown", ...press });
      await Promise.all([down, frame.send("Input.dispatchKeyEvent", { type: "keyUp", ...press })]);
    },
    async files() {
      await perform("files");
      const objectId = await hands.objectOf(reference);
      if (objectId === undefined) {
        throw new ToolRefusal("execution_failed", "The file input could not be set.");
      }
      const files = await input.copyUploads();
      await requireRight();
      await frame.send("DOM.setFileInputFiles", { objectId, files });
    },
  };
  const press = op === "press" ? requireKey(args.key) : undefined;
  const isAction = isOneOf(op, ELEMENT_ACTIONS);
  const step = isAction ? () => perform(op) : Object.hasOwn(steps, op) ? steps[op] : undefined;
  if (!step) throw invalid("Unknown browser operation.");
  return {
    async run() {
      await step();
      return done;
    },
    ...(reference !== "" && { nameElement: () => hands.nameOf(reference) }),
    ...(!isTop && { frameOrigin: hands.origin }),
    // Without an element the keys go to whatever has the keyboard.
    ...(reference === "" && { frameOrigin: hands.keyboardOrigin }),
  };
}

function requireKey(name: unknown) {
  if (!isString(name) || name === "" || name.length > MAX_KEY_CHARACTERS) {
    throw invalid("A bounded key name is required.");
  }
  const press = keyPress(name);
  if (!press)
    throw invalid("Unknown key. Name it as Enter, Tab or ArrowDown, or by its character.");
  return press;
}

/** Whether to go on in spite of a bad certificate is the user's decision alone. */
async function requirePage({ view }: BrowserTab) {
  const [top] = await view.frames();
  const tree = await top?.send("Page.getFrameTree");
  if (tree?.frameTree.frame.unreachableUrl === undefined) return;
  throw new ToolRefusal(
    "execution_failed",
    "The browser shows a warning or an error in place of the page. Only the user can go on there.",
  );
}

/** The frame and the reference within it, such as "f1:el_7" names them. */
async function findFrame(
  { view, frameOrder }: BrowserTab,
  element: string,
): Promise<{ frame: ViewFrame; isTop: boolean; reference: string }> {
  const [, at = "0", reference = ""] = /^(?:f(\d+):)?(el_\d+)$/.exec(element) ?? [];
  if (element !== "" && reference === "") {
    throw invalid("The element reference is not from a Vantor snapshot.");
  }
  const frames = await view.frames();
  const frame = element === "" ? frames[0] : frames.find(({ id }) => id === frameOrder[Number(at)]);
  if (!frame) throw stale();
  return { frame, isTop: frame === frames[0], reference };
}

/** The page as the user sees it, with a reference for each element that matters. */
export async function collectSnapshot(
  tab: BrowserTab,
  script: Promise<string>,
): Promise<FrameSnapshot> {
  const frames = await tab.view.frames();
  // A frame keeps its place in the document: what was said of it before, to any chat, still holds.
  const order = [...new Set([...tab.frameOrder, ...frames.map(({ id }) => id)])];
  tab.frameOrder = order;
  const nodes: PageElement[] = [];
  let room = MAX_SNAPSHOT_CHARACTERS;
  let top: FrameSnapshot | undefined;
  for (const [at, frame] of frames.entries()) {
    if (nodes.length >= MAX_ELEMENTS) break;
    const look = handsIn(frame, script).snapshot();
    const limit = at === 0 ? [] : [wait(FRAME_MS, undefined, { ref: false })];
    const seen = await Promise.race([look, ...limit]);
    if (at === 0) top = seen;
    for (const node of (seen?.nodes ?? []).slice(0, MAX_ELEMENTS - nodes.length)) {
      const { length } = JSON.stringify(node);
      if (length > room) continue;
      room -= length;
      nodes.push({ ...node, ref: `f${order.indexOf(frame.id)}:${node.ref}` });
    }
  }
  if (!top) throw new ToolRefusal("execution_failed", "The page could not be read. Try again.");
  return { ...top, title: top.title.slice(0, MAX_TITLE_CHARACTERS), nodes };
}
