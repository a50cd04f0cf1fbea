// biome-ignore lint/suspicious/noEmptyInterface: joined as the requests arrive
export interface AgentRequests {}

// biome-ignore lint/suspicious/noEmptyInterface: joined as the events arrive
export interface AgentEvents {}
