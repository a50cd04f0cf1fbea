import type { VantorApi } from "../../bridge/vantor-api";

declare global {
  /** The page's one way to the main process, there before any script of the page runs. */
  const vantor: VantorApi;
}
