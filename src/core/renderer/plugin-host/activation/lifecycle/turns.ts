/*
 * Keeps track of lifecycle turns, each known to callers by a frozen token. `createTurn` makes one;
 * `runOwned` makes it current while its task starts, and closes it after its nested turns have
 * ended. `within` hangs a nested turn on its parent's `children` chain, so that siblings run one
 * by one inside the parent. `joinReadiness` adds a record of which root waits for which, and
 * refuses a wait that would close a circle.
 */
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginActivationPriority, PluginLifecycleTurn } from '../contract.ts';
import { MAX_NESTED_ACTIVATIONS } from '../limits.ts';

export const TURN_GONE = 'Plugin lifecycle turn is no longer available';

export interface Turn {
  readonly token: PluginLifecycleTurn;
  /** The outermost turn of its chain; none for a root. */
  readonly root: Turn | undefined;
  readonly depth: number;
  /** It belongs to a barrier. */
  readonly exclusive: boolean;
  /** Its nested turns, one after the other. */
  children: Promise<unknown>;
  pending: number;
  /**
   * Ends with the turn's own task. Nested turns queued by then still run; `closed` follows when
   * they have ended.
   */
  accepting: boolean;
  closed: boolean;
  /** It holds a lane. */
  slot: boolean;
  resumed?: Promise<void> | undefined;
  priority?: PluginActivationPriority | undefined;
  attended: boolean;
}

/** The turns of the lifecycle: their generation, their nesting, and who waits for whose readiness. */
export class PluginLifecycleTurns {
  protected generation = 1;
  protected current: Turn | undefined;
  protected readonly turns = new WeakMap<PluginLifecycleTurn, Turn>();
  readonly #clock: Clock;
  /** Owner → target → open waits. */
  readonly #readinessWaits = new Map<Turn, Map<Turn, number>>();

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  get currentGeneration(): number {
    return this.generation;
  }

  isLive(generation: number): boolean {
    return generation === this.generation;
  }

  /** A unit must take its turn before its first wait. A barrier's stays current until it ends. */
  captureTurn(): PluginLifecycleTurn | undefined {
    return this.current?.token;
  }

  /** Runs a task inside another's turn, so that it never queues behind the pass that it is part of. */
  async within<Value>(token: PluginLifecycleTurn, deadlineAt: number, task: () => Promise<Value>): Promise<Value> {
    const parent = this.#currentParent(token, deadlineAt);
    if (!parent.accepting) throw new Error('Plugin lifecycle turn has finished dispatching');
    // At 16 pending turns the next is refused, and a parent at depth 16 can't nest further.
    if (parent.pending >= MAX_NESTED_ACTIVATIONS || parent.depth >= MAX_NESTED_ACTIVATIONS) {
      throw new Error('Plugin lifecycle nested activation capacity reached');
    }
    parent.pending += 1;
    // The parent is looked up again once the earlier siblings have ended: the generation may have
    // moved or the deadline passed during the wait.
    const result = parent.children
      .then(() => this.runOwned(this.createTurn(false, this.#currentParent(token, deadlineAt), deadlineAt), task))
      .finally(() => (parent.pending -= 1));
    // The chain swallows the failure, so that the next sibling still runs; the caller sees it
    // through `result`.
    parent.children = result.catch(() => undefined);
    return result;
  }

  joinReadiness<Value>(
    caller: PluginLifecycleTurn,
    provider: PluginLifecycleTurn,
    deadlineAt: number,
    work: () => Promise<Value>,
  ): Promise<Value> {
    return this.within(caller, deadlineAt, async () => {
      const [owner, target] = [this.rootOf(caller), this.rootOf(provider)];
      if (!owner || !target) throw new Error('Plugin readiness owner is unavailable');
      // If A waits for B, B can't wait for A. A root can't wait for itself either, as the search
      // counts its starting point.
      if (this.#waitsOn(target, owner)) throw new Error('Plugin readiness dependency cycle');
      const waits = this.#readinessWaits.get(owner) ?? new Map<Turn, number>();
      // For a known target this compares its open waits, for a new one the number of targets: both
      // stop at 16.
      if ((waits.get(target) ?? waits.size) >= MAX_NESTED_ACTIVATIONS) {
        throw new Error('Plugin readiness wait capacity reached');
      }
      this.#readinessWaits.set(owner, waits.set(target, (waits.get(target) ?? 0) + 1));
      try {
        return await work();
      } finally {
        // Two waits on one target leave 1 when the first ends, so the edge stays until the last is
        // over.
        const left = (waits.get(target) ?? 1) - 1;
        if (left > 0) waits.set(target, left);
        else waits.delete(target);
        if (waits.size === 0) this.#readinessWaits.delete(owner);
      }
    });
  }

  protected rootOf(token: PluginLifecycleTurn): Turn | undefined {
    const turn = this.turns.get(token);
    return turn?.root ?? turn;
  }

  /** The turn, while it is open and of the live generation. */
  protected owned(token: PluginLifecycleTurn | undefined): Turn | undefined {
    const turn = token && this.turns.get(token);
    return turn && !turn.closed && this.isLive(turn.token.generation) ? turn : undefined;
  }

  protected createTurn(exclusive: boolean, parent?: Turn, deadlineAt = Infinity): Turn {
    // A nested deadline can't exceed its parent's: 800 asked under 500 gives 500.
    const capped = Math.min(deadlineAt, parent?.token.deadlineAt ?? Infinity);
    const turn: Turn = {
      token: Object.freeze({ generation: this.generation, deadlineAt: capped }),
      root: parent?.root ?? parent,
      depth: parent ? parent.depth + 1 : 0,
      exclusive,
      children: Promise.resolve(),
      pending: 0,
      accepting: true,
      closed: false,
      slot: false,
      attended: false,
    };
    this.turns.set(turn.token, turn);
    return turn;
  }

  protected async runOwned<Value>(turn: Turn, task: () => Promise<Value>): Promise<Value> {
    const previous = this.current;
    this.current = turn;
    // The task runs up to its first wait right here, and a synchronous throw becomes a rejection,
    // so `current` is put back either way.
    const result = Promise.try(task);
    if (!turn.exclusive) this.current = previous;
    try {
      return await result;
    } finally {
      // Before the wait for `children`: a nested turn added later would not be waited for, and
      // would find its parent closed.
      turn.accepting = false;
      await turn.children;
      turn.closed = true;
      if (turn.exclusive) this.current = previous;
    }
  }

  #currentParent(token: PluginLifecycleTurn, deadlineAt: number): Turn {
    const parent = this.owned(token);
    // A finite deadline is required, and it has passed when the clock reaches it. Infinity is
    // refused even under a root without one.
    const inTime = Number.isFinite(deadlineAt) && this.#clock.now() < Math.min(deadlineAt, token.deadlineAt);
    if (!parent || !inTime) throw new Error(TURN_GONE);
    return parent;
  }

  #waitsOn(from: Turn, target: Turn): boolean {
    const reached = new Set([from]);
    // The set grows while it is iterated, which makes the search transitive: if A waits for B and
    // B for C, A reaches C. A turn enters once, so the loop ends.
    for (const turn of reached) for (const next of this.#readinessWaits.get(turn)?.keys() ?? []) reached.add(next);
    return reached.has(target);
  }
}
