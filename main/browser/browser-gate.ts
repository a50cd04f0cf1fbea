import type { ApprovalOutcome } from "../../common/approvals";
import type { PolicyDecision } from "../../common/settings";
import type { BrowserGrants } from "../../common/views";
import type { TurnGrant } from "../agent/turns/turn-grants";
import { ToolRefusal } from "../workspace-tools/changing-tool";
import type { BrowserTab } from "./browser-host";

const OBSERVE_TOOL = "vantor_browser";
const CONTROL_TOOL = "vantor_browser_control";

type BrowserAction = "browser.observe" | "browser.navigate" | "browser.interact";

const OBSERVING = ["list", "context", "snapshot", "dom", "console", "network", "sources", "source"];
const NAVIGATING = ["navigate", "back", "forward", "reload"];

/** The rule of the security policy that an operation falls under. */
export function browserActionForOp(op: string): BrowserAction {
  if (OBSERVING.includes(op)) return "browser.observe";
  return NAVIGATING.includes(op) ? "browser.navigate" : "browser.interact";
}

/** Whichever tool it comes by: what changes a page takes the user's leave to operate it. */
export function isControlCall(tool: string, op: string): boolean {
  return tool === CONTROL_TOOL || browserActionForOp(op) !== "browser.observe";
}

interface GateFacts {
  tool: string;
  op: string;
  /** Of the turn that the call belongs to; none when no turn of that name is running. */
  grant: Pick<TurnGrant, "mode" | "signal"> | undefined;
  tab: BrowserGrants;
  decision: PolicyDecision;
}

export const STOPPED = new ToolRefusal("TURN_CANCELLED", "The user stopped this chat.");
const CRASHED = new ToolRefusal(
  "execution_failed",
  "The page has crashed. Reload it, then take a new snapshot.",
);

/** Why a call may not reach the page; nothing when it may. */
function browserToolRefusal(facts: GateFacts): ToolRefusal | undefined {
  const { tool, op, grant, tab, decision } = facts;
  const isControl = isControlCall(tool, op);
  if (!grant) return blocked("This browser call does not belong to a running chat turn.");
  if (grant.signal.aborted) return STOPPED;
  if (tool !== OBSERVE_TOOL && tool !== CONTROL_TOOL) {
    return new ToolRefusal("invalid_request", "Unknown browser tool.");
  }
  if (!tab.shared) {
    return new ToolRefusal("tab_not_shared", "This browser tab is not shared with the agent.");
  }
  if (decision === "block") return blocked("Global Policy blocks this browser operation.");
  if (isControl && grant.mode !== "execute") {
    return blocked("Browser control is available only in Execute mode.");
  }
  if (isControl && !tab.control) {
    return new ToolRefusal(
      "permission_denied",
      "Check Control on this browser tab before the agent can operate it.",
    );
  }
  return undefined;
}

const blocked = (message: string) => new ToolRefusal("POLICY_BLOCKED", message);

/** What an answer other than "allow" means to the agent. */
function browserApprovalRefusal(outcome: ApprovalOutcome): ToolRefusal | undefined {
  if (outcome === "allow") return undefined;
  if (outcome === "cancelled") return STOPPED;
  return outcome === "block"
    ? new ToolRefusal("USER_DECLINED", "The user declined this browser operation.")
    : new ToolRefusal(
        "APPROVAL_TIMED_OUT",
        "No answer arrived in time, so the browser operation was not run.",
      );
}

export interface BrowserAgentCall {
  tool: string;
  args: Readonly<Record<string, unknown>>;
  /** Of the running turn that the call belongs to. */
  grant: TurnGrant | undefined;
  /** Fires when nobody waits for the answer any more. */
  signal: AbortSignal;
  answerByMs: number;
}

export interface GateInput {
  decisionFor(action: BrowserAction): Promise<PolicyDecision>;
  approve(
    question: BrowserQuestion,
    timeoutMs: number,
    signal: AbortSignal,
  ): Promise<ApprovalOutcome>;
}

