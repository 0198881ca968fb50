import type { PressedKey } from '../../wire/pressed-keys.ts';
import { changesText, isPortable, pressKeys, withhold } from '../pressed-keys.ts';

/** By then a view's page has told of its keys, or hangs. */
const LONGEST_MS = 1_000;
const MODIFIER = /^(?:Shift|Control|Alt|AltGraph|Meta|CapsLock)$/;

/**
 * The keys that went astray into a view whose page had taken the keyboard. What is pressed until all of them are here waits
 * behind them.
 */
export class LateKeys {
  readonly #hasKeyboard: () => boolean;
  #keys: PressedKey[] = [];
  #timer: number | null = null;

  constructor(hasKeyboard: () => boolean) {
    this.#hasKeyboard = hasKeyboard;
    const follow = (event: KeyboardEvent): void => {
      if (this.#timer === null || !event.isTrusted || MODIFIER.test(event.key)) return;
      if (isPortable(event) && changesText(event)) this.#keys.push(withhold(event));
      else this.type();
    };
    window.addEventListener('keydown', follow, { capture: true });
    window.addEventListener('pointerdown', () => this.type(), { capture: true });
  }

  wait(keys: readonly PressedKey[] = []): void {
    this.#keys.push(...keys);
    if (this.#timer !== null) clearTimeout(this.#timer);
    this.#timer = window.setTimeout(() => this.type(), LONGEST_MS);
  }

  /** All are here. */
  type(): void {
    if (this.#timer === null) return;
    clearTimeout(this.#timer);
    this.#timer = null;
    // It comes back with a new call of `wait`.
    if (!this.#hasKeyboard()) return;
    const keys = this.#keys.toSorted((one, other) => one.at - other.at);
    this.#keys = [];
    pressKeys(keys);
  }
}
