/** Answers the path that may be opened for a requested one, or throws. Its own answer must map to itself. */
export type Authorize = (path: string) => string;

/** What a caller passes so that its file work stops once nobody waits for it. */
export interface ReadControl {
  readonly signal?: AbortSignal | undefined;
  /** Throws when the window, plugin or project that asked is no longer current. */
  assertCurrent(): void;
}

/** Throws when the caller cancelled or is no longer current. */
export function checkControl(control: ReadControl | undefined): void {
  control?.signal?.throwIfAborted();
  control?.assertCurrent();
}
