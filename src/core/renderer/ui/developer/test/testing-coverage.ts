/*
 * Finds out, for files on screen, whether a runner can run them with coverage, and caches the
 * answers. Rows call request while they are drawn, and reconcile then sends what is still mounted,
 * up to a fixed number at once. Each finished request calls reconcile again, which keeps the queue
 * moving. invalidate starts a new epoch, so that answers still on their way are ignored.
 */
import type { TestRunnerId } from '#contracts/shared/developer/test/runs.ts';
import type { TestWorkflow } from '../../../model/developer/test/contract.ts';
import { MAX_COVERAGE_REQUESTS } from './limits.ts';

export interface CoverageAnswer {
  readonly available: boolean;
  readonly reason?: string | undefined;
}

export interface TestingCoveragePorts {
  readonly mountedKeys: () => ReadonlySet<string>;
  readonly workflow: () => Pick<TestWorkflow, 'coverageAvailability'> | null;
  readonly changed: (key: string) => void;
}

interface Demand {
  readonly key: string;
  readonly file: string;
  readonly runner: TestRunnerId;
}

/** Whether the files on screen can be run with coverage. Asks for few at a time, and for none that scrolled away. */
export class TestingCoverage {
  readonly #ports: TestingCoveragePorts;
  readonly #values = new Map<string, CoverageAnswer>();
  /** Queued or asked. */
  readonly #pending = new Set<string>();
  #queue: Demand[] = [];
  #epoch = 0;
  /**
   * Not reset by invalidate: requests already sent still occupy their slots until they settle.
   */
  #running = 0;
  #isDisposed = false;

  constructor(ports: TestingCoveragePorts) {
    this.#ports = ports;
  }

  /**
   * The NUL character cannot occur in a file path, so two different pairs cannot give the same
   * key.
   */
  static key(file: string, runner: TestRunnerId): string {
    return `${file}\0${runner}`;
  }

  lookup(file: string, runner: TestRunnerId): CoverageAnswer | undefined {
    return this.#values.get(TestingCoverage.key(file, runner));
  }

  /** Nothing is sent before `reconcile`. */
  request(file: string, runner: TestRunnerId): void {
    const key = TestingCoverage.key(file, runner);
    if (this.#isDisposed || this.#values.has(key) || this.#pending.has(key)) return;
    this.#pending.add(key);
    this.#queue.push({ key, file, runner });
  }

  reconcile(): void {
    if (this.#queue.length === 0) return;
    const [mounted, workflow] = [this.#ports.mountedKeys(), this.#ports.workflow()];
    // splice empties the queue before the loop, so demands put back below wait for the next call
    // and are not visited twice.
    for (const demand of this.#queue.splice(0)) {
      // Taking the key out of the pending set allows a new request when the row comes back into
      // view.
      if (!workflow || !mounted.has(demand.key)) this.#pending.delete(demand.key);
      else if (this.#running < MAX_COVERAGE_REQUESTS) void this.#ask(workflow, demand);
      else this.#queue.push(demand);
    }
  }

  invalidate(): void {
    this.#epoch += 1;
    this.#values.clear();
    this.#pending.clear();
    this.#queue = [];
  }

  dispose(): void {
    this.#isDisposed = true;
    this.invalidate();
  }

  async #ask(workflow: Pick<TestWorkflow, 'coverageAvailability'>, { key, file, runner }: Demand): Promise<void> {
    const epoch = this.#epoch;
    this.#running += 1;
    const answer = await workflow
      .coverageAvailability(file, runner)
      .catch(() => ({ available: false, reason: 'unavailable' }));
    this.#running -= 1;
    if (epoch === this.#epoch && workflow === this.#ports.workflow()) {
      this.#values.set(key, answer);
      this.#pending.delete(key);
      this.#ports.changed(key);
    }
    // Also runs after an ignored answer, because a slot has become free either way.
    this.reconcile();
  }
}
