/** Keeps slots free for what a person is waiting for, however much a plugin does in the background. */

/** An observer is a background call that mostly waits. */
export type PluginBrokerWorkload = 'interactive' | 'background' | 'observer';

/**
 * Ceilings from outside. They can only lower the shares that `admit` derives from the capacity,
 * because the smaller of the two counts.
 */
export interface PluginBrokerWorkloadSlots {
  readonly backgroundSlots: number;
  readonly observerSlots: number;
}

const SESSION_READS: ReadonlySet<unknown> = new Set(['read', 'historyRead', 'list', 'recent']);
const WAITS: ReadonlySet<string> = new Set(['textStream.wait', 'textStream.waitReady', 'agents.gateway.next']);

/** Each gives a part of what is open, and a large text has thousands. Their slots and buffers bound them, no minute. */
const PIECES: ReadonlySet<string> = new Set([
  'resource.readAsset',
  'resource.readStream',
  'resource.readLines',
  'resource.readRange',
  'textStream.read',
]);

export function isPluginBrokerPiece(method: string): boolean {
  return PIECES.has(method);
}

/**
 * The first rule that matches decides, so the order of the tests is part of the result. A method
 * that no rule names ends as background.
 */
export function pluginBrokerWorkload(
  method: string,
  [first, second]: readonly unknown[],
  invocationId?: string | null,
): PluginBrokerWorkload {
  if (invocationId != null) return 'interactive';
  // Has to come before the `agents.` prefix at the end, which would make these calls interactive.
  // `publishAbort` is left to fall through to that prefix.
  if (method.startsWith('agents.ledger.') && method !== 'agents.ledger.publishAbort') return 'background';
  if (method === 'hostservice.call' && first === 'agent-sessions') {
    return SESSION_READS.has(second) ? 'background' : 'interactive';
  }
  // Also ahead of the prefix test: `agents.gateway.next` and `agents.tasks.execute` start with
  // `agents.` and would otherwise come out as interactive.
  if (
    WAITS.has(method) ||
    (method === 'agents.tasks.execute' && (first === 'watch.next' || first === 'waitForAnswer')) ||
    (method === 'process.sidecarCall' && second === '/__host/relay-next')
  ) {
    return 'observer';
  }
  const ends = method === 'process.stop' || method === 'storage.txAbort';
  return ends || method.startsWith('terminal.') || method.startsWith('agents.') ? 'interactive' : 'background';
}

export class PluginBrokerWorkloadBudget {
  readonly #calls = new Map<string, { readonly workload: PluginBrokerWorkload; readonly bytes: number }>();
  #background = 0;
  #observers = 0;
  #backgroundBytes = 0;

  /**
   * Every check runs before the first change, so a refusal leaves the counts as they were. An id
   * that is still open is refused, since a second entry would overwrite the first and its share
   * could never be given back.
   */
  admit(
    id: string,
    workload: PluginBrokerWorkload,
    capacity: number,
    bytes = 0,
    backgroundBytes = Infinity,
    slots?: PluginBrokerWorkloadSlots | null,
  ): boolean {
    if (this.#calls.has(id) || this.#calls.size >= capacity) return false;
    if (workload !== 'interactive') {
      // Observers count here and in their own share. With a capacity of 16 and no `slots`, 8
      // non-interactive calls may be open, at most 4 of them observers. A capacity of 1 gives 0
      // and admits interactive calls alone.
      if (this.#background >= Math.min(Math.floor(capacity / 2), slots?.backgroundSlots ?? Infinity)) return false;
      if (this.#backgroundBytes + bytes > backgroundBytes) return false;
    }
    const observerSlots = Math.min(Math.floor(capacity / 4), slots?.observerSlots ?? Infinity);
    if (workload === 'observer' && this.#observers >= observerSlots) return false;
    this.#calls.set(id, { workload, bytes });
    this.#count(workload, bytes, 1);
    return true;
  }

  /**
   * Gives back what was stored at admission, so the caller needn't repeat it. An unknown or
   * already released id changes nothing.
   */
  release(id: string): void {
    const call = this.#calls.get(id);
    if (!call) return;
    this.#calls.delete(id);
    this.#count(call.workload, call.bytes, -1);
  }

  clear(): void {
    for (const id of this.#calls.keys()) this.release(id);
  }

  #count(workload: PluginBrokerWorkload, bytes: number, step: 1 | -1): void {
    if (workload === 'interactive') return;
    this.#background += step;
    this.#backgroundBytes += step * bytes;
    if (workload === 'observer') this.#observers += step;
  }
}
