/*
 * Admits one operation at a time for each canonical workspace path, and refuses a second at once
 * instead of queueing it. A running operation is held as a claim with an abort controller and a
 * promise; cancelling aborts the matching claims and waits until they have ended. An operation
 * that ignores its signal keeps the canceller waiting, and one that awaits its own cancellation
 * would never end.
 */
import { canonicalWorkspacePath, type PlatformId } from '#core/shared/platform/workspace-path.ts';

interface Claim {
  readonly controller: AbortController;
  /** Resolves when the operation has finished, however it did. */
  readonly settled: Promise<void>;
}

export type Admission<Value> = { readonly accepted: false } | { readonly accepted: true; readonly value: Value };

/** One run request at a time for each workspace of a window, from its replanning to its end. */
export class ProfileRunAdmissions {
  readonly #platform: PlatformId;
  readonly #claims = new Map<string, Claim>();

  constructor(platform: PlatformId = process.platform) {
    this.#platform = platform;
  }

  async run<Value>(
    workspaceRoot: string,
    processAlreadyRunning: boolean,
    operation: (signal: AbortSignal) => Promise<Value>,
  ): Promise<Admission<Value>> {
    const key = this.#key(workspaceRoot);
    // There is no await between this check and the `set` below, so two calls cannot both be
    // admitted.
    if (processAlreadyRunning || this.#claims.has(key)) return { accepted: false };
    const controller = new AbortController();
    const settlement = Promise.withResolvers<void>();
    this.#claims.set(key, { controller, settled: settlement.promise });
    try {
      return { accepted: true, value: await operation(controller.signal) };
    } finally {
      // Removed before the promise resolves, so whoever awaited a cancellation can start a new run
      // straight away.
      this.#claims.delete(key);
      settlement.resolve();
    }
  }

  cancel(workspaceRoot: string): Promise<void> {
    return this.#cancelWhere((key) => key === this.#key(workspaceRoot));
  }

  /** Cancels the claims of all other roots. */
  retain(workspaceRoots: readonly string[]): Promise<void> {
    const kept = new Set(workspaceRoots.map((root) => this.#key(root)));
    return this.#cancelWhere((key) => !kept.has(key));
  }

  dispose(): Promise<void> {
    return this.retain([]);
  }

  async #cancelWhere(isMeant: (key: string) => boolean): Promise<void> {
    // Claims are collected before any is aborted; one admitted later is neither aborted nor
    // awaited.
    const claims = [...this.#claims].flatMap(([key, claim]) => (isMeant(key) ? [claim] : []));
    for (const { controller } of claims) controller.abort();
    await Promise.all(claims.map(({ settled }) => settled));
  }

  #key(root: string): string {
    return canonicalWorkspacePath(root, this.#platform);
  }
}