/** What the user is asked about one call. */
export interface BrowserQuestion {
  turn: Pick<TurnGrant, "conversationId" | "jobId">;
  tool: string;
  action: BrowserAction;
  /** The answer counts for no other call. */
  perCall: boolean;
  /** Whose page it is about; empty for nobody's. An answer that is remembered counts there alone. */
  site: string;
  summary: string;
  shown: Record<string, unknown>;
}

export type BrowserCard = Pick<BrowserQuestion, "site" | "summary" | "shown">;

/**
 * The site of an address, or of the page that the tab shows, when the user has not let agents go on
 * there; empty otherwise.
 */
export const newSiteIn = ({ grants, sites }: BrowserTab, url?: string) =>
  grants.control ? sites.newSite(url) : "";

export const MOVED_ON = new ToolRefusal(
  "stale_target",
  "The tab has gone on to another site. Take a new snapshot: the user is asked about that site.",
);

/** A card ends so much earlier than the call: the agent is to hear that nobody has answered it. */
const LAST_WORD_MS = 2000;

export type CallRight = ReturnType<typeof watchRight>;

/**
 * The right of one call to reach the page. The user can take it back at any moment, the turn can end
 * and the page can crash: then the call ends too, and nothing that it has begun goes on.
 */
export function watchRight(
  { decisionFor, approve }: GateInput,
  { tool, grant, signal, answerByMs }: BrowserAgentCall,
  tab: BrowserTab,
  op: string,
) {
  const action = browserActionForOp(op);
  const over = new AbortController();
  const signals = [signal, over.signal, ...(grant ? [grant.signal] : [])];
  const ended = AbortSignal.any(signals);
  /** Until it is loaded anew, a page that has crashed answers nothing. */
  const needsPage = action !== "browser.navigate" && op !== "list" && op !== "context";
  const refusal = (decision: PolicyDecision) =>
    browserToolRefusal({ tool, op, grant, tab: tab.grants, decision }) ??
    (needsPage && tab.hasCrashed ? CRASHED : undefined);
  const reason = () => refusal("allow") ?? STOPPED;
  const look = () => {
    if (refusal("allow")) over.abort();
  };
  tab.onLoss.add(look);

  async function require(): Promise<PolicyDecision> {
    const decision = await decisionFor(action);
    const refused = refusal(decision) ?? (ended.aborted ? STOPPED : undefined);
    if (refused) throw refused;
    return decision;
  }

  return {
    /** Fails when the call may not go on. */
    require,
    /**
     * Asks the user where the policy says so, about each further site, and each time about something
     * grave. `url` is where the call leads.
     */
    async ask(
      describe: () => Promise<BrowserCard>,
      { isGrave = false, url }: { isGrave?: boolean; url?: string | undefined } = {},
    ): Promise<void> {
      const decision = await require();
      // An agent that has just left a site would raise a card about it.
      if (url === undefined && newSiteIn(tab) !== "") await tab.sites.settled();
      const newSite = newSiteIn(tab, url);
      if (!grant || (decision !== "ask" && !isGrave && newSite === "")) return;
      const { site, summary, shown } = await describe();
      const isForOnce = isGrave || action === "browser.navigate" || site === "";
      const question = {
        turn: grant,
        tool,
        action,
        perCall: isForOnce || newSite !== "",
        site,
        summary: newSite === "" ? summary : `Lets agents go on to ${newSite}: ${summary}`,
        shown,
      };
      const outcome = await approve(question, answerByMs - LAST_WORD_MS - performance.now(), ended);
      if (outcome === "cancelled") throw reason();
      const refused = browserApprovalRefusal(outcome);
      if (refused) throw refused;
      tab.sites.allow(newSite);
      await require();
      if (url === undefined && newSiteIn(tab) !== "") throw MOVED_ON;
    },
    /** Settles as the work does, or fails as soon as the right ends. */
    during<T>(work: () => Promise<T>): Promise<T> {
      const lost = new Promise<never>((_resolve, reject) => {
        ended.addEventListener("abort", () => reject(reason()), { once: true });
      });
      return Promise.race([work(), lost]);
    },
    /** The call is answered. */
    end(): void {
      tab.onLoss.delete(look);
      over.abort();
    },
  };
}
