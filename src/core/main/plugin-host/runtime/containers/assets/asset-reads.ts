import { PLUGIN_CONTAINER_ASSET_READS } from './limits.ts';

interface Asset {
  readonly length: number;
}

type Read = (signal: AbortSignal) => Promise<string | null>;

interface Job {
  readonly asset: Asset;
  readonly scope: unknown;
  readonly read: Read;
  readonly cost: number;
  readonly result: PromiseWithResolvers<string | null>;
  readonly abort: AbortController;
}

/** One reader's jobs, the oldest first. */
interface Queue {
  waiting: Job[];
  readonly running: Set<Job>;
}

/** Serves readers in turn, within a count and a sum of bytes, so that no container starves another's start. */
export class AssetReadScheduler {
  readonly limits: { readonly parallelism: number; readonly bytes: number };
  readonly #ready = new Set<Queue>();
  #servedLast: Queue | null = null;
  #running = 0;
  #runningBytes = 0;
  #isPassDue = false;

  constructor(limits: AssetReadScheduler['limits']) {
    this.limits = limits;
  }

  /** To be called whenever a queue's waiting jobs have changed. */
  update(queue: Queue): void {
    if (queue.waiting.length > 0) this.#ready.add(queue);
    else this.#ready.delete(queue);
    if (this.#running === 0 && this.#ready.size === 0) this.#servedLast = null;
    if (this.#isPassDue || !this.#hasWork()) return;
    this.#isPassDue = true;
    setImmediate(() => this.#pass());
  }

  forget(queue: Queue): void {
    if (this.#servedLast === queue) this.#servedLast = null;
  }

  #hasWork(): boolean {
    return this.#running < this.limits.parallelism && this.#ready.size > 0;
  }

  #pass(): void {
    this.#isPassDue = false;
    while (this.#hasWork()) {
      if (this.#servedLast && this.#ready.delete(this.#servedLast)) this.#ready.add(this.#servedLast);
      const room = this.limits.bytes - this.#runningBytes;
      const queue = this.#ready.values().find(({ waiting }) => (waiting[0] as Job).cost <= room);
      if (!queue) return;
      const job = queue.waiting.shift() as Job;
      this.#servedLast = queue;
      this.#ready.delete(queue);
      if (queue.waiting.length > 0) this.#ready.add(queue);
      void this.#run(queue, job);
    }
  }

  async #run(queue: Queue, job: Job): Promise<void> {
    const { signal } = job.abort;
    this.#running++;
    this.#runningBytes += job.cost;
    queue.running.add(job);
    const source = await Promise.try(() => (signal.aborted ? null : job.read(signal))).catch(() => null);
    job.result.resolve(signal.aborted ? null : source);
    queue.running.delete(job);
    this.#running--;
    this.#runningBytes -= job.cost;
    this.update(queue);
  }
}

/** The one that all containers of the application share. */
const sharedScheduler = new AssetReadScheduler(PLUGIN_CONTAINER_ASSET_READS);

/** Fair reads of a fixed set of assets. Every failure answers null. */
export class PluginContainerAssetReads {
  readonly #known: Set<Asset>;
  readonly #scheduler: AssetReadScheduler;
  readonly #queue: Queue = { waiting: [], running: new Set() };
  #isRetired = false;

  constructor(assets: Iterable<Asset>, scheduler = sharedScheduler) {
    this.#known = new Set(assets);
    this.#scheduler = scheduler;
  }

  get retired(): boolean {
    return this.#isRetired;
  }

  /** Joins a read of the same asset for the same scope that is still waiting. */
  read(asset: Asset, scope: unknown, read: Read): Promise<string | null> {
    if (!this.#known.has(asset)) return Promise.resolve(null);
    const same = this.#queue.waiting.find((job) => job.asset === asset && job.scope === scope);
    if (same) return same.result.promise;
    const { bytes } = this.#scheduler.limits;
    const cost = Number.isSafeInteger(asset.length) && asset.length > 0 ? Math.min(asset.length, bytes) : bytes;
    const job: Job = { asset, scope, read, cost, result: Promise.withResolvers(), abort: new AbortController() };
    this.#queue.waiting.push(job);
    this.#scheduler.update(this.#queue);
    return job.result.promise;
  }

  retire(scope: unknown): void {
    this.#end((job) => job.scope === scope);
  }

  /** For good. */
  clear(): void {
    this.#isRetired = true;
    this.#known.clear();
    this.#scheduler.forget(this.#queue);
    this.#end(() => true);
  }

  /** A running read keeps its cost until it has really ended. */
  #end(isMeant: (job: Job) => boolean): void {
    const { waiting, running } = this.#queue;
    this.#queue.waiting = waiting.filter((job) => !isMeant(job));
    for (const job of [...waiting, ...running].filter(isMeant)) {
      job.abort.abort();
      job.result.resolve(null);
    }
    this.#scheduler.update(this.#queue);
  }
}
