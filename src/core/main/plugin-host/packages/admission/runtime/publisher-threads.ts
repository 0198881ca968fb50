/** The host's side of the threads that publish packages. */
import { AsyncLocalStorage } from 'node:async_hooks';
import { Worker } from 'node:worker_threads';
import { PluginPackageCacheError } from '../cache/contract.ts';
import type { PreparationPriority } from '../records.ts';
import { PhysicalTurns } from './physical-turns.ts';
import {
  PERMIT_CLOSED,
  type PublicationRow,
  type PublicationTask,
  type PublisherMessage,
  type PublisherRequest,
} from './publisher-messages.ts';

/** Preparations come in bursts; a thread takes some 10 MB. */
const MAX_IDLE = 1;

export class PublisherThreadPool {
  /**
   * Each idle thread with the function that takes it out of this map and removes its idle
   * listeners.
   */
  readonly #idle = new Map<Worker, () => void>();
  readonly #paths = new WeakMap<Worker, string>();
  #closed = false;

  acquire(path: URL): Worker {
    // Only a thread started from the same address is taken again. Its stored function ends the
    // idle state, and `ref` undoes the `unref` of `release`, so that the process stays alive while
    // the thread works.
    const worker = this.#idle.keys().find((idle) => this.#paths.get(idle) === path.href) ?? new Worker(path);
    this.#idle.get(worker)?.();
    this.#paths.set(worker, path.href);
    worker.ref();
    return worker;
  }

  release(worker: Worker, reusable: boolean): void {
    if (!reusable || this.#closed || this.#idle.size >= MAX_IDLE) {
      // An `error` event without a listener would be thrown in the host, and a thread that is
      // being ended may still emit one.
      worker.on('error', () => {});
      return void worker.terminate().catch(() => {});
    }
    const leave = (): void => {
      this.#idle.delete(worker);
      worker.off('exit', leave).off('error', leave);
    };
    this.#idle.set(worker, leave);
    // An idle thread that dies by itself leaves the map, so it is not handed out later. With
    // `unref` it does not keep the process from ending.
    worker.on('exit', leave).on('error', leave).unref();
  }

