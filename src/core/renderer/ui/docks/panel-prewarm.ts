import type { DockEntry } from './dock-entry.ts';
import { PANEL_PREWARM_LIMITS } from './limits.ts';

export interface PanelPrewarmPorts {
  /** In the order in which they came. */
  entries(): Iterable<DockEntry>;
  /** Gives the entry a hidden body, and has it drawn or its plugin started. */
  prepare(entry: DockEntry): unknown;
  readonly signal: AbortSignal;
}

/** Draws the panels that ask for it before anybody opens them: in idle time, one at a time, while the window is seen. */
export class PanelPrewarm {
  readonly #ports: PanelPrewarmPorts;
  readonly #attempted = new Set<DockEntry>();
  /** Of the frame, timer or idle callback that a pass waits for. */
  #cancelWait: (() => void) | undefined;
  #running = false;

  constructor(ports: PanelPrewarmPorts) {
    const { signal } = ports;
    this.#ports = ports;
    document.addEventListener('visibilitychange', () => this.schedule(), { signal });
    signal.addEventListener('abort', () => this.#cancelWait?.());
  }

  schedule(): void {
    if (this.#cancelWait || !this.#next()) return;
    const frame = requestAnimationFrame(() => {
      const timer = setTimeout(() => {
        const idle = requestIdleCallback(() => void this.#prepare(), { timeout: PANEL_PREWARM_LIMITS.idleWaitMs });
        this.#cancelWait = () => cancelIdleCallback(idle);
      });
      this.#cancelWait = () => clearTimeout(timer);
    });
    this.#cancelWait = () => cancelAnimationFrame(frame);
  }

  /** The entry has left the dock, and gives its place back. */
  forget(entry: DockEntry): void {
    this.#attempted.delete(entry);
  }

  #next(): DockEntry | undefined {
    if (this.#ports.signal.aborted || this.#running || document.hidden) return undefined;
    if (this.#attempted.size >= PANEL_PREWARM_LIMITS.panels) return undefined;
    return [...this.#ports.entries()].find(
      (entry) => entry.isDeclared && entry.prewarm && !entry.onClick && !entry.body && !this.#attempted.has(entry),
    );
  }

  async #prepare(): Promise<void> {
    this.#cancelWait = undefined;
    const entry = this.#next();
    if (!entry) return;
    this.#attempted.add(entry);
    this.#running = true;
    try {
      await this.#ports.prepare(entry);
    } catch {
      // Nobody has asked for this panel. Whoever opens it is told.
    }
    this.#running = false;
    this.schedule();
  }
}
