/** A person's word on an update under watch, and the way back to the packages that it replaced. */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { isWholeNumber } from '#contracts/shared/records/members.ts';
import { PLUGIN_UPDATE_HEALTH_LIMITS } from '../limits.ts';
import { isTime, refusal, type UpdateRefusal } from './basics.ts';
import {
  changed,
  type HealthDecision,
  type HealthWindow,
  PLUGIN_UPDATE_HEALTH_DECISIONS,
  pluginUpdateHealthIssue,
  type RetainedPackage,
} from './health.ts';

/**
 * Both answers are used by more than one function here, so a caller sees the same code whether it
 * decides or plans.
 */
const UNREADABLE = refusal('update_health_unreadable', { reason: 'the health window cannot be read' });
const NO_OLD_SET = refusal('update_old_set_missing', { reason: 'there is no old set to return to' });

/**
 * Applies a person's answer to a health window. On success the result carries the window with the
 * answer in it, made by changed; storing it is left to the caller.
 */
export function decidePluginUpdateHealth(
  window: HealthWindow,
  decision: HealthDecision,
): { readonly ok: true; readonly action: 'close' | 'roll-back'; readonly window: HealthWindow } | UpdateRefusal {
  if (pluginUpdateHealthIssue(window)) return UNREADABLE;
  if (!PLUGIN_UPDATE_HEALTH_DECISIONS.includes(decision)) {
    return refusal('update_health_decision_invalid', { reason: 'a decision is accept, keep or rollback' });
  }
  const { state } = window;
  // These three states still take an answer. In any other, such as 'accepted', the matter is
  // settled and a second answer is refused.
  if (state !== 'pending' && state !== 'health-unverified' && state !== 'failed') {
    return refusal('update_health_settled', { state });
  }
  // 'accept' and 'keep' both close the window as accepted; the stored decision still tells them
  // apart.
  if (decision !== 'rollback') {
    return Object.freeze({ ok: true, action: 'close', window: changed(window, { state: 'accepted', decision }) });
  }
  // From here on the answer is 'rollback', which needs packages to return to and data that the old
  // ones can still use.
  if (window.retained.length === 0) return NO_OLD_SET;
  if (window.migrated) return refusal('update_rollback_data_moved', { reason: 'the old data cannot be carried back' });
  // Only the decision is recorded. The state is left as it was, because the rollback has yet to
  // happen.
  return Object.freeze({ ok: true, action: 'roll-back', window: changed(window, { decision }) });
}

/** Whether the package's next update waits for a person, and whether the replaced packages must stay on disk. */
export function pluginUpdateHealthHolds(window: unknown): {
  readonly nextUpdate: boolean;
  readonly rollbackSet: boolean;
} {
  // Anything but a plain object is read as an empty window, which holds nothing.
  const { state, decision } = isPlainRecord(window) ? window : {};
  // A failed or unverified window waits until some decision is recorded. A pending one keeps the
  // replaced packages whatever the decision is, but doesn't make the next update wait.
  const isUnanswered = !decision && (state === 'health-unverified' || state === 'failed');
  return { nextUpdate: isUnanswered, rollbackSet: isUnanswered || state === 'pending' };
}

/**
 * The next revision after the last published one: 41 gives 42, and with none given the first is 1.
 */
export function mintPluginUpdateRevision(last = 0): { readonly ok: true; readonly revision: number } | UpdateRefusal {
  if (!isWholeNumber(last)) {
    return refusal('update_revision_invalid', { reason: 'the last published revision is not a revision' });
  }
  // Checked again after the addition, because the sum can leave the range that isWholeNumber
  // accepts even when last was within it.
  if (!isWholeNumber(last + 1)) return refusal('update_revision_exhausted', { last });
  return Object.freeze({ ok: true, revision: last + 1 });
}

export interface RollbackPlan {
  readonly ok: true;
  readonly opId: string;
  readonly revision: number;
  readonly startedAt: number;
  readonly deadlineAt: number;
  readonly retained: readonly RetainedPackage[];
  /** Installation ids. */
  readonly members: readonly string[];
}

/**
 * Turns a health window into a rollback with its own revision and deadline. State, decision and
 * migrated are not looked at here; decidePluginUpdateHealth is where they are tested.
 */
export function planPluginUpdateRollback(input: {
  readonly window: HealthWindow;
  readonly now: number;
  readonly lastRevision?: number;
}): RollbackPlan | UpdateRefusal {
  const { window, now, lastRevision } = input;
  if (pluginUpdateHealthIssue(window)) return UNREADABLE;
  if (!isTime(now)) return refusal('update_health_invalid', { reason: 'a rollback starts at a time' });
  if (window.retained.length === 0) return NO_OLD_SET;
  const minted = mintPluginUpdateRevision(lastRevision);
  if (!minted.ok) return minted;
  // The rollback is published as something newer, not as a return to an old number. For a window
  // at revision 7, a last revision of 7 gives 8 and passes; 6 gives 7 and is refused.
  if (minted.revision <= window.revision) {
    return refusal('update_revision_invalid', { reason: 'a rollback revision must be newer than the one it undoes' });
  }
  return Object.freeze({
    ok: true,
    opId: window.opId,
    revision: minted.revision,
    startedAt: now,
    deadlineAt: now + PLUGIN_UPDATE_HEALTH_LIMITS.rollbackGraceMs,
    retained: window.retained,
    members: window.members.map(({ installationId }) => installationId),
  });
}

export interface RollbackOutcome {
  readonly state: 'rolled-back' | 'active-degraded' | 'pending';
  readonly code: string | null;
}

/**
 * Judges a rollback record, which may be any value, by its deadline and by whether the old set is
 * back.
 */
export function settlePluginUpdateRollback(
  rollback: unknown,
  { now, restored }: { readonly now?: number; readonly restored?: boolean },
): RollbackOutcome {
  const { deadlineAt } = isPlainRecord(rollback) ? rollback : {};
  if (!isTime(deadlineAt)) return { state: 'active-degraded', code: 'update_health_unreadable' };
  // Comes before the look at restored, so a restore that is seen after the deadline still counts
  // as degraded. At the deadline itself it is in time; without a valid now the deadline is not
  // applied.
  if (isTime(now) && now > deadlineAt) return { state: 'active-degraded', code: 'rollback_deadline_exceeded' };
  // Undefined means that the result isn't known yet, while false is a rollback that failed.
  if (restored === undefined) return { state: 'pending', code: null };
  return restored ? { state: 'rolled-back', code: null } : { state: 'active-degraded', code: 'rollback_failed' };
}
