export const root: string;
export function buildAll(options?: { out?: string; packaged?: boolean }): Promise<void>;
export function buildPage(out: string): Promise<void>;
export function assembleMarkup(): Promise<string>;
export function styleSheets(): string;
