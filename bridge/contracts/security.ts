// biome-ignore lint/suspicious/noEmptyInterface: joined as the requests arrive
export interface SecurityRequests {}

// biome-ignore lint/suspicious/noEmptyInterface: joined as the events arrive
export interface SecurityEvents {}
