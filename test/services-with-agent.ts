import type { Desktop } from "../desktop/desktop";
import { createServices as createOwnServices, type Services } from "../main/services";
import { createScriptedAgent } from "./scripted-agent";

/** Stands in for the main process's own function: all is real but the agent behind the providers. */
export function createServices(desktop: Desktop): Services {
  const services = createOwnServices(desktop);
  Object.assign(services.agentProviders, createScriptedAgent(services.approvals).providers);
  return services;
}
