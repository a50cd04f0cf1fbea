import { forgetTexts } from "../../base/forget-texts";
import { createSerialQueue } from "../../base/serial-queue";
import type { AccountStatus } from "../../common/account";
import { wipeBytes } from "../security/vault-file";
import { corvendexRequest, TOKEN_PATH } from "./account-client";
import type { AccountFile } from "./account-file";
import {
  ACCOUNT_MESSAGES,
  accountStatus,
  expiredStatus,
  lockedStatus,
  offlineStatus,
} from "./account-status";
import { CLIENT_ID } from "./browser-sign-in";
import { TOKEN_SLOTS, type TokenSlot } from "./credential-store";
import { type AccountStores, createStoredAccount, sealBundle } from "./stored-account";
import { readTokenAnswer, type TokenBundle } from "./token-answer";

/** How long anybody waits for a refresh. */
const PATIENCE_MS = 15_000;
/** For those who only want to know how things stand: much of the window waits with them. */
const GLANCE_MS = 3000;
/**
 * A refresh token works once. So an answer that comes late is still taken: without it the user would
 * have to sign in again.
 */
const REFRESH_LIMIT_MS = 60_000;

export interface AccountSessionInput extends AccountStores {
  /** Of the account service; nothing when the setting can't be used. */
  origin(): string | undefined;
  patienceMs?: number;
}

/** Lasts from one sign-in, sign-out or expiry to the next. */
interface Era {
  end: AbortController;
  renewals: number;
}

/** An access token for one request, and when it was lent. */
export interface TokenLoan {
  token: string;
  era: Era;
  renewal: number;
}

export type AccountSession = ReturnType<typeof createAccountSession>;

/**
 * Whether somebody is signed in, and with which tokens.
 *
 * The service may answer at any time, or never, and the user may sign out or in meanwhile. So each
 * request remembers the era in which it began, changes of the files wait for each other, and whoever
 * comes to its turn in another era changes nothing: the user's last word counts.
 */
