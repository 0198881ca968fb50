/*
 * Decides when queued work is flushed and with how large a budget. A visible page waits for the
 * next frame with a one-time timer as fallback; a hidden one uses a repeating timer. Each run ends
 * by asking for work again, so the cycle goes on until `hasWork` answers false and everything is
 * released.
 */
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginViewFrameLimits } from './limits.ts';

export interface VisibilitySource {
  hidden(): boolean;
  /** Answers how to stop listening. */
  listen(listener: (hidden: boolean) => void): () => void;
}

/**
 * Without a document the page counts as visible, and listening does nothing.
 */
export function documentVisibility(): VisibilitySource {
  const page = globalThis.document as Document | undefined;
  return {
    hidden: () => page?.hidden ?? false,
    listen(listener) {
      const tell = (): void => listener(page?.hidden ?? false);
      page?.addEventListener('visibilitychange', tell);
      return () => page?.removeEventListener('visibilitychange', tell);
    },
  };
}

export interface FramePacingPorts {
  readonly clock: { schedule(callback: () => void): void };
  readonly timers: Clock;
  readonly visibility: VisibilitySource;
  readonly limits: PluginViewFrameLimits;
  hasWork(): boolean;
  flush(budget: number): void;
}

/** When pending work runs: at frames, and by a slow timer while none come. At rest it holds no timer and no listener. */
export class FramePacing {
  readonly #ports: FramePacingPorts;
  #hidden = false;
  #frameScheduled = false;
  #frameSequence = 0;
  #stopListening: (() => void) | undefined;
  #cancelStalled: CancelTimer | undefined;
  #cancelHidden: CancelTimer | undefined;

  constructor(ports: FramePacingPorts) {
    this.#ports = ports;
  }

  /**
   * Can be called at any time and often: waits that already exist are kept, not doubled.
   */
  requestWork(): void {
    const { clock, timers, visibility, limits } = this.#ports;
    if (!this.#ports.hasWork()) return this.rest();
    if (!this.#stopListening) {
      this.#hidden = visibility.hidden();
      this.#stopListening = visibility.listen((hidden) => this.#onVisibility(hidden));
    }
    if (this.#hidden) {
      this.#cancelHidden ??= timers.every(limits.hiddenTickMs, () => this.#run(limits.hiddenOpsPerTick));
      return;
    }
    this.#cancelStalled ??= timers.after(limits.stalledFrameMs, () => {
      this.#cancelStalled = undefined;
      this.#run(limits.hiddenOpsPerTick);
    });
    if (this.#frameScheduled) return;
    this.#frameScheduled = true;
    const sequence = ++this.#frameSequence;
    clock.schedule(() => {
      // A scheduled frame can't be taken back, so `#stopWaiting` raises the sequence instead, and
      // a callback from before that returns here without work.
      if (sequence !== this.#frameSequence) return;
      this.#stopWaiting();
      this.#run(limits.opsPerFrame);
    });
  }

  rest(): void {
    this.#stopWaiting();
    this.#stopListening?.();
    this.#stopListening = undefined;
  }

  #run(budget: number): void {
    try {
      this.#ports.flush(budget);
    } finally {
      // Also after a flush that threw, so one error doesn't strand the remaining work.
      this.requestWork();
    }
  }

  #onVisibility(hidden: boolean): void {
    if (hidden === this.#hidden) return;
    this.#hidden = hidden;
    this.#stopWaiting();
    // On hiding, the slow timer takes over; on showing, a full frame's budget runs at once without
    // waiting for a frame.
    if (hidden) this.requestWork();
    else this.#run(this.#ports.limits.opsPerFrame);
  }

  #stopWaiting(): void {
    this.#frameScheduled = false;
    this.#frameSequence++;
    this.#cancelStalled?.();
    this.#cancelHidden?.();
    this.#cancelStalled = this.#cancelHidden = undefined;
  }
}
