/*
 * Types for the build script's exports, which other scripts use to build everything or single
 * parts.
 */
import type { BuildOptions } from "esbuild";

export const root: string;
export function buildAll(options?: { out?: string; packaged?: boolean }): Promise<void>;
/**
 * The options are spread last and replace defaults whole, lists such as `external` included.
 */
export function buildForNode(
  out: string,
  entries: string[],
  options?: BuildOptions,
): Promise<unknown>;
export function buildPage(out: string): Promise<void>;
export function pageWorkers(): Record<string, string>;
export function assembleMarkup(): Promise<string>;
export function styleSheets(): string;