export function createAccountSession(input: AccountSessionInput) {
  const { credentials, origin, patienceMs = PATIENCE_MS } = input;
  const stored = createStoredAccount(input);
  const inTurn = createSerialQueue();
  let era = newEra();
  let refreshing: { era: Era; begun: number; answer: Promise<AccountStatus> } | undefined;
  let isOffline = false;
  /** The last policy that came was not taken. The one before goes on. */
  let isPolicyRefused = false;
  /** How the last session of this run has ended. */
  let ended: "signed-out" | "expired" | undefined;

  function startEra() {
    era.end.abort();
    era = newEra();
    isOffline = false;
  }

  /** As things are stored, without asking the service. */
  async function look(): Promise<{ status: AccountStatus; isDue?: boolean }> {
    const file = await stored.loadFile();
    if (!(await hasToken(TOKEN_SLOTS.access))) return { status: await withoutToken(file) };
    if (!file) return { status: accountStatus("signed-out") };
    if (Date.parse(file.accessExpiresAt) <= Date.now()) {
      return { status: expiredStatus(file), isDue: true };
    }
    return { status: isOffline ? offlineStatus(file) : signedIn(file) };
  }

  /** Looks once changes under way have reached the files. Must not itself be one of them. */
  async function lookSettled(): ReturnType<typeof look> {
    await inTurn(() => undefined);
    const mine = era;
    const found = await look();
    return era === mine ? found : lookSettled();
  }
  const settledStatus = async () => (await lookSettled()).status;

  async function withoutToken(file: AccountFile | undefined): Promise<AccountStatus> {
    if (ended === "expired") return expiredStatus(file);
    if (!origin()) return accountStatus("signed-out", ACCOUNT_MESSAGES.unconfigured);
    return (await credentials.isLocked()) ? lockedStatus() : accountStatus("signed-out");
  }

  function signedIn(file: AccountFile): AccountStatus {
    const refusal = isPolicyRefused ? ACCOUNT_MESSAGES.unverified : null;
    const message = stored.isAllSaved() ? refusal : ACCOUNT_MESSAGES.store;
    return accountStatus("authenticated", message, file);
  }

  async function hasToken(slot: TokenSlot): Promise<boolean> {
    const bytes = await credentials.read(slot);
    if (bytes) wipeBytes(bytes);
    return bytes !== undefined;
  }

  /** The text can't be wiped: it must not be kept for longer than a request. */
  async function copyToken(slot: TokenSlot): Promise<string> {
    const bytes = await credentials.read(slot);
    if (!bytes) return "";
    const text = bytes.toString();
    wipeBytes(bytes);
    return text;
  }

  /** However many ask, the service is asked once, and nobody waits for longer than is bearable. */
  function refresh(limitMs = patienceMs): Promise<AccountStatus> {
    const mine = era;
    if (refreshing?.era !== mine) {
      const answer = renew(mine).finally(() => {
        if (refreshing?.era === mine) refreshing = undefined;
      });
      refreshing = { era: mine, begun: performance.now(), answer };
    }
    const { answer, begun } = refreshing;
    let limit: NodeJS.Timeout | undefined;
    const late = new Promise<void>((resolve) => {
      limit = setTimeout(resolve, Math.max(0, begun + limitMs - performance.now()));
    }).then(async () => {
      if (era !== mine) return settledStatus();
      isOffline = true;
      return offlineStatus(await stored.loadFile());
    });
    return Promise.race([answer, late]).finally(() => clearTimeout(limit));
  }

  /** Its status never comes from another refresh: that could only be this one. */
  async function renew(mine: Era): Promise<AccountStatus> {
    const file = await stored.loadFile();
    const service = origin();
    const token = await copyToken(TOKEN_SLOTS.refresh);
    // It works once, and may be that of a sign-in which is still being stored. It isn't read in turn: a
    // sign-out would have to wait while the system asks for its password.
    await inTurn(() => undefined);
    if (era !== mine) return settledStatus();
    if (!file || !service || !token) {
      const wasSignedIn = file || token || (await credentials.has(TOKEN_SLOTS.access));
      const isLocked = await credentials.isLocked();
      if (wasSignedIn && !isLocked && era === mine) ended = "expired";
      return settledStatus();
    }
    const result = await corvendexRequest({
      origin: service,
      path: TOKEN_PATH,
      form: { grant_type: "refresh_token", refresh_token: token, client_id: CLIENT_ID },
      timeoutMs: REFRESH_LIMIT_MS,
      signal: mine.end.signal,
    });
    if (era !== mine) return settledStatus();
    const answer = readTokenAnswer(result);
    switch (answer.kind) {
      case "tokens":
      case "no-policy":
        return keepRenewed(answer.bundle, mine, answer.kind === "tokens");
      case "expired":
        await expire(mine);
        return settledStatus();
      case "transient":
        isOffline = true;
        return offlineStatus(file);
      default:
        return accountStatus("error", answer.message);
    }
  }

  async function keepRenewed(
    bundle: TokenBundle,
    mine: Era,
    hasSoundPolicy: boolean,
  ): Promise<AccountStatus> {
    const sealed = await sealBundle(bundle, credentials).catch(() => undefined);
    if (!sealed) return accountStatus("error", ACCOUNT_MESSAGES.store);
    return inTurn(async () => {
      if (era !== mine) return (await look()).status;
      mine.renewals += 1;
      isPolicyRefused = !(await stored.renew(sealed, { hasSoundPolicy }));
      isOffline = false;
      ended = undefined;
      return signedIn(sealed.file);
    });
  }

  const expire = (mine: Era) =>
    inTurn(async () => {
      if (era === mine) await forget("expired");
    });

  async function forget(how: "signed-out" | "expired") {
    await stored.forget({ withPolicy: how === "signed-out" });
    ended = how;
    // What has begun while the files were on their way out belongs to the old session.
    startEra();
  }

  const isCurrent = (loan: TokenLoan) => era === loan.era;
  const isNewest = (loan: TokenLoan) => isCurrent(loan) && era.renewals === loan.renewal;

  return {
    /** May ask the service when the access token has run out. */
    async status(): Promise<AccountStatus> {
      const { status, isDue } = await lookSettled();
      return isDue ? refresh(Math.min(GLANCE_MS, patienceMs)) : status;
    },
    refresh: () => refresh(),
    /** Whether there is a session to refresh without being asked. */
    async canRefresh(): Promise<boolean> {
      if (ended || !(await stored.loadFile())) return false;
      return hasToken(TOKEN_SLOTS.refresh);
    },

    /** Keeps what a sign-in has brought, if it is still wanted when its turn comes. */
    async begin(
      bundle: TokenBundle,
      { isWanted }: { isWanted(): boolean },
    ): Promise<AccountStatus> {
      const failure = accountStatus("error", ACCOUNT_MESSAGES.store);
      const sealed = await sealBundle(bundle, credentials).catch(() => undefined);
      if (!sealed) return failure;
      return inTurn(async () => {
        if (!isWanted()) return (await look()).status;
        const outcome = await stored.begin(sealed);
        startEra();
        if (outcome === "failed") return failure;
        isPolicyRefused = outcome === "policy-refused";
        ended = undefined;
        return signedIn(sealed.file);
      });
    },
    async signOut(): Promise<AccountStatus> {
      startEra();
      await inTurn(() => forget("signed-out"));
      forgetTexts();
      return settledStatus();
    },

    /** For one request; nothing when nobody is signed in. */
    async lend(): Promise<TokenLoan | undefined> {
      const loan = { era, renewal: era.renewals };
      const token = await copyToken(TOKEN_SLOTS.access);
      return token ? { ...loan, token } : undefined;
    },
    isCurrent,
    /** The service has refused the token. Another request may have seen to that already. */
    renewAfter: async (loan: TokenLoan): Promise<AccountStatus> =>
      isNewest(loan) ? refresh() : settledStatus(),
    /** The service has refused a token that was just renewed. */
    async endAfter(loan: TokenLoan): Promise<AccountStatus> {
      if (!isNewest(loan)) return settledStatus();
      await expire(loan.era);
      return expiredStatus();
    },
    noteReached(loan: TokenLoan, isReached: boolean): void {
      if (isCurrent(loan)) isOffline = !isReached;
    },
    /** For somebody whose request has not reached the service. */
    offline: async (): Promise<AccountStatus> => offlineStatus(await stored.loadFile()),
    /** A refresh under way: what it brings is lost when nobody is there to take it. */
    settled: async (): Promise<void> => void (await refreshing?.answer.catch(() => undefined)),
  };
}

function newEra(): Era {
  return { end: new AbortController(), renewals: 0 };
}
