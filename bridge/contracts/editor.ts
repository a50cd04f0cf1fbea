/*
 * Types the one channel that takes a quick-open request and answers its result.
 */
import type { QuickOpenRequest, QuickOpenResult } from "../../common/quick-open";

export interface EditorRequests {
  "vantor:files:quickOpen": (request: QuickOpenRequest) => QuickOpenResult;
}
