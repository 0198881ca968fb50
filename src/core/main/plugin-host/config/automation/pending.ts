/*
 * Keeps a JSON file of the automations that still await a run, each with a revision that rises
 * with every new event. The public methods share one path: read the clock, take the lock, read the
 * file afresh, decide, and write the whole list back before the lock is released. No entries are
 * kept in memory, so instances in several processes see the same marks. A caller takes a token
 * from `mark` or `snapshot`, does its run, and hands that token to `acknowledge`. A busy lock or a
 * failing clock, read or write comes back as "unavailable" and is not thrown.
 */
import path from 'node:path';
import { isIdentifier } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  distinct,
  listOf,
  oneOf,
  shape,
  type Tested,
  wholeNumber,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { VersionedDocumentStore } from '../../../filesystem/durable/versioned-document-store.ts';
import { LOCK_STALE_MS, MAX_PENDING_BYTES, MAX_PLUGIN_CONFIG_AUTOMATION_PENDING } from './limits.ts';
import { type LockedAnswer, OwnerFileLock, readClock } from './owner-lock.ts';

export const PLUGIN_CONFIG_AUTOMATION_PENDING_FILENAME = 'plugin-config-automation-pending.json';

const VERSION = 1;
/**
 * A fixed locale keeps the order of the rows the same on machines with different settings.
 */
const { compare } = new Intl.Collator('en');

const isMark = shape({ installationId: isIdentifier, automationId: isIdentifier, revision: wholeNumber(1) });
export type ConfigAutomationPendingToken = Tested<typeof isMark>;

type Pair = Pick<ConfigAutomationPendingToken, 'installationId' | 'automationId'>;
/**
 * The separator keeps pairs apart that would otherwise join to the same text, such as `ab` with
 * `c` and `a` with `bc`.
 */
const pairKey = ({ installationId, automationId }: Pair): string => `${installationId}\0${automationId}`;

/**
 * Two entries for one pair make the whole file invalid, so the lookups below can rely on finding
 * at most one.
 */
const isState = shape({
  schemaVersion: oneOf(VERSION),
  entries: distinct(listOf(isMark, 0, MAX_PLUGIN_CONFIG_AUTOMATION_PENDING), pairKey),
});

export interface PluginConfigAutomationPendingOptions {
  /** The user-data directory. */
  readonly directory: string;
  /**
   * In milliseconds, a positive whole number; the constructor throws for anything else.
   */
  readonly lockStaleMs?: number | undefined;
  readonly clock?: (() => number) | undefined;
  readonly createId?: (() => string) | undefined;
}

type PendingAnswer =
  | { readonly state: 'pending'; readonly token: ConfigAutomationPendingToken }
  | { readonly state: 'unavailable' };

/**
 * One object serves all callers, so it is frozen.
 */
const UNAVAILABLE = Object.freeze({ state: 'unavailable' } as const);

/**
 * Remembers, for all processes and across restarts, that an automation still awaits a committed run. An event that
 * comes during a run raises the mark, so that the end of that run doesn't clear it.
 */
export class PluginConfigAutomationPending {
  readonly #clock: () => number;
  readonly #lock: OwnerFileLock;
  readonly #store: VersionedDocumentStore<Tested<typeof isState>>;

