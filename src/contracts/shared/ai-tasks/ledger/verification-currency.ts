/** Whether what a verification says of a task still holds. Anything that the task did since makes it void. */
import { canonicalJson2 } from '../../json/canonical.ts';
import { sha256Hex } from '../../json/sha256.ts';
import { isRecord } from '../../records/members.ts';
import {
  validateEffectRecord,
  validateVerificationReport,
  type EffectRecord,
  type VerificationReport,
} from './attempts.ts';

/** Null for effects that are malformed, or of which two have one id. */
export function verificationEffectDigest(
  effects: readonly unknown[],
  taskId: string,
  attemptId: string,
): string | null {
  // All effects are checked before any is filtered out, so a malformed one of another task also
  // leads to null.
  if (!effects.every(validateEffectRecord)) return null;
  // Deliveries are left out, so delivering the work does not alter the digest. Sorting by id makes
  // the digest independent of the order in which effects were recorded, and toSorted leaves the
  // caller's list as it was.
  const own = (effects as readonly EffectRecord[])
    .filter((effect) => effect.taskId === taskId && effect.attemptId === attemptId && effect.kind !== 'delivery')
    .toSorted((left, right) => left.id.localeCompare(right.id));
  // The ids a, b, a give a set of 2 against a list of 3, hence null. Only this attempt's effects
  // are compared. Without any effects the digest is that of an empty list, not null.
  if (new Set(own.map(({ id }) => id)).size < own.length) return null;
  return `sha256:${sha256Hex(canonicalJson2(own))}`;
}

export type VerificationReason =
  | 'verification_missing'
  | 'verification_report_legacy'
  | 'verification_report_invalid'
  | 'verification_attempt_stale'
  | 'verification_task_stale'
  | 'verification_effects_stale'
  | 'verification_current';

export interface VerificationVerdict {
  readonly current: boolean;
  readonly reasonCode: VerificationReason;
  /** Also one that no longer holds. */
  readonly report: unknown;
}

export interface VerifiedTask {
  readonly id: string;
  readonly generation: number;
  readonly revision: number;
  readonly state: string;
}

export function inspectTaskCenterVerification(
  report: unknown,
  {
    task,
    effects,
    attempt,
  }: {
    readonly task: VerifiedTask;
    readonly effects: readonly unknown[];
    /** The task's latest. */
    readonly attempt: { readonly id: string } | undefined;
  },
): VerificationVerdict {
  // A missing report is always handed back as null, even when it came as undefined.
  if (report === null || report === undefined) {
    return { current: false, reasonCode: 'verification_missing', report: null };
  }
  // The report is returned with whatever reason is found, so a caller can still show one that is
  // void.
  const reasonCode = reasonOf(report, task, effects, attempt?.id);
  return { current: reasonCode === 'verification_current', reasonCode, report };
}

function reasonOf(
  report: unknown,
  task: VerifiedTask,
  effects: readonly unknown[],
  attemptId: string | undefined,
): VerificationReason {
  // The checks run in order and the first that fails names the reason. A value that is no record
  // at all counts as legacy too.
  if (!isRecord(report) || report['schemaVersion'] !== 2) return 'verification_report_legacy';
  if (!validateVerificationReport(report)) return 'verification_report_invalid';
  // A task without an attempt has nothing that a report could be current for.
  if (attemptId === undefined || report.attemptId !== attemptId) return 'verification_attempt_stale';
  if (!isOfTask(report, task)) return 'verification_task_stale';
  const digest = verificationEffectDigest(effects, task.id, attemptId);
  return digest === report.effectDigest ? 'verification_current' : 'verification_effects_stale';
}

/** The change that brings the report into the ledger also moves the task by one revision. */
function isOfTask(report: VerificationReport, task: VerifiedTask): boolean {
  // A report made at revision 4 holds while the task is at 5, the step that stored it. At revision
  // 6 something else has happened and it is stale. The state must still be the one the report
  // decided on.
  return (
    report.taskId === task.id &&
    report.taskGeneration === task.generation &&
    report.taskRevision === task.revision - 1 &&
    report.summary.decision === task.state
  );
}
