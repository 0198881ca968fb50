/*
 * Builds the frozen answers that callers of the route get from an attempt's record. Success and
 * failure both embed the same view, which is a selection of the record and leaves out members such
 * as the process and the runtime. The helpers for common failures go through containedFailure, so
 * the shape stays the same.
 */
import { changeNeedsVisibleReview } from '../review/change-review.ts';
import type { ContainedAgentView, ContainedAnswer, ContainedAttemptRecord, ContainedRunOutput } from './contract.ts';

export function containedAgentView(record: ContainedAttemptRecord): ContainedAgentView {
  const { attemptId, state, outcome, changeSet, rejected, verifications, recovery } = record;
  // A record without a change set passes its null on as the review. Sizes and digests are null on
  // a side where the file doesn't exist, so a deletion has no size.
  const review = changeSet && {
    changeSetDigest: changeSet.digest,
    entries: changeSet.entries.map((entry) => ({
      kind: entry.kind,
      path: entry.path,
      from: entry.from ?? null,
      content: entry.content,
      size: entry.after?.size ?? null,
      beforeDigest: entry.before?.digest ?? null,
      afterDigest: entry.after?.digest ?? null,
      modeChanged: entry.modeChanged,
      visibleReview: changeNeedsVisibleReview(entry),
    })),
  };
  // Verifications that have no result yet are left out, so the view may list fewer than the record
  // does.
  return Object.freeze({
    attemptId,
    state,
    code: outcome?.code ?? null,
    detail: outcome?.detail ?? null,
    review,
    rejected: rejected && { code: rejected.code, items: rejected.items, count: rejected.count },
    verifications: verifications.flatMap(({ result }) => (result ? [result] : [])),
    recovery: recovery?.allowed ?? null,
  });
}

export function containedSuccess(record: ContainedAttemptRecord, output?: ContainedRunOutput): ContainedAnswer {
  // Without an output the member is absent, not present as undefined.
  return Object.freeze({ ok: true, view: containedAgentView(record), ...(output && { output }) });
}

/**
 * The view is added only when a record is at hand, so a failure for an unknown attempt has none.
 */
export function containedFailure(code: string, detail: string, record?: ContainedAttemptRecord): ContainedAnswer {
  return Object.freeze({ ok: false, code, detail, ...(record && { view: containedAgentView(record) }) });
}

/**
 * One frozen answer can be shared, since it holds nothing of a particular attempt.
 */
export const NO_SUCH_ATTEMPT = containedFailure('agent_attempt_unknown', 'no such attempt');

export function wrongAttemptState(record: ContainedAttemptRecord): ContainedAnswer {
  return containedFailure('agent_attempt_state', `the attempt is ${record.state}`, record);
}

export function snapshotGone(record: ContainedAttemptRecord): ContainedAnswer {
  return containedFailure('workspace_snapshot_failed', 'the snapshot generation is gone', record);
}
