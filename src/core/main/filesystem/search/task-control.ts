/** Lets the host stop a task. Host and search threads share its memory: all of them see it at once. */
export class TaskControl {
  readonly memory: SharedArrayBuffer;
  readonly #stopped: Int32Array;

  constructor(memory = new SharedArrayBuffer(4)) {
    this.memory = memory;
    this.#stopped = new Int32Array(memory);
  }

  get isStopped(): boolean {
    return Atomics.load(this.#stopped, 0) === 1;
  }

  stop(): void {
    Atomics.store(this.#stopped, 0, 1);
  }
}
