/*
 * Connects the three task channels to `projectTasks`, each with a parser that its payload goes
 * through.
 */
import { TASKS_CANCEL_CHANNEL, TASKS_LIST_CHANNEL, TASKS_RUN_CHANNEL } from "../../bridge/channels";
import { isRootId } from "../../common/checks";
import { payload } from "../core/payload";
import { handle, noPayload } from "../core/requests";
import type { Services } from "../services";
import { isTaskId } from "./task-discovery";

const REFUSAL = "Rejected task request";

export function registerTaskRequests({ projectTasks }: Services): void {
  // The methods are handed over without their object, here and below, so they must not rely on
  // `this`.
  handle(TASKS_LIST_CHANNEL, parseList, projectTasks.list);
  handle(TASKS_RUN_CHANNEL, parseRun, projectTasks.run);
  handle(TASKS_CANCEL_CHANNEL, noPayload(REFUSAL), projectTasks.cancel);
}

const parseList = payload(REFUSAL, { projectId: [isRootId, "Unknown project"] });

const parseRun = payload(REFUSAL, {
  projectId: [isRootId, "Unknown project"],
  taskId: [isTaskId, "Rejected task"],
});
