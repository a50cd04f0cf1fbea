/*
 * Connects the account's request channels to the account's methods. `requireAccount` is called
 * within each handler and not while registering, so registering doesn't create the account. Where
 * a payload matters, it is either checked here or handed on unchecked to a method that takes an
 * unknown value.
 */
import {
  ACCOUNT_ACCESS_CHANNEL,
  ACCOUNT_CANCEL_CHANNEL,
  ACCOUNT_MANAGE_CHANNEL,
  ACCOUNT_MEMORY_CHANNEL,
  ACCOUNT_REAUTHENTICATE_CHANNEL,
  ACCOUNT_REFRESH_CHANNEL,
  ACCOUNT_SERVICES_CHANNEL,
  ACCOUNT_SIGN_IN_CHANNEL,
  ACCOUNT_SIGN_OUT_CHANNEL,
  ACCOUNT_STATUS_CHANNEL,
} from "../../bridge/channels";
import type { ManageAccountResult } from "../../common/account";
import { handle, ignored, noPayload, passOn } from "../core/requests";
import type { Services } from "../services";
import { ACCOUNT_MESSAGES, accountStatus } from "./account-status";

/** Registers every request channel of this subsystem. */
export function registerAccountRequests({ desktop, requireAccount }: Services): void {
  handle(ACCOUNT_STATUS_CHANNEL, ignored, () => requireAccount().status());
  // A sign-in takes no payload. One that has any is answered with an error status, and no browser
  // is opened.
  handle(ACCOUNT_SIGN_IN_CHANNEL, passOn, (payload) =>
    payload === undefined
      ? requireAccount().signIn()
      : accountStatus("error", ACCOUNT_MESSAGES.failed),
  );
  handle(ACCOUNT_REAUTHENTICATE_CHANNEL, noPayload("Rejected account request"), () =>
    requireAccount().reauthenticate(),
  );
  handle(ACCOUNT_CANCEL_CHANNEL, ignored, () => requireAccount().cancelSignIn());
  handle(ACCOUNT_SIGN_OUT_CHANNEL, ignored, () => requireAccount().signOut());
  handle(ACCOUNT_REFRESH_CHANNEL, ignored, () => requireAccount().refresh());
  handle(ACCOUNT_MANAGE_CHANNEL, ignored, openManageAccount);
  handle(ACCOUNT_SERVICES_CHANNEL, ignored, () => requireAccount().services());
  // `memorySearch` and `accessEnvironments` check the shape of their payloads themselves and
  // answer a wrong one with a "rejected" message.
  handle(ACCOUNT_MEMORY_CHANNEL, passOn, (payload) => requireAccount().memorySearch(payload));
  handle(ACCOUNT_ACCESS_CHANNEL, passOn, (payload) => requireAccount().accessEnvironments(payload));

  async function openManageAccount(): Promise<ManageAccountResult> {
    const url = requireAccount().manageAccountUrl();
    if (!url) return { ok: false, message: "The Vantor account server is not configured." };
    // A browser that can't be opened becomes an ordinary answer with a message, so the request
    // itself doesn't fail.
    try {
      await desktop.openUrl(url);
      return { ok: true, message: "" };
    } catch {
      return { ok: false, message: "Could not open Manage Account in the browser." };
    }
  }
}