  async dispose(): Promise<void> {
    // Only idle threads are ended here. One that is still at work is ended by `release`, which
    // sees this flag.
    this.#closed = true;
    await Promise.allSettled([...this.#idle.keys()].map((worker) => worker.terminate()));
  }
}

/** Runs a commit inside the caller's ordering. When it rejects, that candidate is not committed. */
type Serialize = (index: number, grant: () => Promise<void>) => Promise<void>;

/** Lets a thread commit one candidate at a time, and keeps the caller's turn open until the thread has done so. */
export class PublicationCommitGate {
  readonly permit = new Int32Array(new SharedArrayBuffer(4));
  readonly #signal: AbortSignal;
  readonly #serialize: Serialize;
  readonly #failed: (error: unknown) => void;
  /**
   * Holds at most one entry: the candidate that has asked for the permit and has not completed
   * yet.
   */
  readonly #stages = new Map<number, { finish: () => void; granted: boolean }>();
  readonly #accepted = new Set<Promise<void>>();
  #closed = false;

  constructor(signal: AbortSignal, serialize: Serialize, failed: (error: unknown) => void) {
    this.#signal = signal;
    this.#serialize = serialize;
    this.#failed = failed;
  }

  ready(index: number): void {
    if (this.#closed || this.#stages.size > 0) throw new PluginPackageCacheError('publication stage changed');
    const { promise: finished, resolve: finish } = Promise.withResolvers<void>();
    const stage = { finish, granted: false };
    this.#stages.set(index, stage);
    // Runs once the caller's ordering reaches this candidate. It gives the permit and then stays
    // pending until `completed` or `close` calls `finish`, so the caller's turn covers the
    // thread's whole commit.
    const grant = async (): Promise<void> => {
      if (this.#closed || this.#signal.aborted) return;
      stage.granted = true;
      this.#tell(index + 1);
      await finished;
    };
    const chain = Promise.resolve()
      .then(() => this.#serialize(index, grant))
      .catch(this.#failed)
      .finally(() => {
        // A thread that waits must hear of a refusal, or it would sleep forever. Candidate 0 is
        // refused with -1, and later ones may still ask; after an abort the closed value refuses
        // those too.
        if (!stage.granted && !this.#closed) this.#tell(this.#signal.aborted ? PERMIT_CLOSED : -(index + 1));
        this.#accepted.delete(chain);
      });
    this.#accepted.add(chain);
  }

  /** Answers whether the permit had been given. */
  completed(index: number): boolean {
    const stage = this.#stages.get(index);
    this.#stages.delete(index);
    stage?.finish();
    return stage?.granted === true;
  }

  close(): void {
    this.#closed = true;
    this.#tell(PERMIT_CLOSED);
    // Lets go of a turn whose thread will send no further 'completed'; without this, `join` would
    // never settle.
    for (const index of this.#stages.keys()) this.completed(index);
  }

  async join(): Promise<void> {
    while (this.#accepted.size > 0) await Promise.allSettled(this.#accepted);
  }

  #tell(value: number): void {
    Atomics.store(this.permit, 0, value);
    Atomics.notify(this.permit, 0);
  }
}

export interface PublisherProgram {
  readonly pool: PublisherThreadPool;
  readonly address: URL;
}

/** An abort lets a commit that has begun end: a thread that is cut off would leave the cache's locks behind. */
export async function publishPackageGenerations(
  task: PublicationTask,
  { pool, address }: PublisherProgram,
  signal: AbortSignal,
  completed: (row: PublicationRow) => void,
  commit: Serialize,
): Promise<readonly PublicationRow[]> {
  signal.throwIfAborted();
  const failures: unknown[] = [];
  const gate = new PublicationCommitGate(signal, commit, (error) => failures.push(error));
  const { promise, resolve, reject } = Promise.withResolvers<readonly PublicationRow[]>();
  // A thread's events come in the context of whoever first made it.
  const onMessage = AsyncLocalStorage.bind((message: PublisherMessage): void => {
    try {
      if (message.type === 'ready') gate.ready(message.index);
      else if (message.type === 'done') resolve(message.rows);
      else if (gate.completed(message.index) || message.row.error !== null) completed(message.row);
      else throw new PluginPackageCacheError('publication stage changed');
    } catch (error) {
      // The thread is not cut off here. The closed permit refuses the candidates that still ask,
      // and the first failure is thrown after 'done'.
      failures.push(error);
      gate.close();
    }
  });
  const onExit = (code: number): void => reject(new PluginPackageCacheError(`publisher exited with ${code}`));
  const worker = pool.acquire(address).on('message', onMessage).on('error', reject).on('exit', onExit);
  let isReusable = false;
  try {
    worker.postMessage({ task, permit: gate.permit } satisfies PublisherRequest);
    const rows = await promise;
    // Set as soon as 'done' has come, because the thread is then free even if a failure is thrown
    // next. After an `error` or `exit` it stays false, and `release` terminates the thread.
    isReusable = true;
    if (failures.length > 0) throw failures[0];
    return rows;
  } finally {
    gate.close();
    pool.release(worker.off('message', onMessage).off('error', reject).off('exit', onExit), isReusable);
    await gate.join();
  }
}

export type PublishPackages = (
  task: PublicationTask,
  signal: AbortSignal,
  completed: (row: PublicationRow) => void,
  priority: PreparationPriority | undefined,
  beforeCommit: (index: number) => void,
) => Promise<readonly PublicationRow[]>;

/** Each holds a whole package in memory, and commits take turns anyway. */
const MAX_PUBLISHER_THREADS = 2;

/** `injected` may answer a publisher to use in place of the threads. */
export function createRuntimePackagePublisher(
  physical: <Value>(work: () => Promise<Value>, priority?: PreparationPriority) => Promise<Value>,
  injected: () => ReplacementPublisher | undefined,
  program: PublisherProgram,
): PublishPackages {
  const workers = Array.from({ length: MAX_PUBLISHER_THREADS }, () => ({ turns: new PhysicalTurns(), load: 0 }));
  return async (task, signal, completed, priority, beforeCommit) => {
    const replacement = injected();
    // A replacement takes one turn for the whole task and is not given `beforeCommit`.
    if (replacement) return await physical(() => replacement(task, signal, completed), priority);
    const commit: Serialize = (index, grant) =>
      physical(() => {
        // Both checks precede `grant`: when either throws, the permit has not been given and the
        // gate refuses the candidate.
        signal.throwIfAborted();
        beforeCommit(index);
        return grant();
      }, priority);
    // `load` counts the queued and the running tasks. With loads 1 and 0 the second entry is
    // chosen, and a tie goes to the first.
    const worker = workers.reduce((least, other) => (other.load < least.load ? other : least));
    worker.load += 1;
    // A turn without a priority would be a barrier in this queue, hence the default. `commit`
    // passes the priority on as it came, so there it can still be a barrier.
    return await worker.turns
      .physicalTurn(() => publishPackageGenerations(task, program, signal, completed, commit), priority ?? 'background')
      .finally(() => (worker.load -= 1));
  };
}

export type ReplacementPublisher = (
  task: PublicationTask,
  signal: AbortSignal,
  completed: (row: PublicationRow) => void,
) => Promise<readonly PublicationRow[]>;
