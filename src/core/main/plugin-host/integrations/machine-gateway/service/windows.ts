/** What the gateway keeps of each window: whether it wants the gateway, and the calls that wait for its plugin. */
import type { GatewayItem, GatewayProjection, GatewayRole } from '#contracts/shared/channels/agents/gateway.ts';
import type { ApplicationListenerLease } from '../../../runtime/listeners/election.ts';
import { MACHINE_GATEWAY_CALL_POLICY as POLICY } from '../limits.ts';

export interface GatewayConsumer {
  readonly windowId: string;
  desired: boolean;
  lease: ApplicationListenerLease | null;
  readonly items: GatewayItem[];
  /** Those that wait for the next item or change. */
  readonly waiters: Set<() => void>;
  /**
   * Counts changes of state, not items: `changed` raises it, while `enqueue` leaves it alone. A
   * reader compares it with the last value it saw.
   */
  revision: number;
  role: GatewayRole;
  reason: string;
  owner: GatewayProjection['owner'];
  project: string | null;
  serving: boolean;
}

export class GatewayWindows {
  readonly #endpoint: () => string | null;
  /** In the order in which they came. */
  readonly #consumers = new Map<string, GatewayConsumer>();

  constructor(endpoint: () => string | null) {
    this.#endpoint = endpoint;
  }

  get(windowId: string): GatewayConsumer | undefined {
    return this.#consumers.get(windowId);
  }

  /**
   * Creates the window's entry at its first use and returns the same object afterwards, so state
   * set on it is seen by everyone who holds it.
   */
  open(windowId: string): GatewayConsumer {
    const known = this.#consumers.get(windowId);
    if (known) return known;
    const consumer: GatewayConsumer = {
      windowId,
      desired: false,
      lease: null,
      items: [],
      waiters: new Set(),
      revision: 0,
      role: 'stopped',
      reason: 'not-requested',
      owner: null,
      project: null,
      serving: false,
    };
    this.#consumers.set(windowId, consumer);
    return consumer;
  }

  delete(windowId: string): void {
    this.#consumers.delete(windowId);
  }

  all(): GatewayConsumer[] {
    // A copy, so that a caller may open or delete windows while going through it.
    return [...this.#consumers.values()];
  }

  active(): GatewayConsumer[] {
    return this.all().filter(({ desired }) => desired);
  }

  /** Of several windows with one project, the first answers for it. */
  servingFor(project: string | null): GatewayConsumer | undefined {
    return this.active().find((consumer) => consumer.project === project);
  }

  projection(consumer: GatewayConsumer | undefined): GatewayProjection {
    const endpoint = this.#endpoint();
    if (!consumer) {
      return Object.freeze<GatewayProjection>({
        role: 'stopped',
        reason: 'not-requested',
        desiredRunning: false,
        owner: null,
        revision: 0,
        endpoint,
        project: null,
        serving: false,
      });
    }
    const { role, reason, desired, owner, revision, project, serving } = consumer;
    return Object.freeze({ role, reason, desiredRunning: desired, owner, revision, endpoint, project, serving });
  }

  setRole(consumer: GatewayConsumer, role: GatewayRole, reason: string, owner = consumer.owner): void {
    // Owners are compared by their JSON text, since an equal owner may arrive as a new object.
    // Without this check, repeating a role would raise the revision and wake readers for nothing.
    const isSame =
      consumer.role === role && consumer.reason === reason && JSON.stringify(consumer.owner) === JSON.stringify(owner);
    if (isSame) return;
    Object.assign(consumer, { role, reason, owner });
    this.changed(consumer);
  }

  changed(consumer: GatewayConsumer): void {
    // Raised as well as waking, so that a reader who is not waiting just now still finds a newer
    // revision at its next call.
    consumer.revision += 1;
    this.wake(consumer);
  }

  wake({ waiters }: GatewayConsumer): void {
    // Calling a waiter only resolves its promise. The code that awaits it resumes later, when the
    // set is already empty.
    for (const wake of waiters) wake();
    waiters.clear();
  }

  /** False when the window has too much to do already. */
  enqueue(consumer: GatewayConsumer, item: GatewayItem): boolean {
    // The limit is a product: with 4 batches of 8, the 32nd waiting item would be accepted and the
    // 33rd refused.
    if (consumer.items.length >= POLICY.queuedBatches * POLICY.relayBatchItems) return false;
    consumer.items.push(item);
    this.wake(consumer);
    return true;
  }

  /** Each item is handed over once. */
  async next(
    windowId: string,
    revision: number,
    timeoutMs: number,
  ): Promise<{ readonly projection: GatewayProjection; readonly items: readonly GatewayItem[] }> {
    const consumer = this.open(windowId);
    // Waits only if there is nothing to tell. A caller that knows revision 2 while the window is
    // at 3 gets its answer at once, even without items.
    if (consumer.items.length === 0 && consumer.revision <= revision) {
      // Change and timeout are not told apart: after either, the current projection is returned,
      // perhaps with no items.
      await waitForChange(consumer.waiters, Math.min(timeoutMs, POLICY.waitMs));
    }
    // Removes what it hands over, at most one batch. With 10 waiting and a batch of 8, the next
    // call takes the other 2 without waiting.
    const items = consumer.items.splice(0, POLICY.relayBatchItems);
    return Object.freeze({ projection: this.projection(consumer), items: Object.freeze(items) });
  }
}

/** Settles when somebody empties the set of waiters, or when the time has passed. */
export async function waitForChange(waiters: Set<() => void>, timeoutMs: number): Promise<void> {
  // Written as a negation so that NaN returns at once too, as zero and negative times do.
  if (!(timeoutMs > 0)) return;
  const { promise, resolve } = Promise.withResolvers<void>();
  const timer = setTimeout(resolve, timeoutMs);
  waiters.add(resolve);
  await promise;
  clearTimeout(timer);
  // Needed after a timeout, when nobody has emptied the set and the resolver would otherwise stay
  // in it.
  waiters.delete(resolve);
}
