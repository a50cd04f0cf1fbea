// biome-ignore lint/suspicious/noEmptyInterface: its channels follow.
export interface IntelRequests {}

// biome-ignore lint/suspicious/noEmptyInterface: its channels follow.
export interface IntelEvents {}
