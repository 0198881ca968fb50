import type { TaskChannel } from '#core/shared/lifecycle/cooperative-task.ts';

/**
 * Gives the host's cooperative tasks their pauses. The runtime delivers up to a thousand messages of a `MessageChannel`
 * in one turn of its loop, so that a task which paused through one would hold back every timer and every answer.
 */
export class ImmediateChannel implements TaskChannel {
  #isClosed = false;
  readonly port1: TaskChannel['port1'] = { onmessage: null, close: () => void (this.#isClosed = true) };
  readonly port2: TaskChannel['port2'] = {
    onmessage: null,
    close: () => void (this.#isClosed = true),
    postMessage: () =>
      void setImmediate(() => {
        if (!this.#isClosed) this.port1.onmessage?.(undefined as never);
      }),
  };
}
