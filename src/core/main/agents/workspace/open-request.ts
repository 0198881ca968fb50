/*
 * Judges a request for a lease before anything is made for it. The value is taken as unknown and
 * checked field by field, and the first problem is the answer; null means that the request can be
 * used with its declared type. Rules that join several fields come last, once each field is known
 * to be sound. baseCommitOf is for the time after that: it relies on a base revision that has
 * passed.
 */
import { changePatternIssue } from '#contracts/shared/ai-tasks/changes/patterns.ts';
import { agentChangePolicyIssue } from '#contracts/shared/ai-tasks/changes/policy.ts';
import { AGENT_WORKSPACE_LEASE_MODES } from '#contracts/shared/ai-tasks/leases.ts';
import { isAgentSourceId } from '#contracts/shared/ai-tasks/values.ts';
import { hasOnlyKeys, isRecord } from '#contracts/shared/records/members.ts';
import type { LeaseOutcome } from './contract.ts';
import { MAX_READ_SCOPE } from './limits.ts';

const KEYS = ['taskId', 'attemptId', 'mode', 'baseRevision', 'readScope', 'writePolicy', 'automation'];
/**
 * A full commit id in lower case, of 40 digits for SHA-1 or 64 for SHA-256. A branch or a short id
 * is refused, since it could come to name another commit.
 */
const BASE_REVISION = /^git:(?:[0-9a-f]{40}|[0-9a-f]{64})$/;

/** The commit that a base revision names. */
export function baseCommitOf(baseRevision: string): string {
  // Cuts off the first four characters without looking at them, so it must be given a checked
  // revision.
  return baseRevision.slice('git:'.length);
}

/** Why no lease can be opened for a request, or null. */
export function agentWorkspaceOpenIssue(value: unknown): LeaseOutcome | null {
  if (!isRecord(value)) return invalid('the request is not a record');
  if (!hasOnlyKeys(value, KEYS)) return invalid('the request carries an unknown field');
  // A missing write policy and one of null are the same from here on.
  const { taskId, attemptId, mode, baseRevision, automation, readScope, writePolicy = null } = value;
  if (!isAgentSourceId(taskId)) return invalid('the task id');
  if (!isAgentSourceId(attemptId)) return invalid('the attempt id');
  if (!AGENT_WORKSPACE_LEASE_MODES.some((known) => known === mode)) {
    return { code: 'workspace_mode_unknown', detail: 'the mode is not a lease mode' };
  }
  if (typeof baseRevision !== 'string' || !BASE_REVISION.test(baseRevision)) {
    return invalid('the base revision is not a full commit id');
  }
  if (typeof automation !== 'boolean') return invalid('automation must be declared');
  // The scope may be left out, but an empty list is refused: it would allow no file at all. 256
  // patterns still pass, 257 do not.
  if (readScope !== undefined) {
    if (!Array.isArray(readScope) || readScope.length === 0 || readScope.length > MAX_READ_SCOPE) {
      return invalid('the read scope');
    }
    for (const pattern of readScope as readonly unknown[]) {
      const issue = changePatternIssue(pattern);
      if (issue !== null) return invalid(`read scope: ${issue}`);
    }
  }
  // Settled before the policy is checked, so a read-only request with any policy is refused for
  // its mode, not for a flaw in that policy.
  if (mode === 'read-only') {
    return writePolicy === null
      ? null
      : { code: 'workspace_mode_read_only', detail: 'a read-only lease has no write policy' };
  }
  const issue = agentChangePolicyIssue(writePolicy);
  if (issue !== null) return invalid(`write policy: ${issue}`);
  return mode === 'direct' && automation
    ? { code: 'workspace_mode_not_enforceable', detail: 'automation always uses an isolated lease' }
    : null;
}

function invalid(detail: string): LeaseOutcome {
  return { code: 'workspace_request_invalid', detail };
}
