import type { PressedKey } from '../wire/pressed-keys.ts';

/** Tells a frame since when its keys are meant for elsewhere, or that all are its own, and answers those others. */
export type SettleKeys = (leftAt: number | null) => Promise<readonly PressedKey[]>;

export interface StrayKeysPorts {
  /** When the person went from the view to elsewhere; null while they are there. */
  leftAt(): Promise<number | null>;
  /** Whether a frame of the page believes to have the keyboard, once it has heard of all that was pressed before. */
  hasKeyboard(): Promise<unknown>;
  /** Has keys typed where the person is, after the call of `type`. */
  wait(keys: readonly PressedKey[]): void;
  type(): void;
}

/** Brings the keys that a view's page got by taking the keyboard to where the person is, in their order. */
export class StrayKeys {
  readonly #ports: StrayKeysPorts;
  readonly #asking = new Map<string, SettleKeys>();
  #hasLeft = false;
  #isFollowing = false;

  constructor(ports: StrayKeysPorts) {
    this.#ports = ports;
  }

  /** A frame got the keyboard, or keys, without a press that led there. */
  asked(frame: string, settle: SettleKeys): void {
    this.#asking.set(frame, settle);
    void this.#follow();
  }

  /** A frame lost the keyboard, perhaps to another one of the same page. */
  left(): void {
    this.#hasLeft = true;
    void this.#follow();
  }

  async #follow(): Promise<void> {
    if (this.#isFollowing) return;
    this.#isFollowing = true;
    while (this.#asking.size > 0 || this.#hasLeft) {
      const step = this.#asking.size > 0 ? this.#settle() : this.#finish();
      // Whoever is gone has no keys any more.
      await step.catch(() => null);
    }
    this.#isFollowing = false;
  }

  async #settle(): Promise<void> {
    const asking = [...this.#asking.values()];
    this.#asking.clear();
    const leftAt = await this.#ports.leftAt();
    const settled = await Promise.allSettled(asking.map((settle) => settle(leftAt)));
    const keys = settled.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value : []));
    if (keys.length > 0) this.#ports.wait(keys);
  }

  async #finish(): Promise<void> {
    this.#hasLeft = false;
    if (await this.#ports.hasKeyboard()) return;
    if (this.#asking.size > 0) this.#hasLeft = true;
    else this.#ports.type();
  }
}
