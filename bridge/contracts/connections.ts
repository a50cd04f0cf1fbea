import type {
  ConnectionDeleteRequest,
  ConnectionRecord,
  ConnectionSaveRequest,
} from "../../common/connections";

/** The saved connections that agents reach by their alias. No answer holds a secret. */
export interface ConnectionRequests {
  /** The connections of visible projects and of none; empty while the keyring is locked. */
  "vantor:connections:list": () => ConnectionRecord[];
  /** Both answer what is stored afterwards. */
  "vantor:connections:save": (request: ConnectionSaveRequest) => ConnectionRecord[];
  "vantor:connections:delete": (request: ConnectionDeleteRequest) => ConnectionRecord[];
}
