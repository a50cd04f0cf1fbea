/*
 * Keeps the account's names and the expiry of its access token in a JSON file. Loading and saving
 * go through one store, which checks what it reads with `parseAccountFile`; removal deletes the
 * file directly.
 */
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { createJsonStore } from "../../base/json-store";
import { hasExactKeys, isString, textOf } from "../../common/checks";

/** Who is signed in. Nothing of it is secret. */
export interface AccountFile {
  displayName: string;
  organizationName: string;
  accessExpiresAt: string;
}

export const isAccountName = textOf(1, 200);

export type AccountFileStore = ReturnType<typeof createAccountFile>;

/** `account.json`. One that is broken is moved to `account.json.bad` and counts as none. */
export function createAccountFile(userDataRoot: string) {
  const path = join(userDataRoot, "account.json");
  const store = createJsonStore<AccountFile | undefined>({
    path,
    parse: parseAccountFile,
    empty: () => undefined,
  });
  return {
    load: store.load,
    save: async (file: AccountFile): Promise<void> => void (await store.update(() => file)),
    // With `force`, removing a file that isn't there succeeds, so signing out twice is no error.
    remove: () => rm(path, { force: true }),
  };
}

function parseAccountFile(value: unknown): AccountFile {
  // An unreadable date must be refused here: NaN compares as false with the current time, so the
  // session would never count as expired.
  if (
    hasExactKeys(value, ["displayName", "organizationName", "accessExpiresAt"]) &&
    isAccountName(value.displayName) &&
    isAccountName(value.organizationName) &&
    isString(value.accessExpiresAt) &&
    !Number.isNaN(Date.parse(value.accessExpiresAt))
  ) {
    return value as AccountFile & typeof value;
  }
  throw new Error("Invalid account file");
}
