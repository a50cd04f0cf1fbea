/*
 * Registers no request handlers; the services passed in go unused.
 */
import type { Services } from "../services";

export function registerHostedMemoryRequests(_services: Services): void {}
