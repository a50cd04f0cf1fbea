import type {
  ApprovalCard,
  ApprovalDecision,
  ApprovalOutcome,
  ShownArguments,
} from "../../common/approvals";
import { isPlainObject } from "../../common/checks";
import { showDirectionControls } from "../../common/text-direction";

type SharedFields =
  "jobId" | "conversationId" | "capability" | "connection" | "actionClass" | "toolName" | "preview";

/** What a tool operation asks the user. The preview comes from `approvalPreview` or `approvalText`. */
export interface ApprovalRequest extends Pick<ApprovalCard, SharedFields> {
  /** The fingerprint is that of everything that will run, shown or not. */
  arguments?: ShownArguments & { fingerprint: string };
  perCall?: boolean;
}

type Answer = "allow" | "block";

interface OpenCard {
  approvalId: string;
  request: ApprovalRequest;
  scope: string;
  createdMs: number;
  /** How often grants had been revoked when the card was raised. */
  revocations: number;
  /** Hands the outcome to the requester; missing while nobody waits. */
  settle?: ((outcome: ApprovalOutcome) => void) | undefined;
}

/** An answer that came after its requester had stopped waiting. It serves one repetition. */
interface LateGrant {
  answer: Answer;
  request: ApprovalRequest;
}

/**
 * Holds the questions that running tools put to the user, and remembers answers: for the rest of a
 * job, or for the one repetition of a request that had to stop waiting. Nothing outlives the
 * process.
 */
export class ApprovalBroker {
  readonly #now: () => number;
  readonly #cards = new Map<string, OpenCard>();
  readonly #jobAnswers = new Map<string, Answer>();
  #lateGrants: (LateGrant & { scope: string })[] = [];
  #revocations = 0;
  #sequence = 0;
  #observer: () => void = () => undefined;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  /** Called after every change of the open cards. There is one observer. */
  setObserver(observer: () => void): void {
    this.#observer = observer;
  }

  /**
   * Waits for the user's answer; never fails. A card whose time runs out stays for a late answer
   * unless `keepTimedOut` is false.
   */
  request(
    request: ApprovalRequest,
    timeoutMs: number,
    signal?: AbortSignal,
    keepTimedOut = true,
  ): Promise<ApprovalOutcome> {
    const scope = approvalScopeKey(request);
    const remembered = this.#jobAnswer(scope, request) ?? this.#takeLateGrant(scope, request);
    if (remembered) return Promise.resolve(remembered);

    const card = this.#unattended(scope, request) ?? this.#raise(scope, request);
    return new Promise((resolve) => {
      const stopWaiting = (outcome: "timed_out" | "cancelled") => {
        if (outcome === "cancelled" || !keepTimedOut) this.#cards.delete(card.approvalId);
        card.settle?.(outcome);
        this.#observer();
      };
      const cancel = () => stopWaiting("cancelled");
      const timer = setTimeout(stopWaiting, Math.max(0, timeoutMs), "timed_out").unref();
      signal?.addEventListener("abort", cancel);
      card.settle = (outcome) => {
        clearTimeout(timer);
        signal?.removeEventListener("abort", cancel);
        card.settle = undefined;
        resolve(outcome);
      };
      this.#observer();
      if (signal?.aborted) cancel();
    });
  }

  /** Records the user's answer; false when the card is no longer open. */
  decide(approvalId: string, allow: boolean, applyToJob: boolean): boolean {
    const card = this.#cards.get(approvalId);
    if (!card) return false;
    const { request, scope } = card;
    const answer = allow ? "allow" : "block";
    // An answer to a card from before a revocation counts for the waiting call and no other.
    if (card.revocations === this.#revocations) {
      if (applyToJob && isJobScopeAvailable(request)) this.#jobAnswers.set(scope, answer);
      else if (!card.settle) this.#lateGrants.push({ answer, request, scope });
    }
    this.#close(card, answer);
    this.#observer();
    return true;
  }

