export interface BarrierFailure {
  readonly phase: string;
  readonly reason: string;
}

/** Why an operation was stopped just before its first rename. Only codes get in, since they reach logs and people. */
export class PluginUpdateBarrierFailures {
  readonly #failures = new Map<string, BarrierFailure>();

  clear(opId: string): void {
    this.#failures.delete(opId);
  }

  current(opId: string): BarrierFailure | null {
    return this.#failures.get(opId) ?? null;
  }

  /** Answers false, so that a check can end with it. */
  refuse(opId: string, phase: string, reason: string): false {
    const code = /^[a-z][a-z0-9_]{1,80}$/.test(reason) ? reason : 'update_refused';
    this.#failures.set(opId, Object.freeze({ phase, reason: code }));
    return false;
  }
}
