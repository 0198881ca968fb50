/** Something that is built at its first use, mostly from code that is loaded then. */
export interface Lazy<T> {
  /** Undefined until it is built: for what only concerns it if it is there, such as settings and clean-up. */
  readonly current: T | undefined;
  /** Resolves once it is built, whoever asked for that. For what follows it without needing it. */
  readonly built: Promise<T>;
  /** Builds it once. After a failure the next call tries again. */
  load(): Promise<T>;
}

/**
 * Loads with `fetch`, usually an `import()`, and builds from what came. Once the signal has aborted nothing is built
 * any more, so that a late arrival leaves nothing behind its owner's clean-up.
 */
export function lazy<Code, T>(fetch: () => Promise<Code>, build: (code: Code) => T, signal?: AbortSignal): Lazy<T> {
  let current: T | undefined;
  let loading: Promise<T> | undefined;
  const built = Promise.withResolvers<T>();
  return {
    get current() {
      return current;
    },
    built: built.promise,
    load: () =>
      (loading ??= fetch()
        .then((code) => {
          signal?.throwIfAborted();
          current = build(code);
          built.resolve(current);
          return current;
        })
        .catch((error: unknown) => {
          loading = undefined;
          throw error;
        })),
  };
}
