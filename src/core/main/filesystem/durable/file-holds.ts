/**
 * Holds on many files of one kind, such as the records of tasks: the work on each runs in order, and never beside
 * another process's. For one file, and work that ends at once, take `withCrossProcessFileLease`.
 */
import { errorCode } from '../file-errors.ts';
import { CrossProcessFileLease } from './file-lease.ts';

export interface FileHoldPorts {
  readonly fileOf: (id: string) => string;
  /** Reads anew what others may have changed. Runs before the first work under a new hold. */
  readonly onTaken?: (id: string) => Promise<unknown>;
}

export class FileHolds {
  readonly #ports: FileHoldPorts;
  readonly #held = new Map<string, CrossProcessFileLease>();
  readonly #queues = new Map<string, Promise<unknown>>();

  constructor(ports: FileHoldPorts) {
    this.#ports = ports;
  }

  /**
   * Runs the work once all earlier work under the id has settled. The file stays held here for later calls. Answers
   * null, and runs nothing, while another process holds it.
   */
  serial<Result>(id: string, work: () => Promise<Result>, waitMs: number): Promise<Result | null> {
    const turn = async (): Promise<Result | null> => ((await this.#hold(id, waitMs)) ? await work() : null);
    const previous = this.#queues.get(id);
    const result = previous ? previous.then(turn, turn) : turn();
    this.#queues.set(id, result);
    const settled = (): void => {
      if (this.#queues.get(id) === result) this.#queues.delete(id);
    };
    result.then(settled, settled);
    return result;
  }

  async #hold(id: string, maxWaitMs: number): Promise<boolean> {
    if (this.#held.has(id)) return true;
    const hold = new CrossProcessFileLease(this.#ports.fileOf(id), { maxWaitMs });
    try {
      await hold.acquire();
    } catch (error) {
      if (errorCode(error) === 'EBUSY') return false;
      throw error;
    }
    this.#held.set(id, hold);
    await this.#ports.onTaken?.(id);
    return true;
  }

  /** Lets other processes have the file, unless work waits for it. Harmless for one that isn't held. */
  letGo(id: string): void {
    if (this.#queues.has(id)) return;
    this.#held.get(id)?.release();
    this.#held.delete(id);
  }

  has(id: string): boolean {
    return this.#held.has(id);
  }

  ids(): readonly string[] {
    return [...this.#held.keys()];
  }

  dispose(): void {
    for (const hold of this.#held.values()) hold.release();
    this.#held.clear();
  }
}
