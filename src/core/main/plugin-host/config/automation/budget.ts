/*
 * Limits automation runs with token buckets, one for each pair of installation and automation,
 * kept in a JSON file that processes share. Taking a token reads the file, credits the refills due
 * since the last one, and writes the result back under a lease before permission is given. Refills
 * are worked out from timestamps, so no timer runs. Trouble with the file closes the budget
 * instead of opening it.
 */
import path from 'node:path';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  distinct,
  having,
  listOf,
  shape,
  text,
  type Tested,
  wholeNumber,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { underJournalLease } from '../../../filesystem/durable/shared-journal.ts';
import { VersionedDocumentStore } from '../../../filesystem/durable/versioned-document-store.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import {
  MAX_BUDGET_FILE_BYTES,
  MAX_PLUGIN_CONFIG_AUTOMATION_BUCKETS,
  PLUGIN_CONFIG_AUTOMATION_BUDGET,
  type PluginConfigAutomationBudgetPolicy,
} from './limits.ts';

export const PLUGIN_CONFIG_AUTOMATION_BUDGET_FILENAME = 'plugin-config-automation-budget.json';

const VERSION = 1;
const MAX_BUCKET_ID_LENGTH = 260;
const MINUTE_MS = 60_000;
const { compare } = new Intl.Collator('en');

const isBucketId = having(text(1, MAX_BUCKET_ID_LENGTH), (id) => !id.includes('\0'));
/** `at`: up to when refills have been credited. */
const isBucket = shape({ id: isBucketId, tokens: wholeNumber(), at: wholeNumber() });
type Bucket = Tested<typeof isBucket>;
const isBuckets = distinct(listOf(isBucket, 0, MAX_PLUGIN_CONFIG_AUTOMATION_BUCKETS), ({ id }) => id);

export interface ConfigAutomationBudgetFile {
  readonly schemaVersion: number;
  readonly buckets: readonly Bucket[];
}

export interface ConfigAutomationBudgetStore {
  /** Undefined for a file that can't be read. */
  read(): unknown;
  /**
   * Has to throw when it fails, because a normal return lets the caller grant the token.
   */
  write(file: ConfigAutomationBudgetFile): void;
  /** Runs work while no other process reads or writes the file. */
  exclusively?<Answer>(work: () => Answer): Answer;
}

/**
 * Forgets everything with the process and needs no lease, as nobody else can reach it.
 */
function memoryStore(): ConfigAutomationBudgetStore {
  let stored: ConfigAutomationBudgetFile = { schemaVersion: VERSION, buckets: [] };
  return { read: () => stored, write: (file) => void (stored = file) };
}

/** How often each automation may change files. Once its file can't be read or written, nothing more is allowed. */
export class PluginConfigAutomationBudget {
  readonly policy: PluginConfigAutomationBudgetPolicy;
  readonly #store: ConfigAutomationBudgetStore;
  /**
   * Once false it stays so for the life of this object; a repaired file takes effect only with a
   * new one.
   */
  #isAvailable: boolean;

  constructor(
    store: ConfigAutomationBudgetStore = memoryStore(),
    policy: PluginConfigAutomationBudgetPolicy = PLUGIN_CONFIG_AUTOMATION_BUDGET,
  ) {
    this.#store = store;
    this.policy = policy;
    this.#isAvailable = this.#read() !== null;
  }

  /** Whether a token was there. It is spent durably before this answers. */
  take(installationId: string, automationId: string, now: number): boolean {
    const id = `${installationId}/${automationId}`;
    if (!this.#isAvailable || !wholeNumber()(now) || !isBucketId(id)) return false;
    // Called without its store as `this`, so an implementation must not depend on that.
    const { exclusively = (work: () => boolean) => work() } = this.#store;
    try {
      // Reading and writing share one lease; otherwise two processes could both spend the last
      // token.
      return exclusively(() => this.#take(id, now));
    } catch (error) {
      // Another process only holds the file for longer than usual.
      if (errorCode(error) !== 'EBUSY') this.#isAvailable = false;
      return false;
    }
  }

  #take(id: string, now: number): boolean {
    // Another process may have spent some since.
    const buckets = this.#read();
    if (!buckets) throw new Error('config automation budget is unreadable');
    const { bucketCapacity, refillMinutes } = this.policy;
    // An automation seen for the first time starts with a full bucket.
    const { tokens, at } = buckets.find((bucket) => bucket.id === id) ?? { tokens: bucketCapacity, at: now };
    const period = refillMinutes * MINUTE_MS;
    // Only whole periods count, and a clock that was set back gains nothing rather than taking
    // tokens away.
    const gainedSince = (since: number): number => Math.max(Math.floor((now - since) / period), 0);
    const gained = gainedSince(at);
    const left = Math.min(bucketCapacity, tokens + gained) - 1;
    let others = buckets.filter((bucket) => bucket.id !== id);
    if (others.length >= MAX_PLUGIN_CONFIG_AUTOMATION_BUCKETS) {
      // A full one is as good as none, and most are of plugins long gone.
      others = others.filter((bucket) => bucket.tokens + gainedSince(bucket.at) < bucketCapacity);
    }
    // Nothing is written on refusal, and no refill is lost by it, since the old timestamp still
    // stands. The second condition only meets automations that have no bucket yet.
    if (left < 0 || others.length >= MAX_PLUGIN_CONFIG_AUTOMATION_BUCKETS) return false;
    // The timestamp moves by whole periods, not to now, so a started period still counts. With a
    // capacity of 3 and 10 minutes a refill, an empty bucket from minute 0 gains 2 at minute 25,
    // keeps 1 after this run and is dated minute 20.
    const next = [...others, { id, tokens: left, at: at + gained * period }];
    this.#store.write({
      schemaVersion: VERSION,
      buckets: next.toSorted((one, other) => compare(one.id, other.id)),
    });
    return true;
  }

  #read(): readonly Bucket[] | null {
    const file = this.#store.read();
    if (!isRecord(file) || file['schemaVersion'] !== VERSION) return null;
    const { buckets } = file;
    // More tokens than the policy allows make the file invalid, so lowering the capacity can close
    // the budget over a file written before.
    return isBuckets(buckets) && buckets.every(({ tokens }) => tokens <= this.policy.bucketCapacity) ? buckets : null;
  }
}

export function createPluginConfigAutomationBudgetStore(directory: string): ConfigAutomationBudgetStore {
  const file = path.join(directory, PLUGIN_CONFIG_AUTOMATION_BUDGET_FILENAME);
  const store = new VersionedDocumentStore<unknown>({
    file,
    maxBytes: MAX_BUDGET_FILE_BYTES,
    mode: 0o600,
    // The budget itself looks at the version.
    schema: { version: VERSION, storedVersion: () => VERSION, parse: (stored) => JSON.parse(stored) as unknown },
  });
  // Cleared by a bad read or a failed write and never set again, so a file that couldn't be
  // understood isn't overwritten.
  let isWritable = true;
  return {
    exclusively: (work) => underJournalLease([file], work),
    read() {
      const { status, value } = store.read();
      // A missing file is an ordinary first start, unlike one that exists but can't be read.
      if (status === 'absent') return { schemaVersion: VERSION, buckets: [] };
      if (status !== 'current') isWritable = false;
      return value ?? undefined;
    },
    write(next) {
      if (isWritable) isWritable = store.publishSync(`${JSON.stringify(next, null, 2)}\n`).ok;
      // The budget catches this, answers false and closes itself.
      if (!isWritable) throw new Error('config automation budget is not writable');
    },
  };
}
