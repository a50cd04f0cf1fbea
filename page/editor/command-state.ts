const MENU_DELAY_MS = 100;

/** Which commands are possible now, and who wants to know. */
export function createCommandState() {
  const listeners = new Set<() => void>();
  let running = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** A closed menu can wait for a pause in the typing; an open one is painted when it opens. */
  function notifyMenuState() {
    clearTimeout(timer);
    timer = setTimeout(() => {
      for (const listener of listeners) listener();
    }, MENU_DELAY_MS);
  }

  return {
    notifyMenuState,
    subscribeMenuState(listener: () => void) {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },
    get commandRunning() {
      return running;
    },
    /** For commands that take long: until one has ended, no other starts. */
    async runAlone(task: () => unknown): Promise<void> {
      if (running) return;
      running = true;
      notifyMenuState();
      try {
        await task();
      } finally {
        running = false;
        notifyMenuState();
      }
    },
  };
}
