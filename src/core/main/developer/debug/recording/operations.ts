/*
 * Runs one recording at a time under an abort signal. `run` fills the slot and empties it when the
 * work settles, `cancel` aborts only a matching id, and `dispose` refuses new work, aborts and
 * waits.
 */
import { MAX_DEBUG_ID_CHARS } from '#contracts/shared/debug/limits.ts';

interface Operation {
  readonly id: string;
  readonly controller: AbortController;
  readonly settled: Promise<unknown>;
}

/** A window's recording. There is one at a time; a second is refused, not queued. */
export class DebugRecordingOperations {
  #running: Operation | undefined;
  #isClosed = false;

  run<T>(id: string, execute: (signal: AbortSignal) => Promise<T>, inherited?: AbortSignal): Promise<T> {
    if (this.#isClosed || this.#running || id === '' || id.length > MAX_DEBUG_ID_CHARS) {
      return Promise.reject(new Error('Recording is closed or already active'));
    }
    const controller = new AbortController();
    const signal = inherited ? AbortSignal.any([controller.signal, inherited]) : controller.signal;
    // Starting in a later microtask means `#running` is set before `execute` begins, and a
    // synchronous throw becomes a rejection that still empties the slot.
    const work = Promise.resolve()
      .then(() => {
        signal.throwIfAborted();
        return execute(signal);
      })
      .finally(() => (this.#running = undefined));
    this.#running = { id, controller, settled: work.catch(() => undefined) };
    return work;
  }

  cancel(id: string): void {
    if (this.#running?.id === id) this.#running.controller.abort();
  }

  async dispose(): Promise<void> {
    this.#isClosed = true;
    this.#running?.controller.abort();
    await this.#running?.settled;
  }
}
