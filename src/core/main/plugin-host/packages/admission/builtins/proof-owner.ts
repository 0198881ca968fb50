/** Bounds how many proofs of the builtin inventory this process accepts, and how many run at once. */
import { PLUGIN_ACTIVATION_GRAPH_LIMITS } from '#contracts/plugin-api/activation/limits.ts';
import type { DefaultResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { createResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { PluginPackageCacheError } from '../cache/contract.ts';
import { INVENTORY_PROOF_MS, INVENTORY_PROOF_SLOTS } from './limits.ts';

/**
 * These three belong to the module, so all owners share one budget. `accepted` counts calls of
 * `run` from entry to end, waiting ones included; `active` counts the slots held.
 */
let accepted = 0;
let active = 0;
const waiting = new Set<() => void>();

/**
 * A Set keeps the order of arrival and allows `start` to remove itself during the loop. A
 * cancelled waiter takes no slot, so the loop goes on to the next one.
 */
function startWaiting(): void {
  for (const start of waiting) if (active < INVENTORY_PROOF_SLOTS) start();
}

/** Waits for a slot, and answers its release. */
export function acquire(signal: AbortSignal, deadlineAt: number): Promise<() => void> {
  const { promise, resolve, reject } = Promise.withResolvers<() => void>();
  const leave = (): void => {
    waiting.delete(start);
    clearTimeout(timer);
    signal.removeEventListener('abort', refuse);
  };
  const refuse = (): void => {
    leave();
    reject(new PluginPackageCacheError('inventory proof cancelled or timed out'));
  };
  const start = (): void => {
    // The timer may fire late on a busy event loop, so the deadline is compared here too.
    if (signal.aborted || Date.now() >= deadlineAt) return refuse();
    leave();
    active += 1;
    let isReleased = false;
    resolve(() => {
      // A second release would count `active` down twice and let one proof too many run.
      if (isReleased) return;
      isReleased = true;
      active -= 1;
      startWaiting();
    });
  };
  const timer = setTimeout(refuse, Math.max(0, deadlineAt - Date.now()));
  signal.addEventListener('abort', refuse);
  waiting.add(start);
  // A signal that was aborted earlier fires no event, so the listener alone would miss it.
  if (signal.aborted) refuse();
  else startWaiting();
  return promise;
}

export class BuiltinInventoryPolicyOwner {
  #scope: DefaultResourceScope | undefined;
  #closed = false;

  /** `work` must call `check` after every wait. */
  async run<Value>(
    current: () => void,
    work: (check: () => void, signal: AbortSignal, deadlineAt: number) => Promise<Value>,
  ): Promise<Value> {
    this.assertCurrent();
    if (accepted >= PLUGIN_ACTIVATION_GRAPH_LIMITS.manifests) {
      throw new PluginPackageCacheError('inventory proof capacity exceeded');
    }
    accepted += 1;
    // The time spent waiting for a slot counts: 20 seconds in the queue leave 10 of the 30 for the
    // work.
    const deadlineAt = Date.now() + INVENTORY_PROOF_MS;
    this.#scope ??= createResourceScope('main:plugin-inventory-policy');
    try {
      return await this.#scope.run(async (signal) => {
        const check = (): void => {
          signal.throwIfAborted();
          current();
          // Asked again because `current` is the caller's code and may itself have led to the
          // abort.
          signal.throwIfAborted();
          if (Date.now() >= deadlineAt) throw new PluginPackageCacheError('inventory proof timed out');
        };
        check();
        const release = await acquire(signal, deadlineAt);
        try {
          // Inside the `try`, so that a proof that became outdated in the queue still gives its
          // slot back.
          check();
          const value = await work(check, signal, deadlineAt);
          check();
          return value;
        } finally {
          release();
        }
      });
    } finally {
      accepted -= 1;
    }
  }

  assertCurrent(): void {
    if (this.#closed) throw new PluginPackageCacheError('inventory proof owner closed');
  }

  async dispose(): Promise<void> {
    this.#closed = true;
    await this.#scope?.dispose('application-quit');
  }
}
