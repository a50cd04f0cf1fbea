import { quietly } from "../../base/quietly";
import type { TeamPolicyStore } from "../security/team-policy";
import { teamPolicyBinding } from "../security/team-policy-fields";
import type { AccountFile, AccountFileStore } from "./account-file";
import { type AccountCredentials, TOKEN_SLOTS } from "./credential-store";
import type { TokenBundle } from "./token-answer";

/** The service gives every access token one hour. */
const TOKEN_LIFE_MS = 60 * 60 * 1000;

export interface AccountStores {
  credentials: AccountCredentials;
  accountFile: AccountFileStore;
  teamPolicy: Pick<TeamPolicyStore, "save" | "clear">;
}

/** A bundle whose tokens are encrypted. */
interface SealedBundle {
  tokens: Awaited<ReturnType<AccountCredentials["seal"]>>;
  file: AccountFile;
  policy?: { binding: string; envelope: string };
}

/** The account's three files. Changes must come one after another. */
export function createStoredAccount({ credentials, accountFile, teamPolicy }: AccountStores) {
  /** The newest names and expiry, while the disk doesn't take them. */
  let unsavedFile: AccountFile | undefined;
  let isPolicySaved = true;

  /** False for a policy that may not take the place of the stored one. */
  async function changePolicy({ policy }: SealedBundle): Promise<boolean> {
    if (!policy) {
      await teamPolicy.clear();
      return true;
    }
    const { binding, envelope } = policy;
    return (await teamPolicy.save(binding, envelope)) === "saved";
  }

  async function removeTokens() {
    await credentials.clear();
    await accountFile.remove();
    unsavedFile = undefined;
    isPolicySaved = true;
  }

  return {
    /** A file that can't be read counts as none. */
    loadFile: async () => unsavedFile ?? (await accountFile.load().catch(() => undefined)),
    /** Otherwise something is kept in memory alone. */
    isAllSaved: () => credentials.isSaved() && !unsavedFile && isPolicySaved,

    /**
     * Keeps what a refresh has brought. The service takes the old tokens no longer: when the disk is
     * full the new ones count all the same, and are written with the next refresh. Answers whether the
     * policy may count; otherwise the stored one goes on.
     */
    async renew(bundle: SealedBundle, { hasSoundPolicy = true } = {}): Promise<boolean> {
      let isPolicyTaken = hasSoundPolicy;
      if (hasSoundPolicy) {
        isPolicySaved = false;
        await quietly(async () => {
          isPolicyTaken = await changePolicy(bundle);
          isPolicySaved = true;
        });
      }
      await quietly(() => credentials.put(bundle.tokens, { keepUnsaved: true }));
      unsavedFile = bundle.file;
      await quietly(async () => {
        await accountFile.save(bundle.file);
        unsavedFile = undefined;
      });
      return isPolicyTaken;
    },

    /**
     * Keeps what a sign-in has brought: all of it, or no account is left. Only the policy may be refused
     * alone. It comes last, so that a full disk leaves the rules as they were.
     */
    async begin(bundle: SealedBundle): Promise<"stored" | "policy-refused" | "failed"> {
      try {
        await credentials.put(bundle.tokens);
        await accountFile.save(bundle.file);
        unsavedFile = undefined;
        const isPolicyTaken = await changePolicy(bundle);
        isPolicySaved = true;
        return isPolicyTaken ? "stored" : "policy-refused";
      } catch (error) {
        console.warn("The account could not be stored:", error);
        await quietly(removeTokens);
        return "failed";
      }
    },

    /** The organisation's rules outlive a session that expires; only the user ends them. */
    async forget({ withPolicy }: { withPolicy: boolean }): Promise<void> {
      await removeTokens();
      if (withPolicy) await teamPolicy.clear();
    },
  };
}

/** May wait for the user, whom the system asks for a password. */
export async function sealBundle(
  bundle: TokenBundle,
  { seal }: Pick<AccountCredentials, "seal">,
): Promise<SealedBundle> {
  const { access, refresh, memory, displayName, organizationName, policyFields, policy } = bundle;
  const tokens = await seal({
    [TOKEN_SLOTS.access]: access,
    [TOKEN_SLOTS.refresh]: refresh,
    [TOKEN_SLOTS.memory]: memory,
  });
  const accessExpiresAt = new Date(Date.now() + TOKEN_LIFE_MS).toISOString();
  return {
    tokens,
    file: { displayName, organizationName, accessExpiresAt },
    ...(policy && { policy: { binding: teamPolicyBinding(policyFields), envelope: policy } }),
  };
}