  constructor({ directory, lockStaleMs = LOCK_STALE_MS, clock, createId }: PluginConfigAutomationPendingOptions) {
    if (!Number.isSafeInteger(lockStaleMs) || lockStaleMs <= 0) throw new TypeError('invalid pending lock timeout');
    this.#clock = clock ?? Date.now;
    this.#lock = new OwnerFileLock({
      directory,
      name: '.plugin-config-automation-pending.lock',
      lockStaleMs,
      createId,
      nonceRefusal: 'invalid pending lock nonce',
    });
    this.#store = new VersionedDocumentStore({
      file: path.join(directory, PLUGIN_CONFIG_AUTOMATION_PENDING_FILENAME),
      maxBytes: MAX_PENDING_BYTES,
      mode: 0o600,
      schema: {
        version: VERSION,
        parse(text) {
          const state: unknown = JSON.parse(text);
          return isState(state) ? state : null;
        },
      },
    });
  }

  /**
   * Adds a mark with revision 1 or raises the one that is there. Reading and writing happen under
   * one lock, so two processes that mark at once can't both get the same revision.
   */
  mark(installationId: string, automationId: string): PendingAnswer {
    const pair = { installationId, automationId };
    if (!isIdentifier(installationId) || !isIdentifier(automationId)) return UNAVAILABLE;
    const answer = this.#locked((entries): PendingAnswer => {
      const others = entries.filter((entry) => pairKey(entry) !== pairKey(pair));
      const old = entries.find((entry) => pairKey(entry) === pairKey(pair));
      const revision = (old?.revision ?? 0) + 1;
      // Only a new pair needs room. With 1024 entries, a known automation can still be raised.
      const isFull = !old && entries.length >= MAX_PLUGIN_CONFIG_AUTOMATION_PENDING;
      if (isFull || !Number.isSafeInteger(revision)) return UNAVAILABLE;
      const token = Object.freeze({ ...pair, revision });
      // A failed write throws, which the lock turns into `ok: false`. A token is thus returned
      // only once its mark has been published.
      this.#write([...others, token]);
      return { state: 'pending', token };
    });
    return answer.ok ? answer.value : UNAVAILABLE;
  }

  /**
   * Reading takes the lock too. A busy lock gives "unavailable", which must not be mistaken for
   * "clear".
   */
  snapshot(installationId: string, automationId: string): PendingAnswer | { readonly state: 'clear' } {
    if (!isIdentifier(installationId) || !isIdentifier(automationId)) return UNAVAILABLE;
    const answer = this.#locked((entries) =>
      entries.find((entry) => pairKey(entry) === pairKey({ installationId, automationId })),
    );
    if (!answer.ok) return UNAVAILABLE;
    return answer.value ? { state: 'pending', token: Object.freeze({ ...answer.value }) } : { state: 'clear' };
  }

  /** Clears exactly this mark: "superseded" says that a newer event has raised it, or that it is gone. */
  acknowledge(token: ConfigAutomationPendingToken): 'cleared' | 'superseded' | 'unavailable' {
    if (!isMark(token)) return 'unavailable';
    const answer = this.#locked((entries) => {
      // The revision must match as well: a token with revision 1 leaves a mark alone that has
      // since been raised to 2.
      const isMeant = (entry: ConfigAutomationPendingToken): boolean =>
        pairKey(entry) === pairKey(token) && entry.revision === token.revision;
      if (!entries.some(isMeant)) return 'superseded';
      this.#write(entries.filter((entry) => !isMeant(entry)));
      return 'cleared';
    });
    return answer.ok ? answer.value : 'unavailable';
  }

  /**
   * Runs `decide` on the entries just read, while the lock is held. Whatever it throws ends as
   * `ok: false`.
   */
  #locked<Answer>(decide: (entries: readonly ConfigAutomationPendingToken[]) => Answer): LockedAnswer<Answer> {
    let now: number;
    // The clock is read before `run` is entered, whose own catch therefore can't cover it.
    try {
      now = readClock(this.#clock);
    } catch {
      return { ok: false };
    }
    return this.#lock.run(now, () => {
      const { status, value } = this.#store.read();
      // A missing file counts as an empty list. Any other status must stop here, or the next write
      // would replace a file that couldn't be understood.
      if (status !== 'current' && status !== 'absent') throw new Error('config automation marks are unreadable');
      return decide(value?.entries ?? []);
    });
  }

  /**
   * Call this only from inside `#locked`: it replaces the whole list, so a write without the lock
   * could drop another process's mark.
   */
  #write(entries: readonly ConfigAutomationPendingToken[]): void {
    const rows = entries
      .map(({ installationId, automationId, revision }) => ({ installationId, automationId, revision }))
      .toSorted((left, right) => compare(pairKey(left), pairKey(right)));
    const text = `${JSON.stringify({ schemaVersion: VERSION, entries: rows })}\n`;
    // Measured in bytes, as the store's limit is, and before publishing, so that no file is
    // written that would be too large to read back.
    if (Buffer.byteLength(text) > MAX_PENDING_BYTES) {
      throw new Error('config automation pending state exceeds its byte cap');
    }
    if (!this.#store.publishSync(text).ok) throw new Error('invalid config automation pending state');
  }
}
