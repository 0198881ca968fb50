const STOPPED = 0;
const WRITING = 1;

/**
 * Lets the host end a task between two files, never in the middle of writing one. Host and search
 * threads share its memory: whichever moves first, the others see it.
 */
export class TaskControl {
  readonly memory: SharedArrayBuffer;
  readonly #flags: Int32Array;

  constructor(memory = new SharedArrayBuffer(8)) {
    this.memory = memory;
    this.#flags = new Int32Array(memory);
  }

  get isStopped(): boolean {
    return Atomics.load(this.#flags, STOPPED) === 1;
  }

  /** Answers whether a file is being written, which then still ends in good order. */
  stop(): boolean {
    Atomics.store(this.#flags, STOPPED, 1);
    return Atomics.load(this.#flags, WRITING) === 1;
  }

  /** Answers whether a file may be written. Every yes needs an `endWrite`. */
  beginWrite(): boolean {
    Atomics.store(this.#flags, WRITING, 1);
    if (!this.isStopped) return true;
    this.endWrite();
    return false;
  }

  endWrite(): void {
    Atomics.store(this.#flags, WRITING, 0);
  }
}
