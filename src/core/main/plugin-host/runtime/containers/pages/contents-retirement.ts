import type { HiddenPage } from '#contracts/shared/shell/index.ts';
import { PLUGIN_CONTENTS_CLOSE_GRACE_MS } from './limits.ts';

export interface PluginContentsRetirement {
  /** Resolves when the page is destroyed, whoever caused that; rejects when it can't be. */
  readonly stopped: Promise<void>;
  close(): Promise<void>;
}

/** Ends a hidden page: asks it to close, forces its process to crash after a grace time, and gives up after another. */
export function createPluginContentsRetirement(
  page: Pick<HiddenPage, 'destroyed' | 'on' | 'close' | 'crash'>,
): PluginContentsRetirement {
  const { promise: stopped, resolve, reject } = Promise.withResolvers<void>();
  stopped.catch(() => null);
  const stopListening = page.on('destroyed', () => settle(resolve));
  let timer: NodeJS.Timeout | undefined;
  let hasBegun = false;

  function settle(tell: () => void): void {
    hasBegun = true;
    clearTimeout(timer);
    stopListening();
    tell();
  }

  function fail(cause?: unknown): void {
    settle(() => reject(new Error('plugin_container_destroy_failed', { cause })));
  }

  /** `next` follows when the grace time is over, or at once when asking fails. */
  function askToClose(next: (error?: unknown) => void): void {
    clearTimeout(timer);
    timer = setTimeout(next, PLUGIN_CONTENTS_CLOSE_GRACE_MS).unref();
    try {
      if (!page.destroyed) page.close();
      if (page.destroyed) settle(resolve);
    } catch (error) {
      next(error);
    }
  }

  function stopHard(): void {
    try {
      if (!page.destroyed) page.crash();
    } catch {
      // Whether the page ends is seen below.
    }
    askToClose(fail);
  }

  return {
    stopped,
    close() {
      if (!hasBegun) {
        hasBegun = true;
        askToClose(stopHard);
      }
      return stopped;
    },
  };
}
