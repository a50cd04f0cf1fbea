// biome-ignore lint/suspicious/noEmptyInterface: its channels follow.
export interface TerminalRequests {}

// biome-ignore lint/suspicious/noEmptyInterface: its channels follow.
export interface TerminalEvents {}
