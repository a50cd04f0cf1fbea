import type { ReadyServices, Services } from "../services";
import { createTaskServices, type TaskServices } from "./task-services";

export interface IntelServices extends TaskServices {}

export function createIntelServices(ready: ReadyServices, later: () => Services): IntelServices {
  return {
    ...createTaskServices(ready, later),
  };
}
