/*
 * Queues changes to secret drafts and hands them to a sender with rising sequence numbers, each
 * send bounded by a time limit. Updates may come before the sender is set; they wait in a map
 * until `setSender` starts the pump. Each finished send starts the next, and `flush` waits until
 * that chain has run out. The first error is kept and empties the queue, so later updates are
 * dropped and later flushes reject with it.
 */
import { PLUGIN_SECRET_DRAFT_LIMITS, type PluginSecretDraftIngress } from '#contracts/plugin-api/secrets/drafts.ts';
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';

/** The host only stores what it gets. Below the limit of the gate that waits for this. */
export const PLUGIN_HOST_DRAFT_INGRESS_TIMEOUT_MS = 10_000;
export const DRAFT_INGRESS_TIMEOUT_CODE = 'secret_draft_ingress_timeout';

/**
 * The conditional type applies `Omit` to each member of the union by itself. A plain `Omit` on the
 * union would keep only the properties that all members share.
 */
type Unnumbered<Update> = Update extends unknown ? Omit<Update, 'sequence'> : never;
export type PluginSecretDraftUpdate = Unnumbered<PluginSecretDraftIngress>;
export type PluginSecretDraftSender = (update: PluginSecretDraftIngress) => Promise<unknown>;

/** Mirrors drafts to the host: one send at a time, and of each draft only the newest state. A failure is final. */
export class PluginHostDraftIngress {
  readonly #timeoutMs: number;
  readonly #clock: Clock;
  readonly #pending = new Map<string, PluginSecretDraftUpdate>();
  #sender: PluginSecretDraftSender | null = null;
  #flight: Promise<void> | null = null;
  #sequence = 0;
  #failure: { readonly error: unknown } | null = null;
  #closed = false;

  constructor(timeoutMs = PLUGIN_HOST_DRAFT_INGRESS_TIMEOUT_MS, clock: Clock = systemClock) {
    this.#timeoutMs = timeoutMs;
    this.#clock = clock;
  }

  get bound(): boolean {
    return this.#sender !== null;
  }

  setSender(send: PluginSecretDraftSender): void {
    if (this.#sender || this.#closed) throw new Error('invalid_secret_draft_ref: the host ingress is already bound');
    this.#sender = send;
    this.#pump();
  }

  update(update: PluginSecretDraftUpdate): void {
    if (this.#closed || this.#failure) return;
    // A handle that already waits may be replaced even when the map is full; only a new one fails.
    // The update in flight has left the map and doesn't count.
    if (!this.#pending.has(update.handle) && this.#pending.size >= PLUGIN_SECRET_DRAFT_LIMITS.draftsPerPlugin) {
      this.#fail(new Error('ref_capacity_exhausted: the host draft ingress is full'));
      return;
    }
    // Setting a key that is already there keeps its place in the map, so a draft that changes
    // often doesn't lose its turn.
    this.#pending.set(update.handle, update);
    this.#pump();
  }

  async flush(): Promise<void> {
    this.#assertOpen();
    if (!this.#sender) return;
    // A finished send may already have started another through the pump, so one await isn't
    // enough.
    while (this.#flight) await this.#flight;
    if (this.#failure) throw this.#failure.error;
    this.#assertOpen();
  }

  dispose(): void {
    this.#closed = true;
    this.#pending.clear();
    this.#sender = null;
  }

  #assertOpen(): void {
    if (this.#closed) throw new Error('invalid_secret_draft_ref: the host ingress ended');
  }

  #fail(error: unknown): void {
    this.#failure ??= { error };
    this.#pending.clear();
  }

  #pump(): void {
    const [update] = this.#pending.values();
    if (!update || !this.#sender || this.#flight) return;
    this.#pending.delete(update.handle);
    // The send starts in a microtask, after `#flight` is set, and a sender that throws at once
    // ends up in the same catch as a rejection.
    this.#flight = Promise.resolve()
      .then(() => this.#send(update))
      .catch((error: unknown) => this.#fail(error))
      .finally(() => {
        this.#flight = null;
        this.#pump();
      });
  }

  async #send(update: PluginSecretDraftUpdate): Promise<void> {
    if (!this.#sender) return;
    // The number is taken at the moment of sending, so replaced updates leave no gaps.
    const sent = this.#sender({ sequence: ++this.#sequence, ...update });
    await settleWithin(this.#clock, this.#timeoutMs, DRAFT_INGRESS_TIMEOUT_CODE, sent);
  }
}

/** The work's own outcome, or after the time limit an error with the code as its message. The work goes on. */
export function settleWithin<Value>(clock: Clock, ms: number, code: string, work: Promise<Value>): Promise<Value> {
  return new Promise((resolve, reject) => {
    const cancel = clock.after(ms, () => reject(new Error(code)));
    // Either outcome cancels the timer. After a timeout the promise is already rejected, and a
    // late outcome changes nothing.
    void Promise.resolve(work).finally(cancel).then(resolve, reject);
  });
}
