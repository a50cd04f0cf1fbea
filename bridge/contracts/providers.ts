// biome-ignore lint/suspicious/noEmptyInterface: its channels follow.
export interface ProviderRequests {}

// biome-ignore lint/suspicious/noEmptyInterface: its channels follow.
export interface ProviderEvents {}
