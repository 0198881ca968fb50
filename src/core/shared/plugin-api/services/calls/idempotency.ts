/** Keyed calls that have been made are not made again: a retry gets the answer of the first. */
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { PluginServiceOwner } from './parties.ts';
import { SERVICE_IDEMPOTENCY_LIMITS as LIMITS } from './limits.ts';

/** What is known of a call while it runs. */
export interface ServiceCallRecord {
  /** The request has left for the provider. */
  dispatched: boolean;
  /** The answer holds refs of this call, which are given once. */
  carriesRefs: boolean;
  /** Whether it can be made twice without harm. */
  readOnly: boolean;
}

export function newServiceCallRecord(): ServiceCallRecord {
  return { dispatched: false, carriesRefs: false, readOnly: true };
}

type Run = (record: ServiceCallRecord) => Promise<unknown>;

interface KeyedCall {
  readonly args: string;
  readonly record: ServiceCallRecord;
  outcome: Promise<unknown>;
  /** Of the answer that is kept. */
  bytes: number;
}

/** Of one installation in one project. */
export class ServiceIdempotencyCache {
  readonly #calls = new Map<string, KeyedCall>();
  #bytes = 0;

  get size(): number {
    return this.#calls.size;
  }

  async run(scope: string, key: string, args: string, run: Run): Promise<unknown> {
    const name = `${scope}\0${key}`;
    for (let made = this.#calls.get(name); made; made = this.#calls.get(name)) {
      if (made.args !== args) {
        throw pluginMainServiceRefused(
          'service_idempotency_key_reused',
          'The service idempotency key was used with other arguments',
        );
      }
      try {
        const value = await made.outcome;
        return structuredClone(value);
      } catch (error) {
        // A call that never reached its provider is left to whoever still wants it.
        if (this.#calls.get(name) === made) throw error;
      }
    }
    const record = newServiceCallRecord();
    const call: KeyedCall = { args, record, outcome: Promise.try(run, record), bytes: 0 };
    this.#calls.set(name, call);
    this.#forgetOldest();
    try {
      const value = await call.outcome;
      this.#keep(name, call, value);
      return value;
    } catch (error) {
      if ((!record.dispatched || record.readOnly) && this.#calls.get(name) === call) this.#calls.delete(name);
      throw error;
    }
  }

  clear(): void {
    this.#calls.clear();
    this.#bytes = 0;
  }

  #keep(name: string, call: KeyedCall, value: unknown): void {
    if (this.#calls.get(name) !== call) return;
    if (call.record.carriesRefs) return dropAnswer(call);
    call.bytes = utf8Length(JSON.stringify(value) ?? '');
    this.#bytes += call.bytes;
    // The consumer may change what it gets.
    const kept: unknown = structuredClone(value);
    call.outcome = Promise.resolve(kept);
    for (const older of this.#calls.values()) {
      if (this.#bytes <= LIMITS.answerBytes) return;
      if (older.bytes === 0) continue;
      this.#bytes -= older.bytes;
      older.bytes = 0;
      dropAnswer(older);
    }
  }

  #forgetOldest(): void {
    for (const [name, { bytes }] of this.#calls) {
      if (this.#calls.size <= LIMITS.keys) return;
      this.#bytes -= bytes;
      this.#calls.delete(name);
    }
  }
}

function dropAnswer(call: KeyedCall): void {
  call.outcome = Promise.reject(
    pluginMainServiceRefused('service_idempotency_answer_gone', 'The call was made, and its answer is given only once'),
  );
  call.outcome.catch(() => undefined);
}

interface Group {
  readonly cache: ServiceIdempotencyCache;
  readonly members: Set<string>;
}

/** An installation's cache lives as long as one of its sessions in the project: a restarted worker may retry. */
export class ServiceIdempotencyGroups {
  readonly #groups = new Map<string, Group>();

  join(key: string, owner: Pick<PluginServiceOwner, 'installationId' | 'projectBinding'>): ServiceIdempotencyCache {
    const name = `${owner.installationId}\0${owner.projectBinding}`;
    const group = this.#groups.get(name) ?? { cache: new ServiceIdempotencyCache(), members: new Set<string>() };
    this.#groups.set(name, group);
    group.members.add(key);
    return group.cache;
  }

  leave(key: string): void {
    for (const [name, { cache, members }] of this.#groups) {
      if (!members.delete(key) || members.size > 0) continue;
      cache.clear();
      this.#groups.delete(name);
    }
  }
}
