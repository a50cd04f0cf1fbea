/*
 * Registers nothing: the body is empty, so the services passed in go unused.
 */
import type { Services } from "../services";

export function registerMemoryDocumentRequests(_services: Services): void {}
