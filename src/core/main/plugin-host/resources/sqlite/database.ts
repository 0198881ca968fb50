import { mkdirSync, mkdtempSync } from 'node:fs';
import path from 'node:path';
import {
  SQLITE_LIMITS,
  type SqliteInit,
  sqliteLogOf,
  type SqliteWorkerRequest,
} from '#contracts/plugin-api/resources/host-requests.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { Shell, UtilityProcess } from '#contracts/shared/shell/index.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { PluginHolderRefusal } from '../errors.ts';
import { removeQuietly } from '../spool/directories.ts';

export class SqliteEffectError extends PluginHolderRefusal {
  override readonly name = 'SqliteEffectError';

  constructor(code: string) {
    super(code, code);
  }
}

export interface SqliteProcessPorts {
  readonly fork: Shell['fork'];
  /** The built program. */
  readonly script: string;
  /** A private folder that is swept after a crash. */
  readonly stagingRoot: string;
  readonly clock: Clock;
}

interface Pending extends PromiseWithResolvers<unknown> {
  readonly uncertain: boolean;
}

const HEAP_MIB = 64;
/** The engine only clears up beside the file then. */
const CLOSING_MS = 2000;

/** Whether a request that was cut off may have changed the file all the same. */
export function mayCommit({ operation, action, readOnly, forceReadOnly }: SqliteWorkerRequest): boolean {
  if (operation === 'query') return !readOnly && !forceReadOnly;
  return operation === 'transaction' || (operation === 'transactionControl' && action === 'commit');
}

/** One database in a process of its own. The engine can't be interrupted, so a deadline or a cancel ends the process. */
export class HeldDatabase {
  readonly file: string;
  /** The one other place that the process may write. */
  readonly staging: string;
  /** The process and its staging folder are gone. */
  readonly ended: Promise<void>;
  readonly #process: UtilityProcess;
  readonly #clock: Clock;
  readonly #pending = new Map<unknown, Pending>();
  #sequence = 0;
  #stopped = false;

  constructor({ fork, script, stagingRoot, clock }: SqliteProcessPorts, init: SqliteInit) {
    mkdirSync(stagingRoot, { recursive: true, mode: 0o700 });
    this.file = init.file;
    this.staging = mkdtempSync(path.join(stagingRoot, 'sqlite-'));
    this.#clock = clock;
    const paths = [init.file, this.staging];
    this.#process = fork(script, {
      serviceName: 'vorn-sqlite',
      readable: [...paths, sqliteLogOf(init.file)],
      writable: paths,
      maxHeapMiB: HEAP_MIB,
    });
    this.#process.on('message', (message) => {
      const { id, ok, value, code } = membersOf(message);
      if (ok === true) this.#pending.get(id)?.resolve(value);
      else
        this.#pending.get(id)?.reject(new SqliteEffectError(typeof code === 'string' ? code : 'sqlite_query_failed'));
    });
    this.ended = new Promise<unknown>((exited) => void this.#process.on('exit', exited)).then(() => {
      this.stop('sqlite_worker_failed');
      removeQuietly(this.staging);
    });
    this.#post({ type: 'init', ...init });
  }

  get stopped(): boolean {
    return this.#stopped;
  }

  async request(request: SqliteWorkerRequest, signal: AbortSignal): Promise<unknown> {
    if (signal.aborted) this.stop('sqlite_cancelled');
    if (this.#stopped) throw new SqliteEffectError(signal.aborted ? 'sqlite_cancelled' : 'sqlite_worker_failed');
    const id = ++this.#sequence;
    const pending = { ...Promise.withResolvers<unknown>(), uncertain: mayCommit(request) };
    const cancel = (): void => this.stop('sqlite_cancelled');
    const cancelTimer = this.#clock.after(SQLITE_LIMITS.timeoutMs, () => this.stop('sqlite_deadline'));
    this.#pending.set(id, pending);
    signal.addEventListener('abort', cancel);
    this.#post({ id, request });
    return pending.promise.finally(() => {
      this.#pending.delete(id);
      cancelTimer();
      signal.removeEventListener('abort', cancel);
    });
  }

  stop(reason: string): void {
    if (this.#stopped) return;
    this.#stopped = true;
    for (const { reject, uncertain } of this.#pending.values()) {
      reject(new SqliteEffectError(uncertain ? 'sqlite_commit_outcome_unknown' : reason));
    }
    this.#process.kill();
  }

  /** Lets the engine take away what it keeps beside the file. One that is at work is ended at once. */
  async close(): Promise<void> {
    if (!this.#stopped && this.#pending.size === 0) {
      this.#stopped = true;
      const closed = Promise.withResolvers<unknown>();
      this.#pending.set(++this.#sequence, { ...closed, uncertain: false });
      this.#post({ id: this.#sequence, request: { connId: 'close', operation: 'close', readOnly: true } });
      const cancelTimer = this.#clock.after(CLOSING_MS, () => closed.resolve(null));
      await Promise.race([closed.promise.catch(() => undefined), this.ended]);
      cancelTimer();
      this.#process.kill();
    }
    this.stop('sqlite_closed');
    await this.ended;
  }

  #post(message: object): void {
    try {
      this.#process.postMessage(message);
    } catch {
      this.stop('sqlite_worker_failed');
    }
  }
}
