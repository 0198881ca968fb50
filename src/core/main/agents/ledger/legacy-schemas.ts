/** Ledgers of earlier versions: each is the current form less what later versions added. */
import {
  TASK_LEDGER_RECORD_MEMBERS as CURRENT,
  validateEntry,
  type TaskLedgerRecord,
} from '#contracts/shared/ai-tasks/ledger/records.ts';
import { TASK_LEDGER_LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';
import { isLedgerTaskPresentation, LEDGER_TASK_MEMBERS } from '#contracts/shared/ai-tasks/ledger/tasks.ts';
import { validateAgentActionTaskBinding } from '#contracts/shared/ai-tasks/actions.ts';
import {
  validateAgentActionLedgerBinding,
  validateAgentActionReportCollection,
} from '#contracts/shared/ai-tasks/reports.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { distinct, having, listOf, oneOf, shape, wholeNumber, type AnyTest } from '#contracts/shared/records/shapes.ts';

/**
 * Serves versions 0 to 3, whose tasks have no presentation yet.
 */
const isFirstTask = having(shape(LEDGER_TASK_MEMBERS), validateAgentActionTaskBinding);
/**
 * Only version 4 needs this one: it adds the presentation to the bare task, but not yet the origin
 * and associations that the step to version 5 brings.
 */
const isTitledTask = having(
  shape({ ...LEDGER_TASK_MEMBERS, presentation: isLedgerTaskPresentation }),
  validateAgentActionTaskBinding,
);

/**
 * These are the checks of the current form itself, so a stricter one here also narrows which old
 * ledgers can still be migrated.
 */
const { task, events, attempts, contexts, effects, verifications, deliveries, recovery } = CURRENT;
const { measurements, metricSummary, metricRevision, actionState, actionReports, content } = CURRENT;

/**
 * The sets grow with the versions: `measured` is version 5, `acting` and `reporting` are the two
 * forms of version 6, and `keeping` is version 7. `work` has no task check, so versions 1 to 4
 * each put in their own.
 */
const work = { events, attempts, contexts, effects, verifications, deliveries };
const measured = { ...work, task, recovery, measurements, metricSummary, metricRevision };
const acting = { ...measured, actionState };
const reporting = { ...acting, actionReports };
const keeping = { ...reporting, content };

type ActingEntry = Pick<TaskLedgerRecord, 'task' | 'actionState'>;
const isBound = (entry: ActingEntry): boolean => validateAgentActionLedgerBinding(entry.task, entry.actionState);
/**
 * The reports are looked at only once the task and its action state are known to belong together.
 */
const hasReports = (entry: ActingEntry): boolean => isBound(entry) && validateAgentActionReportCollection(entry);

/** For a short time entries of the sixth version had no reports yet. */
const isTransitionalRecord = having(shape(acting), isBound);
const isSixthRecord = having(shape(reporting), hasReports);
/**
 * `validateEntry` is given the two members that version 7 lacks, with the same empty values that
 * the step from 7 to 8 adds.
 */
const isSeventhRecord = having(
  shape(keeping),
  (entry) => hasReports(entry) && validateEntry({ ...entry, session: null, reviews: [] }),
);
const isRecoverableRecord = shape({ ...work, task: isFirstTask, recovery });

/** The check of one entry, by its ledger's version. The first one had bare tasks. */
const RECORDS: readonly AnyTest[] = [
  isFirstTask,
  shape({ ...work, task: isFirstTask }),
  isRecoverableRecord,
  isRecoverableRecord,
  shape({ ...work, task: isTitledTask, recovery }),
  shape(measured),
  (value) => isSixthRecord(value) || isTransitionalRecord(value),
  isSeventhRecord,
];

/**
 * The version is the index into `RECORDS`, so one without a check, such as 8 or -1, answers false
 * instead of throwing.
 */
export function isLegacyRecord(value: unknown, version: number): boolean {
  return RECORDS[version]?.(value) === true;
}

/**
 * An entry of version 0 is the task itself, while later ones hold it under `task`. Anything else
 * gives undefined.
 */
function taskIdOf(entry: unknown): unknown {
  const named = isRecord(entry) && isRecord(entry['task']) ? entry['task'] : entry;
  return isRecord(named) ? named['id'] : undefined;
}

/**
 * Position and version must agree here as in `RECORDS`. Two entries with the same task id make the
 * whole envelope invalid, and version 0 still has its own names for the revision and the list.
 */
const ENVELOPES: readonly AnyTest[] = RECORDS.map((isEntry, version) => {
  const entries = distinct(listOf(isEntry, 0, TASK_LEDGER_LIMITS.tasks), taskIdOf);
  const revision = wholeNumber();
  const schemaVersion = oneOf(version);
  return version === 0
    ? shape({ schemaVersion, revision, tasks: entries })
    : shape({ schemaVersion, ledgerRevision: revision, records: entries });
});

/** Whether a value is a whole ledger of that earlier version. */
export function validateLegacyEnvelope(value: unknown, version: number): boolean {
  return ENVELOPES[version]?.(value) === true;
}
