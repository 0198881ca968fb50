import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { isIndefiniteServiceFailure } from './call-failures.ts';

export const SERVICE_IDEMPOTENCY_LIMITS = Object.freeze({
  /** Calls that are remembered together, far more than plugins repeat. */
  entries: 1024,
  /** Of all answers that are kept to be given again. */
  answerBytes: 8 * 1024 * 1024,
});

/** What a call tells of itself while it runs. */
export interface ServiceCallAttempt {
  /** The provider may have begun, so that a failure needn't mean that nothing was done. */
  dispatched: boolean;
  /** The answer holds something that only its first receiver may have. */
  carriesRefs: boolean;
}

interface Entry {
  readonly args: string;
  readonly answer: Promise<unknown>;
  state: 'running' | 'answered' | 'unknown';
  bytes: number;
  carriesRefs: boolean;
}

/**
 * Runs a call with an idempotency key at most once. A repeat gets the first answer again; after an end that nobody
 * could make out it is refused for good. A call that failed before it reached its provider may run again.
 */
export class PluginServiceIdempotencyCache {
  readonly #entries = new Map<string, Entry>();
  #bytes = 0;

  get size(): number {
    return this.#entries.size;
  }

  /** `args` is the canonical text of the arguments. */
  run<Outcome>(
    scope: string,
    key: string,
    args: string,
    call: (attempt: ServiceCallAttempt) => Promise<Outcome>,
  ): Promise<Outcome> {
    const name = `${scope}\0${key}`;
    const known = this.#entries.get(name);
    if (known) return repeatOf(known, args) as Promise<Outcome>;
    if (this.#entries.size >= SERVICE_IDEMPOTENCY_LIMITS.entries && !this.#forgetOldest()) {
      throw pluginMainServiceRefused('service_call_capacity_exceeded', 'Too many keyed service calls are remembered');
    }
    const attempt: ServiceCallAttempt = { dispatched: false, carriesRefs: false };
    const answer = Promise.try(call, attempt);
    const entry: Entry = { args, answer, state: 'running', bytes: 0, carriesRefs: false };
    this.#entries.set(name, entry);
    answer.then(
      (value) => this.#answered(name, entry, value, attempt),
      (error: unknown) => {
        if (this.#entries.get(name) !== entry) return;
        if (!attempt.dispatched) this.#entries.delete(name);
        else entry.state = isIndefiniteServiceFailure(error) ? 'unknown' : 'answered';
      },
    );
    return answer;
  }

  clear(): void {
    this.#entries.clear();
    this.#bytes = 0;
  }

  #answered(name: string, entry: Entry, value: unknown, { carriesRefs }: ServiceCallAttempt): void {
    if (this.#entries.get(name) !== entry) return;
    entry.state = 'answered';
    entry.carriesRefs = carriesRefs;
    entry.bytes = utf8Length(JSON.stringify(value) ?? '');
    this.#bytes += entry.bytes;
    while (this.#bytes > SERVICE_IDEMPOTENCY_LIMITS.answerBytes && this.#forgetOldest());
  }

  /** Never one that still runs, nor one whose end is unknown: those must not run again. */
  #forgetOldest(): boolean {
    for (const [name, { state, bytes }] of this.#entries) {
      if (state !== 'answered') continue;
      this.#entries.delete(name);
      this.#bytes -= bytes;
      return true;
    }
    return false;
  }
}

async function repeatOf(entry: Entry, args: string): Promise<unknown> {
  if (entry.args !== args) {
    const message = 'This idempotency key belongs to a call with other arguments';
    throw pluginMainServiceRefused('service_idempotency_key_reused', message);
  }
  const value = await entry.answer;
  if (!entry.carriesRefs) return value;
  const message = 'The call was made, and what its answer held was given once';
  throw pluginMainServiceRefused('service_idempotency_answer_spent', message);
}
