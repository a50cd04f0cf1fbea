/*
 * Turns a browser tool call into a payload, whether it succeeds or is refused. The call is matched
 * to a tab, takes out a right at the gate, and then either looks at the tab or prepares an
 * operation, puts it to the user where needed and runs it. Both paths run inside the right, so
 * losing it ends the call at once. Page work is raced against dialogs. The helpers further down
 * word the user's card and blank page text from sites that agents may not go on to yet.
 */
import { setTimeout as wait } from "node:timers/promises";
import { isString } from "../../common/checks";
import type { ToolPayload } from "../../common/tool-descriptor";
import { hostOf } from "../../common/web-address";
import type { ViewQuestion } from "../../desktop/embedded-views";
import { ToolRefusal } from "../workspace-tools/changing-tool";
import { collectSnapshot, type Operation, prepareOperation } from "./agent-operations";
import { siteOf } from "./agent-sites";
import {
  type BrowserAgentCall,
  type BrowserCard,
  browserActionForOp,
  type CallRight,
  type GateInput,
  isControlCall,
  MOVED_ON,
  newSiteIn,
  watchRight,
} from "./browser-gate";
import type { BrowserHost, BrowserTab } from "./browser-host";
import type { AuthorizedUpload, BrowserUploads } from "./browser-uploads";

export interface AgentCallsInput extends GateInput {
  host: Pick<BrowserHost, "tabs" | "activeTab" | "load">;
  uploads: BrowserUploads;
  /** What `in-page/agent-hands.ts` is built into. */
  script: Promise<string>;
}

type Answer = Record<string, unknown>;

const OBSERVATIONS = ["list", "context", "snapshot", "dom"];

/** A page that is busy doesn't hold up the question to the user. */
const NAME_MS = 1000;
const MAX_NAME_CHARACTERS = 80;
const MAX_URL_CHARACTERS = 500;

/** Answers the agents' two browser tools. A refusal is an answer too. */
export function createAgentCalls(input: AgentCallsInput) {
  const { host, script, uploads } = input;

  async function answer(call: BrowserAgentCall): Promise<Answer> {
    const { tool, args } = call;
    const tab = tabFor(args.session);
    if (!tab) {
      throw new ToolRefusal("resource_not_found", "No matching browser tab is available.");
    }
    const op = isString(args.op) ? args.op : "";
    if (op === "") throw new ToolRefusal("invalid_request", "A browser operation is required.");
    // The tool counts as well as the operation: a snapshot asked for through the control tool goes
    // to operate, where preparation compares the generation and running returns just that number.
    const isLook = !isControlCall(tool, op) && OBSERVATIONS.includes(op);
    const right = watchRight(input, call, tab, op);
    try {
      await right.require();
      return await right.during(() =>
        isLook ? observe(call, tab, op, right) : operate(call, tab, op, right),
      );
    } finally {
      // watchRight has put a listener on the tab, which must go again after success and failure
      // alike.
      right.end();
    }
  }

  function tabFor(session: unknown): BrowserTab | undefined {
    if (!isString(session) || session === "") return host.activeTab();
    return host.tabs().find(({ id }) => id === session.toLowerCase());
  }

  async function observe(
    { tool }: BrowserAgentCall,
    tab: BrowserTab,
    op: string,
    right: CallRight,
  ): Promise<Answer> {
    // The card is passed as a function, so it is made up only if the user has to be asked.
    await right.ask(async () => describeCall(tool, tab, op));
    if (op === "list") {
      const active = host.activeTab();
      const shared = host.tabs().filter(({ grants }) => grants.shared);
      return {
        activeSession: active?.id ?? null,
        sessions: shared.map((each) => ({ ...tabView(each), active: each === active })),
      };
    }
    if (op === "context") return { browser: tabView(tab) };
    // Read before the look: if the generation changes meanwhile, the snapshot carries the old
    // number, and an element operation that cites it is refused as stale.
    const { id: session, generation } = tab;
    const look = async () => {
      const page = await collectSnapshot(tab, script);
      // It may have come while the last one was still looked at.
      if (newSiteIn(tab, page.url) !== "") throw MOVED_ON;
      return { session, generation, page };
    };
    return untilDialog(tab, look, (question) => {
      throw pageWaits(tab, question);
    });
  }

  async function operate(
    call: BrowserAgentCall,
    tab: BrowserTab,
    op: string,
    right: CallRight,
  ): Promise<Answer> {
    const { args, grant } = call;
    const isDialog = op === "dialog";
    const open = tab.dialogs.open();
    // Refused before preparation, which needs answers from the page. untilDialog checks again, as
    // a dialog may open while the user still reads the card.
    if (open && !isDialog) throw pageWaits(tab, open);
    // Settled before the card, which lists these files. The copies are made only when the approved
    // operation runs.
    const files = op === "files" ? await uploads.authorize(args.paths, grant?.projectRoots[0]) : [];
    const operation = await prepareOperation({
      tab,
      op,
      args,
      script,
      load: host.load,
      requireRight: right.require,
      copyUploads: () => uploads.copy(files, tab.id),
    });
    // A grave call raises a card even where the policy allows the action. Accepting a dialog is
    // grave, dismissing it is not.
    const isGrave = op === "files" || (isDialog && args.decision === "accept");
    // Set for navigate alone, so that the gate judges the destination; otherwise it judges the
    // site that the tab shows.
    const { url } = operation;
    await right.ask(() => describeControl(call, tab, op, operation, files), { isGrave, url });
    // Must not pass through untilDialog, which would refuse because the very dialog to be answered
    // is open.
    if (isDialog) return operation.run();

    const { generation } = tab;
    try {
      // A dialog is a result here, not a refusal: the operation may itself have raised it, and the
      // agent needs the question to answer it next.
      return await untilDialog(tab, operation.run, (question) => {
        return { operation: op, generation, dialog: dialogFor(tab, question) };
      });
    } finally {
      // A page may ask on its way out, long after the call was answered.
      if (browserActionForOp(op) !== "browser.navigate") tab.dialogs.withdraw();
    }
  }

  return async (call: BrowserAgentCall): Promise<ToolPayload> => {
    try {
      return { ok: true, ...(await answer(call)) };
    } catch (error) {
      if (!(error instanceof ToolRefusal)) throw error;
      const { code, message } = error;
      return { ok: false, agent_status: statusOf(code), error_code: code, message };
    }
  };
}

