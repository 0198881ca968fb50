import { SHUTDOWN_SETTLE_TIMEOUT_MS } from './limits.ts';

export interface ApplicationQuitPorts {
  readonly flushHistory: () => Promise<void>;
  readonly disposeHistory: () => void;
  readonly quitApplication: () => void;
  /** True once no window is left whose page was not asked. */
  readonly windowResourcesReleased: () => boolean;
  readonly shutDown: () => Promise<void>;
  readonly reportStalledShutdown?: (timeoutMs: number) => void;
}

interface CancellableEvent {
  preventDefault(): void;
}

/**
 * Leads a quit through its stages, each of which cancels the running quit and asks for a new one:
 * flush the command history, close the windows, settle the host's own shutdown, leave.
 */
export class ApplicationQuitCoordinator {
  readonly #ports: ApplicationQuitPorts;
  readonly #settleTimeout: number;
  #historyFlushed = false;
  #historyFlush: Promise<void> | undefined;
  #shutdownComplete = false;
  #shutdown: Promise<void> | undefined;
  #historyDisposed = false;

  constructor(ports: ApplicationQuitPorts, settleTimeout = SHUTDOWN_SETTLE_TIMEOUT_MS) {
    this.#ports = ports;
    this.#settleTimeout = settleTimeout;
  }

  onBeforeQuit(event: CancellableEvent): void {
    if (!this.#historyFlushed) {
      event.preventDefault();
      this.#historyFlush ??= this.#flushHistory();
      return;
    }
    if (!this.#shutdownComplete && this.#ports.windowResourcesReleased()) {
      event.preventDefault();
      this.#shutdown ??= this.#settleShutdown();
    }
  }

  /** The backstop of a quit that never passed through a window's close. */
  onWillQuit(event: CancellableEvent): void {
    if (this.#shutdownComplete) {
      this.#disposeHistoryOnce();
      return;
    }
    event.preventDefault();
    this.#shutdown ??= this.#settleShutdown();
  }

  /** The person chose to stay: commands run from now on must reach the history before the next quit. */
  onQuitCancelled(): void {
    this.#historyFlushed = false;
  }

  async #flushHistory(): Promise<void> {
    // A history that can't be written must not keep the application open; the port reports it.
    await this.#ports.flushHistory().catch(() => undefined);
    this.#historyFlushed = true;
    this.#historyFlush = undefined;
    this.#ports.quitApplication();
  }

  async #settleShutdown(): Promise<void> {
    const stalled = Symbol('stalled');
    let watchdog: NodeJS.Timeout | undefined;
    const timeout = new Promise<symbol>((resolve) => {
      watchdog = setTimeout(() => resolve(stalled), this.#settleTimeout);
      watchdog.unref();
    });
    const shutDown = this.#ports.shutDown().catch(() => undefined);
    const outcome = await Promise.race([shutDown, timeout]);
    clearTimeout(watchdog);
    if (outcome === stalled) this.#ports.reportStalledShutdown?.(this.#settleTimeout);
    this.#shutdownComplete = true;
    this.#disposeHistoryOnce();
    this.#ports.quitApplication();
  }

  #disposeHistoryOnce(): void {
    if (this.#historyDisposed) return;
    this.#historyDisposed = true;
    this.#ports.disposeHistory();
  }
}
