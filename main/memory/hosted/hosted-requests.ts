/*
 * Connects memory channels to methods of the memory settings and of the hosted sync, which do the
 * work. The methods are handed over as bare references, so they must work without `this`.
 */
import {
  MEMORY_GET_CHANNEL,
  MEMORY_HOSTED_SYNC_CHANNEL,
  MEMORY_SAVE_BINDING_CHANNEL,
  MEMORY_SET_AGENT_CHANNEL,
  MEMORY_SET_ENABLED_CHANNEL,
  MEMORY_SET_MODE_CHANNEL,
  MEMORY_TEST_CONNECTION_CHANNEL,
} from "../../../bridge/channels";
import { handle, handleInTurn, ignored, passOn } from "../../core/requests";
import type { Services } from "../../services";

export function registerHostedMemoryRequests(services: Services): void {
  const { memorySettings, hostedSync } = services;
  handle(MEMORY_GET_CHANNEL, ignored, memorySettings.get);
  handle(MEMORY_SET_ENABLED_CHANNEL, passOn, memorySettings.setEnabled);
  handle(MEMORY_SET_MODE_CHANNEL, passOn, memorySettings.setMode);
  handleInTurn(MEMORY_SET_AGENT_CHANNEL, passOn, memorySettings.setAgentContext);
  handle(MEMORY_SAVE_BINDING_CHANNEL, passOn, memorySettings.saveBinding);
  handle(MEMORY_TEST_CONNECTION_CHANNEL, passOn, memorySettings.testConnection);
  // `run` queues its passes itself, so a request made during a background pass waits for that one.
  handle(MEMORY_HOSTED_SYNC_CHANNEL, ignored, hostedSync.run);
}
