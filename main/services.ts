import type { Desktop } from "../desktop/desktop";
import { type AccountServices, createAccountServices } from "./account/services";
import { type AgentServices, createAgentServices } from "./agent/services";
import type { AgentHostInputs } from "./agent/turns/agent-host-inputs";
import type { ProviderAdapters } from "./agent/turns/provider-adapter";
import { type AugmentationServices, createAugmentationServices } from "./augmentations/services";
import { type BrokerServices, createBrokerServices } from "./broker/services";
import { type BrowserServices, createBrowserServices } from "./browser/services";
import { type CoreServices, createCoreServices } from "./core/services";
import type { StatusStripSources } from "./core/status-strip";
import { createGitServices, type GitServices } from "./git/services";
import { createIntelServices, type IntelServices } from "./intel/services";
import { createMcpServices, type McpServices } from "./mcp/services";
import { createMemoryServices, type MemoryServices } from "./memory/services";
import { createPluginServices, type PluginServices } from "./plugins/services";
import type { DocumentFollower } from "./projects/open-documents";
import { createProjectServices, type ProjectServices } from "./projects/services";
import { createProviderServices, type ProviderServices } from "./providers/services";
import { createQuit, type Quit } from "./quit";
import { createSecurityServices, type SecurityServices } from "./security/services";
import { createTerminalServices, type TerminalServices } from "./terminal/services";
import { createUpdateServices, type UpdateServices } from "./updates/services";
import {
  createWorkspaceToolServices,
  type WorkspaceToolServices,
} from "./workspace-tools/services";

/** Where subsystems join one another: each adds its own share while its slice is made. */
interface Joints {
  /** Each provider joins here when it is wired. One that is missing is never chosen. */
  agentProviders: ProviderAdapters;
  /** What the agent host gets from other subsystems. */
  agentHostParts: Partial<AgentHostInputs>;
  /** Subsystems that want to know which documents are open, and their text. */
  documentFollowers: DocumentFollower[];
  /** What the bar at the foot of the window tells of other subsystems. */
  statusStripSources: StatusStripSources;
}

/** What exists before the first slice is made. */
export interface ReadyServices extends CoreServices, Joints {}

/** Every long-lived service. Lazy ones are built on first use and live until quit. */
export interface Services
  extends ReadyServices,
    ProjectServices,
    SecurityServices,
    AccountServices,
    AgentServices,
    ProviderServices,
    WorkspaceToolServices,
    McpServices,
    GitServices,
    TerminalServices,
    IntelServices,
    MemoryServices,
    BrokerServices,
    AugmentationServices,
    UpdateServices,
    BrowserServices,
    PluginServices {
  quit: Quit;
}

/**
 * Each subsystem's slice gets what is ready, and a way to the whole record for when one of its
 * services is built or used: so the slices may reach each other in any order.
 */
export function createServices(desktop: Desktop): Services {
  const ready: ReadyServices = {
    ...createCoreServices(desktop),
    agentProviders: {},
    agentHostParts: {},
    documentFollowers: [],
    statusStripSources: {},
  };
  const later = () => services;
  const services: Services = {
    ...ready,
    ...createProjectServices(ready, later),
    ...createSecurityServices(ready, later),
    ...createAccountServices(ready, later),
    ...createAgentServices(ready, later),
    ...createProviderServices(ready, later),
    ...createWorkspaceToolServices(ready, later),
    ...createMcpServices(ready, later),
    ...createGitServices(ready, later),
    ...createTerminalServices(ready, later),
    ...createIntelServices(ready, later),
    ...createMemoryServices(ready, later),
    ...createBrokerServices(ready, later),
    ...createAugmentationServices(ready, later),
    ...createUpdateServices(ready, later),
    ...createBrowserServices(ready, later),
    ...createPluginServices(ready),
    quit: createQuit(later),
  };
  return services;
}