const DENIALS = [
  "permission_denied",
  "POLICY_BLOCKED",
  "tab_not_shared",
  "USER_DECLINED",
  "APPROVAL_TIMED_OUT",
  "SAFE_GUARD_BLOCKED",
];

function statusOf(code: string) {
  // USER_DECLINED becomes permission_denied and stale_target becomes error; the exact code still
  // travels in error_code.
  if (code === "TURN_CANCELLED") return "cancelled";
  return DENIALS.includes(code) ? "permission_denied" : "error";
}

function tabView(tab: BrowserTab) {
  const { id: session, grants, generation } = tab;
  const { url, title } = newSiteIn(tab) === "" ? tab.page : { url: "", title: "" };
  return { session, url, title, ...grants, generation };
}

/** While a page asks something, it answers nothing else, and what has raised the dialog waits too. */
async function untilDialog(
  tab: BrowserTab,
  work: () => Promise<Answer>,
  onDialog: (question: ViewQuestion) => Answer,
): Promise<Answer> {
  const { dialogs } = tab;
  const open = dialogs.open();
  if (open) throw pageWaits(tab, open);
  let stop = () => {};
  const opened = new Promise<ViewQuestion>((resolve) => {
    stop = dialogs.onOpen(resolve);
  });
  try {
    // Losing the race does not cancel the work, which may stay pending behind the dialog. If
    // onDialog throws, the race rejects, and so observe turns a dialog into a refusal.
    return await Promise.race([work(), opened.then(onDialog)]);
  } finally {
    stop();
  }
}

function pageWaits(tab: BrowserTab, question: ViewQuestion) {
  const { about, message } = dialogFor(tab, question);
  return new ToolRefusal(
    "dialog_open",
    `The page waits for an answer to its ${about} dialog: ${JSON.stringify(message)}. Answer it with the dialog operation first.`,
  );
}

/** The agent reads what a page asks where it may read the page. */
function dialogFor(tab: BrowserTab, question: ViewQuestion) {
  const view = dialogView(question);
  return newSiteIn(tab) === "" ? view : { ...view, message: "" };
}

function dialogView({ about, message }: ViewQuestion) {
  return { about, message: message.slice(0, MAX_URL_CHARACTERS) };
}

function describeCall(tool: string, { page }: BrowserTab, op: string): BrowserCard {
  const tab = hostOf(page.url);
  const summary = `Browser ${op} on ${tab || "the shared tab"}`;
  return { site: siteOf(page.url), summary, shown: { tool, operation: op, tab } };
}

/** Everything by which the user can judge the call, but never what is typed. */
async function describeControl(
  { tool, args }: BrowserAgentCall,
  tab: BrowserTab,
  op: string,
  { url, nameElement, dialog, frameOrigin }: Operation,
  files: readonly AuthorizedUpload[],
): Promise<BrowserCard> {
  const { summary, shown } = describeCall(tool, tab, op);
  if (op === "navigate") {
    const address = String(args.url).slice(0, MAX_URL_CHARACTERS);
    return {
      site: siteOf(url ?? ""),
      summary: `Browser navigate to ${address}`,
      shown: { ...shown, url: address },
    };
  }
  // Without an element to name, the race holds a plain undefined and settles at once. Otherwise a
  // slow page costs the card its element name after 1000 ms.
  const name = await Promise.race([nameElement?.(), wait(NAME_MS, undefined, { ref: false })]);
  // What is typed or uploaded there goes to that site, and not to the one that the tab shows.
  const origin = frameOrigin ? ((await frameOrigin()) ?? "") : tab.page.url;
  // On a shop.com tab, typing into a frame of pay.shop.com adds that frame to the summary and the
  // details.
  const isOther = hostOf(origin) !== shown.tab;
  const frame = hostOf(origin) || "an unknown site";
  const within = isOther ? `, in a frame of ${frame}` : "";
  // A typed value appears as its length alone: twelve letters show as 12. The name is split by
  // code points, so that the cut leaves no half of a surrogate pair.
  const details = {
    ...shown,
    ...(isOther && { frame }),
    ...(isString(args.element) && { element: args.element.slice(0, 40) }),
    ...(name && { element_name: [...name].slice(0, MAX_NAME_CHARACTERS).join("") }),
    ...(isString(args.value) && { value_characters: args.value.length }),
    ...(op === "press" && { key: args.key }),
    ...(op === "dialog" && { decision: args.decision }),
    ...(dialog && { dialog: dialogView(dialog) }),
    ...(op === "files" && { files }),
  };
  // Follows the frame where there is one, since a remembered answer counts for this site alone.
  const site = siteOf(origin);
  if (op !== "files") return { site, summary: summary + within, shown: details };
  const place = shown.tab || "the shared tab";
  const upload = `Browser upload of ${files.length} file(s) on ${place}`;
  return { site, summary: upload + within, shown: details };
}
