// biome-ignore lint/suspicious/noEmptyInterface: joined as the requests arrive
export interface EditorRequests {}
