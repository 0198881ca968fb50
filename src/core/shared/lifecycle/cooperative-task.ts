import { SLICE_BUDGET_MS } from './limits.ts';

interface TaskPort {
  onmessage: ((event: never) => void) | null;
  close(): void;
}

/** What a task needs of a `MessageChannel`. */
export interface TaskChannel {
  readonly port1: TaskPort;
  readonly port2: TaskPort & { postMessage(message: undefined): void };
}

/**
 * Slices long work so that input and drawing come in between. Make one per job, call `checkpoint`
 * after every step, wait for the promise it may answer, and then check that the job is still
 * wanted: a closed task never pauses again. Always `close` it in the end.
 */
export class CooperativeTask {
  readonly #sliceSteps: number;
  #channel: TaskChannel | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #pause: PromiseWithResolvers<void> | undefined;
  #steps = 0;
  #sliceStart: number | undefined;
  #closed = false;

  /**
   * Without a channel, or when it can't be made, the task resumes through zero-delay timers, which
   * browsers delay by some milliseconds. Pass the constructor of the window that is drawn into, and in the host its
   * `ImmediateChannel`.
   */
  constructor(sliceSteps: number, Channel?: new () => TaskChannel) {
    this.#sliceSteps = sliceSteps;
    if (!Channel) return;
    try {
      this.#channel = new Channel();
      this.#channel.port1.onmessage = () => this.#resume();
    } catch {
      this.#closeChannel();
    }
  }

  /** Answers nothing to go on at once, or a promise to wait for before the next step. */
  checkpoint(): Promise<void> | undefined {
    if (this.#closed) return undefined;
    if (this.#pause) return this.#pause.promise;
    const now = performance.now();
    this.#sliceStart ??= now;
    this.#steps += 1;
    if (this.#steps < this.#sliceSteps && now - this.#sliceStart < SLICE_BUDGET_MS) {
      return undefined;
    }
    this.#steps = 0;
    return this.pause();
  }

  /** Ends the slice now. */
  pause(): Promise<void> {
    if (this.#closed) return Promise.resolve();
    if (this.#pause) return this.#pause.promise;
    this.#pause = Promise.withResolvers<void>();
    if (!this.#postResume()) this.#timer = setTimeout(() => this.#resume(), 0);
    return this.#pause.promise;
  }

  /** Ends the task and lets a waiting driver go on, which then finds its job no longer wanted. */
  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    clearTimeout(this.#timer);
    this.#closeChannel();
    this.#resume();
  }

  #postResume(): boolean {
    if (!this.#channel) return false;
    try {
      this.#channel.port2.postMessage(undefined);
      return true;
    } catch {
      this.#closeChannel();
      return false;
    }
  }

  #resume(): void {
    const pause = this.#pause;
    this.#timer = undefined;
    this.#pause = undefined;
    this.#sliceStart = undefined;
    pause?.resolve();
  }

  #closeChannel(): void {
    const channel = this.#channel;
    this.#channel = undefined;
    for (const port of channel ? [channel.port1, channel.port2] : []) {
      try {
        port.onmessage = null;
        port.close();
      } catch {
        // The window that made the port is gone, and the port with it.
      }
    }
  }
}

/**
 * Drives a step generator under a task and answers its result, or nothing when the job stopped
 * being wanted meanwhile. Closes both the generator and the task in every case.
 */
export async function runSteps<Result>(
  steps: Generator<unknown, Result, void>,
  task: CooperativeTask,
  isCurrent: () => boolean,
): Promise<Result | undefined> {
  try {
    for (;;) {
      const step = steps.next();
      if (step.done) return isCurrent() ? step.value : undefined;
      const pause = task.checkpoint();
      if (!pause) continue;
      await pause;
      if (!isCurrent()) return undefined;
    }
  } finally {
    steps.return(undefined as Result);
    task.close();
  }
}
