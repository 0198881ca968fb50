import { type CancelTimer, type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import { TERMINAL_POLICY } from '#core/shared/terminal/policy.ts';
import type { TerminalRenderer } from './terminal-renderer.ts';
import { browserCapabilities, hasGraphicsCard, terminalWebglBudget } from './webgl-budget.ts';

export interface WebglPoolPorts {
  /** How many contexts may be held at once; none without a graphics card. */
  readonly budget: () => number;
  readonly clock: Clock;
}

/** A renderer that lost its context, until it may have one again. */
interface Recovery {
  readonly losses: number;
  readonly cancel: CancelTimer | undefined;
}

/** Shares the contexts of the graphics card among the terminals that are in sight, the latest shown first. */
export class TerminalWebglPool {
  readonly #ports: WebglPoolPorts;
  /** The renderers in sight, the latest shown last. */
  #visible: readonly TerminalRenderer[] = [];
  readonly #recoveries = new Map<TerminalRenderer, Recovery>();

  constructor(ports: WebglPoolPorts) {
    this.#ports = ports;
  }

  show(renderer: TerminalRenderer): void {
    this.#visible = [...this.#visible.filter((each) => each !== renderer), renderer];
    this.#share();
  }

  /** The renderer's terminal can take a context from now on. */
  ready(renderer: TerminalRenderer): void {
    if (this.#visible.includes(renderer)) this.#share();
  }

  hide(renderer: TerminalRenderer): void {
    if (!this.#visible.includes(renderer)) return;
    this.#visible = this.#visible.filter((each) => each !== renderer);
    this.#recoveries.get(renderer)?.cancel?.();
    this.#recoveries.delete(renderer);
    renderer.detachContext();
    this.#share();
  }

  forget(renderer: TerminalRenderer): void {
    this.hide(renderer);
  }

  /** Takes the context back for a while that grows with every loss. */
  contextLost(renderer: TerminalRenderer, addon: object): void {
    if (!renderer.owns(addon)) return;
    renderer.detachContext();
    const { recoveryBaseMs, recoveryMaxMs, backoffExponentCap } = TERMINAL_POLICY.rendering;
    const losses = this.#recoveries.get(renderer)?.losses ?? 0;
    const wait = Math.min(recoveryMaxMs, recoveryBaseMs * 2 ** Math.min(losses, backoffExponentCap));
    const cancel = this.#ports.clock.after(wait, () => {
      this.#recoveries.set(renderer, { losses: losses + 1, cancel: undefined });
      this.#share();
    });
    this.#recoveries.set(renderer, { losses: losses + 1, cancel });
    this.#share();
  }

  #share(): void {
    const able = this.#visible.filter((each) => each.hasElement && !this.#recoveries.get(each)?.cancel);
    const budget = this.#ports.budget();
    const holders = budget === 0 ? [] : able.slice(-budget);
    // First give back, so that there are never more than the budget.
    for (const renderer of this.#visible) if (!holders.includes(renderer)) renderer.detachContext();
    for (const renderer of holders) {
      try {
        renderer.attachContext();
      } catch (error) {
        console.warn('[terminal] the graphics card takes no terminal:', error);
      }
    }
  }
}

/** The pool of this window. */
export const windowPool = new TerminalWebglPool({
  budget: () => (hasGraphicsCard() ? terminalWebglBudget(browserCapabilities()) : 0),
  clock: systemClock,
});
