import type { ReadControl } from '../../filesystem/reads/read-control.ts';

/** Throws once the caller's work is no longer wanted. It is called before every slice of that work. */
export interface ContentCurrency {
  (): void;
  readonly signal?: AbortSignal | undefined;
}

export const ALWAYS_CURRENT: ContentCurrency = () => {};

export function checkContent(current: ContentCurrency): void {
  current.signal?.throwIfAborted();
  current();
}

/** The same for the host's file functions. */
export function readControlOf(current: ContentCurrency): ReadControl {
  return { signal: current.signal, assertCurrent: () => current() };
}

/** Lets the host do other work. */
export function pause(): Promise<void> {
  return new Promise((resolve) => {
    setImmediate(resolve);
  });
}
