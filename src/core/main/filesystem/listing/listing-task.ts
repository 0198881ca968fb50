import { CooperativeTask } from '#core/shared/lifecycle/cooperative-task.ts';

import { ImmediateChannel } from '../../platform/immediate-channel.ts';
import { errorCode } from '../file-errors.ts';
import { type ReadControl, checkControl } from '../reads/read-control.ts';
import { DIRECTORY_STAT_CONCURRENCY, LISTING_STEPS_PER_SLICE } from './limits.ts';

/** One listing under way: it gives way to other work every few milliseconds and stops with its caller. */
export class DirectoryReadTask {
  readonly #control: ReadControl;
  readonly #slices = new CooperativeTask(LISTING_STEPS_PER_SLICE, ImmediateChannel);

  constructor(control: ReadControl) {
    this.#control = control;
  }

  check(): void {
    checkControl(this.#control);
  }

  /** Call after every step, and wait for the promise that it may answer. */
  checkpoint(): Promise<void> | undefined {
    this.check();
    return this.#slices.checkpoint()?.then(() => this.check());
  }

  /** Runs the steps of a generator to its value. */
  async run<Value>(steps: Generator<unknown, Value, void>): Promise<Value> {
    for (;;) {
      const step = steps.next();
      if (step.done === true) return step.value;
      const pause = this.#slices.checkpoint();
      if (pause === undefined) continue;
      await pause;
      this.check();
    }
  }

  /** Works on all items, some at a time; fails only after every item in work has come to its end. */
  async forEach<Item>(items: readonly Item[], work: (item: Item, index: number) => Promise<void>): Promise<void> {
    let next = 0;
    const worker = async (): Promise<void> => {
      while (next < items.length) {
        await this.checkpoint();
        const index = next;
        next += 1;
        if (index < items.length) await work(items[index] as Item, index);
      }
    };
    const workers = Array.from({ length: Math.min(DIRECTORY_STAT_CONCURRENCY, items.length) }, worker);
    const failure = (await Promise.allSettled(workers)).find(({ status }) => status === 'rejected');
    if (failure?.status === 'rejected') throw failure.reason;
    this.check();
  }

  close(): void {
    this.#slices.close();
  }
}

/** Runs a listing and ends its task in every case. */
export async function withListingTask<Value>(
  control: ReadControl,
  list: (task: DirectoryReadTask) => Promise<Value>,
): Promise<Value> {
  const task = new DirectoryReadTask(control);
  try {
    task.check();
    return await list(task);
  } finally {
    task.close();
  }
}

/** There is no directory at the path, or none that may be read. */
export function isUnreadableDirectory(error: unknown): boolean {
  return ['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM'].includes(errorCode(error) ?? '');
}
