/** Attempts every step of a clean-up, and then raises all their failures as one error with a code. */
export class PluginViewCleanup {
  readonly #failures: unknown[] = [];

  attempt(step: () => void): void {
    try {
      step();
    } catch (error) {
      this.#failures.push(error);
    }
  }

  finish(code: string): void {
    if (this.#failures.length > 0) throw new AggregateError(this.#failures, code);
  }
}
