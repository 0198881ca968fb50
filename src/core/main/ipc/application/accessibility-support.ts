/** The system announces no change, and each question starts a program. */
const LOOK_INTERVAL_MS = 30_000;

/** Whether a screen reader runs. From the first question on it keeps looking, and tells of every change. */
export class AccessibilitySupport {
  readonly #ask: () => Promise<boolean>;
  readonly #changed: (isOn: boolean) => void;
  #known: boolean | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(ask: () => Promise<boolean>, changed: (isOn: boolean) => void) {
    this.#ask = ask;
    this.#changed = changed;
  }

  async look(): Promise<boolean> {
    this.#timer ??= setInterval(() => {
      this.look().catch((error: unknown) => console.error('[accessibility] the system could not be asked:', error));
    }, LOOK_INTERVAL_MS).unref();
    const isOn = await this.#ask();
    const before = this.#known;
    this.#known = isOn;
    if (before === !isOn) this.#changed(isOn);
    return isOn;
  }

  dispose(): void {
    clearInterval(this.#timer);
  }
}
