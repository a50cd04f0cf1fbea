/*
 * Provides a registration function that takes the services and registers nothing.
 */
import type { Services } from "../services";

export function registerMemoryEngineRequests(_services: Services): void {}