  /** Open cards, oldest first; those of one conversation when it is named. */
  pending(conversationId = ""): ApprovalCard[] {
    return [...this.#cards.values()]
      .filter(({ request }) => !conversationId || request.conversationId === conversationId)
      .sort((one, other) => one.createdMs - other.createdMs)
      .map(cardView);
  }

  /** The job has ended: nothing that was answered for it counts any longer. */
  clearJob(jobId: string): void {
    if (!jobId) return;
    for (const scope of this.#jobAnswers.keys()) {
      if (isScopeOfJob(scope, jobId)) this.#jobAnswers.delete(scope);
    }
    this.#lateGrants = this.#lateGrants.filter(({ scope }) => !isScopeOfJob(scope, jobId));
    for (const card of this.#cards.values()) {
      if (card.request.jobId === jobId) this.#close(card, "cancelled");
    }
    this.#observer();
  }

  /** Forgets every remembered answer. Open cards and whoever waits on them stay. */
  revokeGrants(): void {
    this.#revocations += 1;
    this.#jobAnswers.clear();
    this.#lateGrants = [];
  }

  #jobAnswer(scope: string, { jobId, perCall }: ApprovalRequest): Answer | undefined {
    const answer = jobId ? this.#jobAnswers.get(scope) : undefined;
    return answer === "allow" && perCall ? undefined : answer;
  }

  #takeLateGrant(scope: string, request: ApprovalRequest): Answer | undefined {
    const grant = this.#lateGrants.find(
      (each) => each.scope === scope && isSameAction(each.request, request),
    );
    this.#lateGrants = this.#lateGrants.filter((each) => each !== grant);
    return grant?.answer;
  }

  #unattended(scope: string, request: ApprovalRequest): OpenCard | undefined {
    return [...this.#cards.values()].find(
      (card) => !card.settle && card.scope === scope && isSameAction(card.request, request),
    );
  }

  #raise(scope: string, request: ApprovalRequest): OpenCard {
    const createdMs = this.#now();
    this.#sequence += 1;
    const approvalId = `approval-${Math.trunc(createdMs)}-${this.#sequence}`;
    const card = { approvalId, request, scope, createdMs, revocations: this.#revocations };
    this.#cards.set(approvalId, card);
    return card;
  }

  #close(card: OpenCard, outcome: ApprovalOutcome) {
    this.#cards.delete(card.approvalId);
    card.settle?.(outcome);
  }
}

const SEPARATOR = "\u001f";

/** What an answer for the whole job covers: the same kind of action on the same connection. */
function approvalScopeKey({ jobId, connection, actionClass, toolName }: ApprovalRequest): string {
  const reference = connection.replace(/^#/, "").trim().toLowerCase();
  const tool = toolName === undefined ? [] : ["tool", toolName];
  return [jobId, reference, actionClass.trim().toLowerCase(), ...tool].join(SEPARATOR);
}

function isScopeOfJob(scope: string, jobId: string) {
  return scope.startsWith(`${jobId}${SEPARATOR}`);
}

/**
 * The user's answer to the one is an answer to the other. A preview that was cut leaves open what
 * followed, so it proves nothing by itself.
 */
function isSameAction(one: ApprovalRequest, other: ApprovalRequest) {
  if (one.conversationId !== other.conversationId) return false;
  const fingerprint = one.arguments?.fingerprint;
  if (one.preview !== other.preview || fingerprint !== other.arguments?.fingerprint) return false;
  return fingerprint !== undefined || !one.preview.endsWith("...");
}

function isJobScopeAvailable({ jobId, perCall }: ApprovalRequest) {
  return jobId !== "" && !perCall;
}

/** Whoever asks, the user reads the text in the order in which it will be used. */
function cardView({ approvalId, request, createdMs, settle }: OpenCard): ApprovalCard {
  const { jobId, conversationId, capability, actionClass, toolName } = request;
  const { arguments: shown, perCall } = request;
  return {
    approvalId,
    jobId,
    conversationId,
    capability,
    actionClass,
    connection: showDirectionControls(request.connection),
    ...(toolName !== undefined && { toolName: showDirectionControls(toolName) }),
    preview: showDirectionControls(request.preview),
    ...(shown && {
      arguments: { text: showDirectionControls(shown.text), omitted: shown.omitted },
    }),
    jobScopeAvailable: isJobScopeAvailable(request),
    ...(perCall && { perCall }),
    waiting: settle !== undefined,
    createdMs,
  };
}

/** Nothing for a payload that decides nothing. */
export function parseApprovalDecision(payload: unknown): ApprovalDecision | undefined {
  if (!isPlainObject(payload)) return undefined;
  const { approvalId, allow, applyToJob } = payload;
  if (typeof approvalId !== "string" || typeof allow !== "boolean") return undefined;
  return { approvalId, allow, applyToJob: applyToJob === true };
}
