import type { EmbeddedView, ViewEvent } from "./embedded-views";

export interface ViewEvents {
  emit(event: ViewEvent): void;
  on: EmbeddedView["on"];
}

export function createViewEvents(): ViewEvents {
  const listeners = new Set<(event: ViewEvent) => void>();
  return {
    emit(event) {
      for (const listener of [...listeners]) listener(event);
    },
    on(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}
