import type { PressedKey } from '../../wire/pressed-keys.ts';
import type { ViewNote } from '../../wire/view-notes.ts';
import { isPortable, pressedAt, pressKeys, withhold } from '../pressed-keys.ts';

/**
 * A frame may have taken the keyboard while the person types elsewhere. Unless they have pressed there, or the host says
 * that they are there, it keeps the keys from its page; the host has them typed where the person is.
 */
export class KeyGate {
  readonly #tell: (...note: ViewNote) => void;
  #isOpen = false;
  #held: PressedKey[] = [];

  constructor(tell: (...note: ViewNote) => void) {
    this.#tell = tell;
  }

  listen(): void {
    const on = <Type extends keyof WindowEventMap>(type: Type, act: (event: WindowEventMap[Type]) => void): void =>
      window.addEventListener(type, (event) => event.isTrusted && act(event), { capture: true });
    on('pointerdown', (event) => {
      this.#isOpen = true;
      this.#tell('pressed', pressedAt(event));
    });
    on('focus', ({ target }) => {
      if (target === window && !this.#isOpen) this.#tell('asks');
    });
    on('blur', ({ target }) => {
      if (target === window) this.#isOpen = false;
    });
    on('keydown', (event) => {
      if (this.#isOpen || !isPortable(event)) return;
      if (this.#held.push(withhold(event)) === 1) this.#tell('asks');
    });
    on('keyup', (event) => {
      if (!this.#isOpen && isPortable(event)) event.stopImmediatePropagation();
    });
  }

  /** Answers the keys that were meant for elsewhere. */
  settle(isMeant: boolean): readonly PressedKey[] {
    const held = this.#held;
    this.#held = [];
    if (!isMeant) return held;
    this.#isOpen = true;
    pressKeys(held);
    return [];
  }
}
