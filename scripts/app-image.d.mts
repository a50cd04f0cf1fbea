/**
 * Writes the application folder into one executable, self-unpacking script; rejects when tar
 * fails.
 */
export function makeAppImage(application: string, version: string, file: string): Promise<void>;
