/*
 * Merges the task and language services into one flat object, handing both factories the same
 * `ready` services and the same `later` callback.
 */
import type { ReadyServices, Services } from "../services";
import { createLanguageServices, type LanguageServices } from "./language-services";
import { createTaskServices, type TaskServices } from "./task-services";

export interface IntelServices extends TaskServices, LanguageServices {}

export function createIntelServices(ready: ReadyServices, later: () => Services): IntelServices {
  return {
    ...createTaskServices(ready, later),
    ...createLanguageServices(ready, later),
  };
}
