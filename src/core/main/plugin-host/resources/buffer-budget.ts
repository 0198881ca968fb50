import type { Release } from './contract.ts';
import { PluginTransferBufferError } from './errors.ts';
import { PLUGIN_TRANSFER_BUFFER_LIMITS } from './limits.ts';

interface Account {
  held: number;
  readonly waiting: Set<{ readonly bytes: number; start(): void }>;
}

/** Bounds the bytes that the copies, reads and appends of one installation hold at once. First come, first served. */
export class PluginTransferBufferBudget {
  readonly #limits: { readonly bytes: number; readonly waiting: number };
  readonly #accounts = new Map<string, Account>();

  constructor(limits: { readonly bytes: number; readonly waiting: number } = PLUGIN_TRANSFER_BUFFER_LIMITS) {
    this.#limits = limits;
  }

  /** Waits until the bytes may be held. Refuses what could never fit, and a queue that has no end. */
  async acquire(installationId: string, bytes: number, signal?: AbortSignal): Promise<Release> {
    signal?.throwIfAborted();
    const account = this.#accounts.get(installationId) ?? { held: 0, waiting: new Set() };
    if (bytes > this.#limits.bytes || account.waiting.size >= this.#limits.waiting) {
      throw new PluginTransferBufferError('transfer_buffer_exhausted', 'this package has too many bytes in flight');
    }
    if (bytes === 0) return () => {};
    this.#accounts.set(installationId, account);
    const { promise, resolve, reject } = Promise.withResolvers<Release>();
    let isHeld = true;
    const release = (): void => {
      if (!isHeld) return;
      isHeld = false;
      account.held -= bytes;
      this.#serve(installationId, account);
    };
    const leave = (): void => {
      account.waiting.delete(waiter);
      reject(signal?.reason);
      this.#serve(installationId, account);
    };
    const waiter = {
      bytes,
      start(): void {
        signal?.removeEventListener('abort', leave);
        resolve(release);
      },
    };
    signal?.addEventListener('abort', leave, { once: true });
    account.waiting.add(waiter);
    this.#serve(installationId, account);
    return promise;
  }

  #serve(installationId: string, account: Account): void {
    for (const waiter of account.waiting) {
      if (account.held + waiter.bytes > this.#limits.bytes) return;
      account.waiting.delete(waiter);
      account.held += waiter.bytes;
      waiter.start();
    }
    if (account.held === 0) this.#accounts.delete(installationId);
  }
}

/** Runs work while its bytes are held. Without a budget it just runs. */
export async function underBudget<Value>(
  acquired: Promise<Release> | undefined,
  work: () => Promise<Value>,
): Promise<Value> {
  const release = await acquired;
  try {
    return await work();
  } finally {
    release?.();
  }
}
