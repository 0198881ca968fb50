import type { TaskChannel } from '#core/shared/lifecycle/cooperative-task.ts';

declare const scheduler: { postTask(task: () => void, options: { priority: 'background' }): Promise<void> };

/** Lets a cooperative task go on when the page has nothing else to do, so that keys and drawing never wait for it. */
export class BackgroundChannel implements TaskChannel {
  #isClosed = false;
  readonly port1: TaskChannel['port1'] = { onmessage: null, close: () => void (this.#isClosed = true) };
  readonly port2: TaskChannel['port2'] = {
    onmessage: null,
    close: () => void (this.#isClosed = true),
    postMessage: () => {
      void scheduler.postTask(
        () => {
          if (!this.#isClosed) this.port1.onmessage?.(undefined as never);
        },
        { priority: 'background' },
      );
    },
  };
}
