import { fileError } from '../file-errors.ts';
import type { DocumentRefusalCode, DocumentSnapshot, VersionedDocumentOptions } from './document-contract.ts';
import { type FileLeaseOptions, holdCrossProcessFilesSync } from './file-lease.ts';
import { VersionedDocumentStore } from './versioned-document-store.ts';

export interface SharedJournalOptions<Value> extends Omit<VersionedDocumentOptions<Value>, 'setsDamagedAside'> {
  /** The journal while there is no file. */
  readonly empty: Value;
  /** The text that `schema.parse` reads; `JSON.stringify` unless given. */
  readonly serialize?: (value: Value) => string;
}

/**
 * Runs short synchronous work while no other process changes these files; for journals that are no single document.
 * Read them inside the work: what was read before may be out of date.
 */
export function underJournalLease<Answer>(
  files: readonly string[],
  work: () => Answer,
  options?: FileLeaseOptions,
): Answer {
  const lease = holdCrossProcessFilesSync(files, options);
  try {
    return work();
  } finally {
    lease.release();
  }
}

/**
 * A small journal that all processes of one profile change. It keeps nothing in memory, so no write can drop another
 * process's rows. Give an unfinished row its instance with `ApplicationInstances.claim`, and recover only what
 * `abandoned` answers inside a `change`.
 *
 * A file that is damaged or newer is never written over: reads and changes throw an error whose `code` is a
 * `DocumentRefusalCode`. "EBUSY" says that the lease was not to be had.
 */
export class SharedJournal<Value> {
  readonly #options: SharedJournalOptions<Value>;
  readonly #store: VersionedDocumentStore<Value>;

  constructor(options: SharedJournalOptions<Value>) {
    this.#options = options;
    this.#store = new VersionedDocumentStore(options);
  }

  /** For looking only. A decision that leads to a write belongs inside `change`. */
  read(): Value {
    return this.#valueOf(this.#store.read());
  }

  /**
   * Takes the lease, reads anew, and durably writes what `decide` answers, which is also the answer. `decide` changes
   * its own rows alone, in a copy; when it throws or answers the very value it got, nothing is written.
   */
  change(decide: (current: Value) => Value): Value {
    const { file, lease, serialize = JSON.stringify } = this.#options;
    const changeNow = (): Value => {
      const snapshot = this.#store.readUnderLease();
      const current = this.#valueOf(snapshot);
      const next = decide(current);
      if (next === current) return current;
      const result = this.#store.publishOverSync(snapshot, serialize(next));
      if (!result.ok) throw this.#refusal(result.code);
      return next;
    };
    return underJournalLease([file], changeNow, lease);
  }

  #valueOf({ status, value }: DocumentSnapshot<Value>): Value {
    if (status === 'current') return value;
    if (status === 'absent') return this.#options.empty;
    throw this.#refusal(status === 'future' ? 'document_future_schema' : 'document_unreadable');
  }

  #refusal(code: DocumentRefusalCode): Error {
    return fileError(code, `${code}: ${this.#options.file}`);
  }
}
