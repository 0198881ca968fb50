import type { TaskChannel } from '#core/shared/lifecycle/cooperative-task.ts';

interface TaskOptions {
  readonly priority: 'background' | 'user-visible';
  readonly delay?: number;
}
declare const scheduler: { postTask(task: () => void, options: TaskOptions): Promise<void> };

/** A page that draws without a pause, as while a person scrolls, would never come to its background tasks. */
const LONGEST_WAIT_MS = 10;

/** Lets a cooperative task go on when the page has nothing else to do, so that keys and frames hardly wait for it. */
export class BackgroundChannel implements TaskChannel {
  #isClosed = false;
  readonly port1: TaskChannel['port1'] = { onmessage: null, close: () => void (this.#isClosed = true) };
  readonly port2: TaskChannel['port2'] = {
    onmessage: null,
    close: () => void (this.#isClosed = true),
    postMessage: () => {
      let isDelivered = false;
      const deliver = (): void => {
        if (isDelivered || this.#isClosed) return;
        isDelivered = true;
        this.port1.onmessage?.(undefined as never);
      };
      void scheduler.postTask(deliver, { priority: 'background' });
      void scheduler.postTask(deliver, { priority: 'user-visible', delay: LONGEST_WAIT_MS });
    },
  };
}
