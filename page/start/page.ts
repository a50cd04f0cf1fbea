import type { VantorApi } from "../../bridge/vantor-api";
import { findElement } from "../shell/page-regions";
import { startPage } from "./startup";
import { guardStartup, tellOfUpdate } from "./startup-screen";

declare global {
  /** The page's one way to the main process, there before any script of the page runs. */
  const vantor: VantorApi;
}

const startup = guardStartup();
// Soon the version of the main process stands there.
const version = findElement("#about-version")?.textContent;
startPage()
  .then(startup.complete, startup.fail)
  .then(() => tellOfUpdate(version));
