/** Marks when a provider or a consumer ends. It ends once, and for good. */
export class PluginServiceLifetime {
  readonly #listeners = new Set<() => void>();
  #active = true;

  isActive(): boolean {
    return this.#active;
  }

  /** Answers what removes the listener. After the end the listener runs at once. */
  onRevoke(listener: () => void): () => void {
    if (!this.#active) {
      listener();
      return () => undefined;
    }
    // A listener that is added twice runs twice, and each remover takes out its own.
    const run = (): void => listener();
    this.#listeners.add(run);
    return () => this.#listeners.delete(run);
  }

  /** Every listener runs, even after one that throws. Their failures are thrown afterwards. */
  revoke(): void {
    if (!this.#active) return;
    this.#active = false;
    const failures: unknown[] = [];
    for (const run of this.#listeners) {
      try {
        run();
      } catch (error) {
        failures.push(error);
      }
    }
    this.#listeners.clear();
    if (failures.length > 1)
      throw new AggregateError(failures, 'The end of a service failed for some that followed it');
    if (failures.length === 1) throw failures[0];
  }
}
