import { AsyncLocalStorage } from 'node:async_hooks';
import type { PreparationPriority } from '../records.ts';

interface Turn {
  /** A turn without one is a barrier: nothing overtakes it, and it overtakes nothing. */
  readonly priority: PreparationPriority | undefined;
  readonly run: () => Promise<void>;
}

function isForeground(priority: PreparationPriority | undefined): boolean {
  return (typeof priority === 'object' ? priority.priority : priority) === 'foreground';
}

/** The file effects of all preparations, one at a time, those first for which a person waits. */
export class PhysicalTurns {
  readonly #physicalQueue: Turn[] = [];
  #physicalRunning = false;
  /** What the request whose code is running has started and not yet seen settle. */
  protected readonly physicalOwner = new AsyncLocalStorage<Set<Promise<unknown>>>();
  protected physicalTail: Promise<unknown> = Promise.resolve();

  trackPreparation<Value>(promise: Promise<Value>): Promise<Value> {
    const owned = this.physicalOwner.getStore()?.add(promise);
    const forget = (): void => void owned?.delete(promise);
    promise.then(forget, forget);
    return promise;
  }

  physicalTurn<Value>(work: () => Promise<Value>, priority?: PreparationPriority): Promise<Value> {
    const { promise, resolve, reject } = Promise.withResolvers<Value>();
    const run = AsyncLocalStorage.bind(() => Promise.try(work).then(resolve, reject));
    this.#physicalQueue.push({ priority, run });
    this.physicalTail = Promise.allSettled([this.physicalTail, promise]).then(() => {});
    // Turns that are queued in one stretch of code compete in one choice.
    queueMicrotask(() => void this.#drain());
    return this.trackPreparation(promise);
  }

  /** Inside a request, waits only for what that request started. */
  async joinPhysical(): Promise<void> {
    const owned = this.physicalOwner.getStore();
    if (!owned) await this.physicalTail;
    else while (owned.size > 0) await Promise.allSettled(owned);
  }

  async #drain(): Promise<void> {
    if (this.#physicalRunning) return;
    this.#physicalRunning = true;
    const queue = this.#physicalQueue;
    while (queue.length > 0) {
      const first = queue.findIndex(({ priority }) => priority === undefined || isForeground(priority));
      await queue.splice(isForeground(queue[first]?.priority) ? first : 0, 1)[0]!.run();
    }
    this.#physicalRunning = false;
  }
}
