import type { PressedKey } from '../../wire/pressed-keys.ts';
import type { ViewNote } from '../../wire/view-notes.ts';
import { isPortable, pressedAt, pressedKeyOf, pressKeys, withhold } from '../pressed-keys.ts';

/** A busy window hears that late of a click in it. The page has the keyboard until then. */
const LATEST_MS = 3_000;

/**
 * A frame may have taken the keyboard while the person types elsewhere. Unless they have pressed there, or the host says
 * that they are there, it keeps the keys from its page; the host has them typed where the person is.
 */
export class KeyGate {
  readonly #tell: (...note: ViewNote) => void;
  #isOpen = false;
  #isFocused = false;
  #isPressed = false;
  #held: PressedKey[] = [];
  /** The last ones that the page got. Some may have been pressed after a click elsewhere. */
  #passed: PressedKey[] = [];

  constructor(tell: (...note: ViewNote) => void) {
    this.#tell = tell;
  }

  listen(): void {
    const on = <Type extends keyof WindowEventMap>(type: Type, act: (event: WindowEventMap[Type]) => void): void =>
      window.addEventListener(type, (event) => event.isTrusted && act(event), { capture: true });
    on('pointerdown', (event) => {
      this.#isOpen = this.#isFocused;
      this.#isPressed = true;
      setTimeout(() => (this.#isPressed = false));
      this.#tell('pressed', pressedAt(event));
    });
    on('focus', ({ target }) => {
      if (target !== window) return;
      this.#isFocused = true;
      this.#isOpen = this.#isPressed;
      if (!this.#isOpen) this.#tell('asks');
    });
    on('blur', ({ target }) => {
      if (target !== window) return;
      this.#isOpen = false;
      this.#isFocused = false;
      if (this.#passed.length > 0) this.#tell('asks');
    });
    on('keydown', (event) => {
      this.#isFocused = true;
      if (!isPortable(event)) return;
      if (this.#isOpen) {
        const key = pressedKeyOf(event);
        this.#passed = [...this.#passed.filter(({ at }) => at > key.at - LATEST_MS), key];
      } else if (this.#held.push(withhold(event)) === 1) this.#tell('asks');
    });
    on('keyup', (event) => {
      if (!this.#isOpen && isPortable(event)) event.stopImmediatePropagation();
    });
  }

  /** Answers the keys that were meant for elsewhere: those since the person left, if they have. */
  settle(leftAt: number | null): readonly PressedKey[] {
    const keys = this.#held;
    const passed = this.#passed;
    this.#held = [];
    this.#passed = [];
    this.#isOpen = leftAt === null && this.#isFocused;
    const isOwn = ({ at }: PressedKey): boolean => leftAt === null || at < leftAt;
    pressKeys(keys.filter(isOwn));
    return [...passed, ...keys].filter((key) => !isOwn(key));
  }
}
