// biome-ignore lint/suspicious/noEmptyInterface: its channels follow.
export interface McpRequests {}
