import type { Desktop } from "../desktop/desktop";
import { type AgentServices, createAgentServices } from "./agent/services";
import { type CoreServices, createCoreServices } from "./core/services";
import { createProjectServices, type ProjectServices } from "./projects/services";
import { createSecurityServices, type SecurityServices } from "./security/services";

/** Every long-lived service. Lazy ones are built on first use and live until quit. */
export interface Services extends CoreServices, ProjectServices, SecurityServices, AgentServices {}

/**
 * Each subsystem's slice takes the whole record and reads it only when one of its services is
 * built or used, so that the slices may reach each other in any order.
 */
export function createServices(desktop: Desktop): Services {
  const services = createCoreServices(desktop) as Services;
  return Object.assign(
    services,
    createProjectServices(services),
    createSecurityServices(services),
    createAgentServices(services),
  );
}
