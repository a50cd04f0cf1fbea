import type { VantorApi } from "../../bridge/vantor-api";
import { startPage } from "./startup";
import { guardStartup } from "./startup-screen";

declare global {
  /** The page's one way to the main process, there before any script of the page runs. */
  const vantor: VantorApi;
}

const startup = guardStartup();
startPage().then(startup.complete, startup.fail);
