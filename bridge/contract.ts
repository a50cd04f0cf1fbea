import type * as channels from "./channels";
import type { AccountRequests } from "./contracts/account";
import type { AgentEvents, AgentRequests } from "./contracts/agent";
import type { AugmentationRequests } from "./contracts/augmentation";
import type { ConnectionRequests } from "./contracts/connections";
import type { CoreEvents, CoreRequests } from "./contracts/core";
import type { EditorRequests } from "./contracts/editor";
import type { GitRequests } from "./contracts/git";
import type { IntelEvents, IntelRequests } from "./contracts/intel";
import type { McpRequests } from "./contracts/mcp";
import type { MemoryEvents, MemoryRequests } from "./contracts/memory";
import type { PluginRequests } from "./contracts/plugins";
import type { ProjectEvents, ProjectRequests } from "./contracts/projects";
import type { ProviderEvents, ProviderRequests } from "./contracts/providers";
import type { SecurityEvents, SecurityRequests } from "./contracts/security";
import type { TaskEvents, TaskRequests } from "./contracts/tasks";
import type { TerminalEvents, TerminalRequests } from "./contracts/terminal";
import type { UpdateEvents, UpdateRequests } from "./contracts/updates";
import type { ViewEvents, ViewRequests } from "./contracts/views";

/**
 * What each channel carries. A request is written as a function from its payload to its answer,
 * an event as the type of what is pushed. Channels that no contract names carry `unknown`.
 */
interface Requests
  extends CoreRequests,
    ProjectRequests,
    SecurityRequests,
    AgentRequests,
    EditorRequests,
    ProviderRequests,
    GitRequests,
    TerminalRequests,
    McpRequests,
    IntelRequests,
    MemoryRequests,
    TaskRequests,
    AugmentationRequests,
    UpdateRequests,
    ConnectionRequests,
    PluginRequests,
    AccountRequests,
    ViewRequests {}

interface Events
  extends CoreEvents,
    ProjectEvents,
    SecurityEvents,
    AgentEvents,
    ProviderEvents,
    TerminalEvents,
    IntelEvents,
    UpdateEvents,
    MemoryEvents,
    TaskEvents,
    ViewEvents {}

export type ChannelName = (typeof channels)[keyof typeof channels];

type Misspelt = Exclude<keyof Requests | keyof Events, ChannelName>;
/** A contract for a channel that does not exist is a spelling mistake: this line then fails. */
export const everyContractNamesAChannel: [Misspelt] extends [never] ? true : Misspelt = true;

export type Payload<C> = C extends keyof Requests ? Parameters<Requests[C]>[0] : unknown;
export type Answer<C> = C extends keyof Requests ? Awaited<ReturnType<Requests[C]>> : unknown;
export type Pushed<C> = C extends keyof Events ? Events[C] : unknown;
