import { systemClock, type Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginActivationPriority, PluginLifecycleTurn } from '../contract.ts';
import { MAX_ACTIVATION_LANES } from '../limits.ts';
import { PluginLifecycleTurns, TURN_GONE, type Turn } from './turns.ts';

interface Urgency {
  priority?: PluginActivationPriority | undefined;
  attended: boolean;
}

interface QueueEntry extends Urgency {
  readonly promise: Promise<unknown>;
  /** Its preparation has settled. */
  ready: boolean;
  run(): void;
}

interface Continuation {
  readonly owner: Turn;
  grant(): void;
}

/**
 * The one scheduler of a window's plugin lifecycle. A task without a priority is a barrier and runs alone; the others
 * are units, which run side by side in lanes. Background units never take the last lane.
 */
export class PluginLifecycleCoordinator extends PluginLifecycleTurns {
  readonly #queued: QueueEntry[] = [];
  readonly #active = new Map<Promise<unknown>, Turn>();
  /** Units that want their lane back. */
  readonly #continuations: Continuation[] = [];
  #scheduled = false;
  #started = false;
  #disposed = false;

  constructor(clock: Clock = systemClock) {
    super(clock);
  }

  /** The start-up pass has begun. */
  get hasStarted(): boolean {
    return this.#started;
  }

  get busy(): boolean {
    return this.#queued.length + this.#active.size > 0;
  }

  /** True from the beginning of the stop. */
  get isDisposed(): boolean {
    return this.#disposed;
  }

  markStarted(): void {
    this.#started = true;
  }

  /** Fences all work so far, and answers the new generation. */
  beginStop(): number {
    this.#disposed = true;
    // They would only find their generation gone: the stop doesn't wait for what they were waiting for.
    for (const entry of this.#queued) entry.ready = true;
    this.#schedule();
    return ++this.generation;
  }

  finishStop(): void {
    this.#started = false;
  }

  /**
   * The task starts only once `preparation` has settled, and not at all when that fails. With `accepted`, a running
   * barrier publishes a unit: it goes ahead of the next barrier.
   */
  enqueue<Value>(
    task: () => Promise<Value>,
    priority?: PluginActivationPriority,
    preparation?: Promise<unknown>,
    accepted?: PluginLifecycleTurn | 'current',
  ): Promise<Value> {
    const barrierToken = this.current?.exclusive ? this.current.token : undefined;
    const publisher = accepted === 'current' ? barrierToken : accepted;
    if (publisher && (!this.owned(publisher)?.exclusive || !priority)) {
      preparation?.catch(() => undefined);
      return Promise.reject(new Error('Plugin lifecycle publication turn is no longer available'));
    }
    const { promise, resolve, reject } = Promise.withResolvers<Value>();
    let work = task;
    const entry: QueueEntry = {
      promise,
      priority,
      attended: false,
      ready: !preparation,
      run: () => void this.#run(entry, work).then(resolve, reject),
    };
    void preparation
      ?.catch((error: unknown) => (work = () => Promise.reject(error as Error)))
      .finally(() => {
        entry.ready = true;
        this.#schedule();
      });
    this.#queued.splice(publisher ? this.#firstBarrier() : this.#queued.length, 0, entry);
    this.#schedule();
    return promise;
  }

  promote(result: Promise<unknown>): void {
    const unit = this.#unitOf(result);
    if (unit) unit.priority = 'foreground';
    this.#schedule();
  }

  /** A person is waiting for this unit. */
  attend(result: Promise<unknown>): void {
    this.promote(result);
    const unit = this.#unitOf(result);
    if (unit) unit.attended = true;
  }

  /** A unit gives its lane up before it waits for a ready hook. */
  releaseActivation(token: PluginLifecycleTurn | undefined): void {
    const owner = token && this.rootOf(token);
    if (!owner || owner.exclusive) return;
    owner.slot = false;
    this.#schedule();
  }

  /** Settles when the turn's unit holds a lane again. */
  resumeActivation(token: PluginLifecycleTurn): Promise<void> {
    const turn = this.owned(token);
    if (!turn) return Promise.reject(new Error(TURN_GONE));
    const owner = turn.root ?? turn;
    if (owner.exclusive || owner.slot) return Promise.resolve();
    owner.resumed ??= new Promise((resolve, reject) => {
      const grant = (): void => {
        owner.slot = true;
        owner.resumed = undefined;
        if (this.owned(token)) resolve();
        else reject(new Error(TURN_GONE));
      };
      this.#continuations.push({ owner, grant });
      this.#schedule();
    });
    return owner.resumed;
  }

  #unitOf(result: Promise<unknown>): Urgency | undefined {
    const found = this.#queued.find(({ promise }) => promise === result) ?? this.#active.get(result);
    return found?.priority ? found : undefined;
  }

  #firstBarrier(): number {
    const place = this.#queued.findIndex(({ priority }) => !priority);
    return place < 0 ? this.#queued.length : place;
  }

  async #run<Value>({ promise, priority, attended }: QueueEntry, task: () => Promise<Value>): Promise<Value> {
    const turn = Object.assign(this.createTurn(!priority), { priority, attended, slot: true });
    this.#active.set(promise, turn);
    try {
      return await this.runOwned(turn, task);
    } finally {
      this.#active.delete(promise);
      this.#schedule();
    }
  }

  #schedule(): void {
    if (this.#scheduled) return;
    this.#scheduled = true;
    queueMicrotask(() => {
      this.#scheduled = false;
      if (this.#dispatchOne()) this.#schedule();
    });
  }

  #dispatchOne(): boolean {
    const lanes = [...this.#active.values()].filter(({ slot }) => slot);
    if (lanes.length >= MAX_ACTIVATION_LANES || lanes.some(({ exclusive }) => exclusive)) return false;
    const backgroundFree = lanes.filter(({ priority }) => priority === 'background').length < MAX_ACTIVATION_LANES - 1;
    const next = <Item>(items: readonly Item[], urgencyOf: (item: Item) => Urgency): Item | undefined => {
      const foreground = items.filter((item) => urgencyOf(item).priority === 'foreground');
      return (
        foreground.find((item) => urgencyOf(item).attended) ?? foreground[0] ?? (backgroundFree ? items[0] : undefined)
      );
    };

    const continuation = next(this.#continuations, ({ owner }) => owner);
    if (continuation) {
      this.#continuations.splice(this.#continuations.indexOf(continuation), 1);
      continuation.grant();
      return true;
    }
    const barrier = this.#firstBarrier();
    const candidates = this.#queued.slice(0, barrier === 0 && this.#active.size === 0 ? 1 : barrier);
    const entry = next(
      candidates.filter(({ ready }) => ready),
      (candidate) => candidate,
    );
    if (!entry) return false;
    this.#queued.splice(this.#queued.indexOf(entry), 1);
    entry.run();
    return true;
  }
}
