/** Counts what is live under a key, such as the children of one slot that serve calls. */
export class PluginNativeChildAdmissions {
  readonly #counts = new Map<string, number>();

  count(key: string): number {
    return this.#counts.get(key) ?? 0;
  }

  /** Null when there is no room; else the release, which counts once. */
  reserve(key: string, max: number): (() => void) | null {
    if (this.count(key) >= max) return null;
    this.#counts.set(key, this.count(key) + 1);
    let isHeld = true;
    return () => {
      if (!isHeld) return;
      isHeld = false;
      if (this.count(key) > 1) this.#counts.set(key, this.count(key) - 1);
      else this.#counts.delete(key);
    };
  }
}
