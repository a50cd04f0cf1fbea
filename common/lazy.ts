export interface Lazy<T> {
  /** Builds on the first call and answers the same object from then on. */
  (): T;
  /** Only looks: status and shut-down never build anything. */
  existing(): T | undefined;
}

/** A service that is built on first use. When building fails, the next call tries again. */
export function lazy<T extends object>(build: () => T): Lazy<T> {
  let built: T | undefined;
  const get = () => {
    built ??= build();
    return built;
  };
  return Object.assign(get, { existing: () => built });
}
