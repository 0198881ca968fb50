import { CrossProcessFileLease } from '../../../filesystem/durable/file-lease.ts';
import { leasePath, tryTakeLease } from '../../../filesystem/durable/lease-file.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { INSTALL_TURN_WAIT_MS } from './limits.ts';
import { installRefusal } from './refusals.ts';

/** One change of the installed set at a time, among all instances of a profile: a turn holds the journal's lease. */
export class InstallTurns {
  readonly #file: string;
  #last: Promise<unknown> = Promise.resolve();
  /** Work that found nobody changing anything. A change waits for it however long it takes. */
  #idleWork: Promise<unknown> | null = null;
  #held = false;

  constructor(file: string) {
    this.#file = file;
  }

  /** By this process. */
  get held(): boolean {
    return this.#held;
  }

  /** After the turns that this process asked for earlier. Fails as busy when another instance keeps its own. */
  take<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    const run = async (): Promise<Answer> => {
      while (this.#idleWork) await Promise.allSettled([this.#idleWork]);
      const lease = new CrossProcessFileLease(this.#file, { maxWaitMs: INSTALL_TURN_WAIT_MS });
      await lease.acquire().catch((error: unknown) => {
        throw errorCode(error) === 'EBUSY' ? installRefusal('plugin_install_busy') : error;
      });
      return await this.#holding(lease, work);
    };
    const turn = this.#last.then(run, run);
    this.#last = turn;
    return turn;
  }

  /** Answers false, without running the work, when somebody has the turn. */
  async takeIfFree(work: () => unknown): Promise<boolean> {
    const lease = tryTakeLease(leasePath(this.#file));
    if (!lease) return false;
    const running = (this.#idleWork = this.#holding(lease, work));
    try {
      await running;
      return true;
    } finally {
      if (this.#idleWork === running) this.#idleWork = null;
    }
  }

  async #holding<Answer>(lease: { release(): void }, work: () => Answer): Promise<Awaited<Answer>> {
    this.#held = true;
    try {
      return await work();
    } finally {
      this.#held = false;
      lease.release();
    }
  }
}
