/** Brings a ledger of an earlier version to the current form, one version at a time. */
import { createAgentActionLedgerState } from '#contracts/shared/ai-tasks/reports.ts';
import { TASK_LEDGER_SCHEMA_VERSION } from '#contracts/shared/ai-tasks/ledger/records.ts';
import { TaskLedgerError } from './errors.ts';
import { validateLegacyEnvelope } from './legacy-schemas.ts';

type Loose = Readonly<Record<string, unknown>>;
/**
 * A step needn't set the new `schemaVersion`, as `migrateLedger` does that after each one.
 */
type Step = (envelope: Loose) => Loose;

interface LegacyTask extends Loose {
  readonly kind: string;
  readonly updatedAt: string;
}

interface LegacyRecord extends Loose {
  readonly task: LegacyTask;
}

/** A step that changes each entry by itself. Every envelope was checked before its step. */
function eachRecord(change: (record: LegacyRecord) => Loose): Step {
  // The cast holds only because `migrateLedger` has checked the envelope for this version just
  // before. Members beside the records are carried over.
  return (envelope) => ({ ...envelope, records: (envelope['records'] as readonly LegacyRecord[]).map(change) });
}

/**
 * Copies both the entry and its task, so the value that was handed in stays unchanged. Added
 * members win over those of the same name.
 */
const taskWith = (record: LegacyRecord, added: Loose): Loose => ({ ...record, task: { ...record.task, ...added } });

/** By the version that each starts from. */
export const LEDGER_MIGRATIONS: readonly Step[] = Object.freeze([
  ({ revision, tasks }) => ({
    ledgerRevision: revision,
    records: (tasks as readonly LegacyTask[]).map((task) => ({
      task,
      events: [],
      attempts: [],
      contexts: [],
      effects: [],
      verifications: [],
      deliveries: [],
    })),
  }),
  eachRecord((record) => ({ ...record, recovery: { status: 'none', reason: null, observedAt: null } })),
  (envelope) => envelope,
  eachRecord((record) =>
    taskWith(record, { presentation: { title: null, source: null, updatedAt: record.task.updatedAt } }),
  ),
  eachRecord((record) => ({
    ...taskWith(record, { origin: null, associations: [] }),
    measurements: [],
    metricSummary: null,
    metricRevision: 0,
  })),
  eachRecord((record) => ({ ...record, actionState: createAgentActionLedgerState(record.task), actionReports: [] })),
  // Some entries of the sixth version still lack their reports.
  eachRecord((record) => ({ actionReports: [], ...record, content: [] })),
  (envelope) => ({ ...eachRecord((record) => ({ ...record, session: null, reviews: [] }))(envelope), workstreams: [] }),
] satisfies readonly Step[]);

export interface MigratedLedger {
  readonly value: unknown;
  /** Each step as "3->4". */
  readonly steps: readonly string[];
}

/**
 * Goes from the stored version up to the current one: with 8 as the current version, a ledger of
 * version 5 takes "5->6", "6->7" and "7->8". One that is already current, or newer, comes back
 * unchecked with no steps.
 */
export function migrateLedger(value: unknown, storedVersion: number): MigratedLedger {
  const steps: string[] = [];
  let current = value;
  for (let version = storedVersion; version < TASK_LEDGER_SCHEMA_VERSION; version += 1) {
    const next = version + 1;
    const step = LEDGER_MIGRATIONS[version];
    // Each round also proves what the step before it made. The result of the last step is not
    // checked here, so that is left to the caller.
    if (!step || !validateLegacyEnvelope(current, version)) {
      throw new TaskLedgerError(
        'ledger_migration_failed',
        `Task ledger migration ${version} -> ${next} is unavailable`,
      );
    }
    // The version must come after the spread, since most steps carry the old number along. Without
    // the new one, the next round's check would refuse the envelope.
    current = { ...step(current as Loose), schemaVersion: next };
    steps.push(`${version}->${next}`);
  }
  return { value: current, steps };
}
