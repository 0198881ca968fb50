import type { DapConnection } from '../protocol/connection.ts';

export interface DebugStop {
  readonly stoppedReason: string;
  readonly stoppedThreadId?: number;
}

/** One connection of a session. js-debug has one for the launch, and another for each process, worker and page. */
export interface DebugTarget {
  readonly connection: DapConnection;
  readonly isWorker: boolean;
  /** Its handshake has come far enough for breakpoints. */
  isConfigurable: boolean;
  /** The adapter has let it run. */
  isReleased: boolean;
  /** Grows with each of its stops. */
  generation: number;
}

/** A session's live connections, and which of them a question or a step is meant for. */
export class DebugTargets {
  /** The root first. */
  readonly #targets: DebugTarget[] = [];
  /** The latest stop last. */
  readonly #stops = new Map<DebugTarget, DebugStop>();

  get all(): readonly DebugTarget[] {
    return this.#targets;
  }

  get root(): DebugTarget | undefined {
    return this.#targets[0];
  }

  get configurable(): DapConnection[] {
    return this.#targets.filter((target) => target.isConfigurable).map((target) => target.connection);
  }

  /** The one that stopped last, else the newest process. */
  get active(): DebugTarget | undefined {
    const newest = this.#targets.findLast((target) => target.isConfigurable && !target.isWorker);
    return [...this.#stops.keys()].at(-1) ?? newest ?? this.root;
  }

  /** That of the active one. It is another record for each stop. */
  get stop(): DebugStop | undefined {
    return [...this.#stops.values()].at(-1);
  }

  add(connection: DapConnection, isWorker: boolean): DebugTarget {
    const target = { connection, isWorker, isConfigurable: false, isReleased: false, generation: 0 };
    this.#targets.push(target);
    return target;
  }

  remove(target: DebugTarget): void {
    this.#stops.delete(target);
    const index = this.#targets.indexOf(target);
    if (index > 0) this.#targets.splice(index, 1);
  }

  stopped(target: DebugTarget, stop: DebugStop): void {
    target.generation += 1;
    this.#stops.delete(target);
    this.#stops.set(target, stop);
  }

  resumed(target: DebugTarget): void {
    this.#stops.delete(target);
  }
}
