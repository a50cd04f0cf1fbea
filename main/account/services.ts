import type { Lazy } from "../../base/lazy";
import type { Account } from "./account";

export interface AccountServices {
  requireAccount?: Lazy<Account>;
}
