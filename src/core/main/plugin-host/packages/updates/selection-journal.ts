import { renameSync } from 'node:fs';
import {
  isPluginSelectionEntry,
  PLUGIN_SELECTION_JOURNAL_FORMAT,
  PLUGIN_SELECTION_JOURNAL_LIMITS,
  type PluginSelectionRecord,
} from '#contracts/plugin-api/services/selection-records.ts';
import { isRecord, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { PluginSelectionAnswer, PluginSelections } from '#contracts/shared/channels/plugins/updates.ts';
import type { DocumentSnapshot } from '../../../filesystem/durable/document-contract.ts';
import { type FileLeaseOptions, withCrossProcessFileLease } from '../../../filesystem/durable/file-lease.ts';
import { VersionedDocumentStore } from '../../../filesystem/durable/versioned-document-store.ts';
import { watchJournal } from '../../../filesystem/watch/journal-watch.ts';
import { taggedFormatVersion } from './format-tag.ts';
import { MAX_SELECTION_JOURNAL_BYTES } from './limits.ts';

export interface PluginSelectionJournalOptions {
  readonly file: string;
  readonly lease?: FileLeaseOptions;
  /** Told of every record that this store committed, or saw another change. */
  readonly changed?: (key: string, record: PluginSelectionRecord) => void;
  readonly now?: () => number;
}

interface QueuedCommit extends Omit<PromiseWithResolvers<PluginSelectionAnswer>, 'promise'> {
  readonly key: string;
  readonly baseRevision: number | null;
  readonly next: PluginSelectionRecord;
}

type Entries = Record<string, PluginSelectionRecord>;

const unreadable = (): Error => new Error('plugin_selection_journal_unreadable');

/**
 * Which provider answers each requirement, for all windows and instances of a profile. A record is replaced only over
 * the revision that its writer last saw; whoever loses gets the winner's.
 */
export class PluginSelectionJournalStore {
  static readonly FILENAME = 'plugin-selection-journal.json';

  readonly #options: PluginSelectionJournalOptions;
  readonly #document: VersionedDocumentStore<Entries>;
  /** What differs from this copy was written by another process. */
  #known: PluginSelections = {};
  #tail: Promise<unknown> = Promise.resolve();
  /** The commits that will share the next write. */
  #group: QueuedCommit[] | null = null;

  constructor(options: PluginSelectionJournalOptions) {
    this.#options = options;
    this.#document = new VersionedDocumentStore({
      file: options.file,
      maxBytes: MAX_SELECTION_JOURNAL_BYTES,
      mode: 0o600,
      schema: { version: 1, storedVersion: taggedFormatVersion('plugin-selection-journal'), parse: parseEntries },
    });
  }

  /** What it finds changed it announces: one window's read must not hide a change from the others. */
  read(): PluginSelections {
    const entries = Object.freeze(this.#documentOf(this.#document.read()));
    this.#adopt(entries);
    return entries;
  }

  /** `baseRevision` is null for a record that is thought to be new. */
  commit(key: string, baseRevision: number | null, next: unknown): Promise<PluginSelectionAnswer> {
    if (!isPluginSelectionEntry(key, next)) return Promise.reject(new Error('plugin_selection_record_invalid'));
    const { promise, resolve, reject } = Promise.withResolvers<PluginSelectionAnswer>();
    (this.#group ??= this.#openGroup()).push({ key, baseRevision, next, resolve, reject });
    return promise;
  }

  /** Removes each record that is still at the given revision, and answers how many those were. */
  transfer(drop: readonly { readonly key: string; readonly revision: number }[]): Promise<number> {
    return this.#inTurn(() =>
      this.#rewrite((entries) => {
        const dropped = drop.filter(({ key, revision }) => entries[key]?.selectionRevision === revision);
        const keys = new Set(dropped.map(({ key }) => key));
        for (const key of keys) delete entries[key];
        return { hasChanged: keys.size > 0, answer: keys.size };
      }),
    );
  }

  /** Announces what other instances commit. */
  watchForeign(): { dispose(): void } {
    let isDisposed = false;
    const watching = watchJournal(this.#options.file, () => {
      // In turn, so that a write of our own that is on its way doesn't look undone.
      this.#inTurn(() => isDisposed || this.read()).catch(() => undefined);
    });
    return {
      dispose() {
        isDisposed = true;
        watching.dispose();
      },
    };
  }

  #openGroup(): QueuedCommit[] {
    const group: QueuedCommit[] = [];
    this.#inTurn(() => {
      this.#group = null;
      return this.#commitGroup(group);
    }).catch((error: unknown) => group.forEach(({ reject }) => reject(error)));
    return group;
  }

  async #commitGroup(group: readonly QueuedCommit[]): Promise<void> {
    const answers = await this.#rewrite((entries) => {
      const answer = group.map(({ key, baseRevision, next }): PluginSelectionAnswer => {
        const stored = entries[key] ?? null;
        const isRefused = stored
          ? stored.selectionRevision !== baseRevision || next.selectionRevision <= stored.selectionRevision
          : baseRevision !== null || Object.keys(entries).length >= PLUGIN_SELECTION_JOURNAL_LIMITS.entries;
        if (!isRefused) entries[key] = next;
        return Object.freeze(isRefused ? { ok: false, record: stored } : { ok: true, record: next });
      });
      return { hasChanged: answer.some(({ ok }) => ok), answer };
    });
    for (const [index, { key, next, resolve, reject }] of group.entries()) {
      try {
        if (answers[index]!.ok) this.#options.changed?.(key, next);
        resolve(answers[index]!);
      } catch (error) {
        reject(error);
      }
    }
  }

  /** One lease, one read and at most one write. */
  #rewrite<Answer>(decide: (entries: Entries) => { hasChanged: boolean; answer: Answer }): Promise<Answer> {
    const { file, lease } = this.#options;
    const rewrite = async (): Promise<Answer> => {
      const entries = this.#documentOf(this.#document.readUnderLease());
      this.#adopt({ ...entries });
      const { hasChanged, answer } = decide(entries);
      if (!hasChanged) return answer;
      const text = `${JSON.stringify({ format: PLUGIN_SELECTION_JOURNAL_FORMAT, entries })}\n`;
      if (!(await this.#document.replaceUnderLease(() => text))?.ok) throw unreadable();
      this.#known = entries;
      return answer;
    };
    return withCrossProcessFileLease(file, rewrite, lease);
  }

  #inTurn<Answer>(work: () => Answer | Promise<Answer>): Promise<Answer> {
    const turn = this.#tail.then(work);
    this.#tail = turn.catch(() => undefined);
    return turn;
  }

  #adopt(entries: PluginSelections): void {
    const previous = this.#known;
    this.#known = entries;
    for (const [key, record] of Object.entries(entries)) {
      if (JSON.stringify(record) !== JSON.stringify(previous[key])) this.#options.changed?.(key, record);
    }
  }

  #documentOf({ status, value }: DocumentSnapshot<Entries>): Entries {
    if (status === 'future') throw unreadable();
    if (status === 'damaged') this.#setAside();
    return { ...value };
  }

  #setAside(): void {
    const { file, now = Date.now } = this.#options;
    try {
      renameSync(file, `${file}.corrupt-${now()}`);
    } catch {
      // It stays, and refuses every write.
    }
  }
}

function parseEntries(text: string): Entries | null {
  const { format, entries } = membersOf(JSON.parse(text));
  if (format !== PLUGIN_SELECTION_JOURNAL_FORMAT || !isRecord(entries)) return null;
  const rows = Object.entries(entries);
  if (rows.length > PLUGIN_SELECTION_JOURNAL_LIMITS.entries) return null;
  return rows.every(([key, record]) => isPluginSelectionEntry(key, record)) ? (entries as Entries) : null;
}
