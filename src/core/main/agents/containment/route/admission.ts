/*
 * Decides whether a request for a contained attempt may go ahead, without touching the disk. The
 * checks run in order: first the ids and paths, then the scope, view and change policy, and last
 * the way the runtime authenticates. The first issue found is the one reported. The first two
 * steps give plain texts that become denials, while the runtime step builds its own refusal
 * because it has two kinds.
 */
import path from 'node:path';
import { changePatternIssue } from '#contracts/shared/ai-tasks/changes/patterns.ts';
import { agentChangePolicyIssue } from '#contracts/shared/ai-tasks/changes/policy.ts';
import type { ContainmentRefusal } from '../../../platform/containment/contract.ts';
import { containmentUnavailable, denyLaunch } from '../launch/refusals.ts';
import type { ContainedAdmission, ContainedRuntime } from './contract.ts';
import { MAX_SEALED_INPUTS, MAX_TASK_ID_CHARS } from './limits.ts';

/** Also a file name, and a part of a label for the operating system. */
const ATTEMPT_ID_RE = /^[a-z\d][a-z\d-]{0,63}$/;

/**
 * The pattern allows 1 to 64 lowercase letters, digits and hyphens, with no hyphen at the start.
 * Dots and slashes are out, so an id like "../x" can't lead a file path out of its directory.
 */
export function isAttemptId(value: unknown): value is string {
  return typeof value === 'string' && ATTEMPT_ID_RE.test(value);
}

/** Why an attempt can't be admitted, or null. */
export function admissionIssue(request: ContainedAdmission): ContainmentRefusal | null {
  const issue = identityIssue(request) ?? scopeIssue(request);
  return issue === null ? runtimeIssue(request.runtime) : denyLaunch(issue);
}

function identityIssue({ attemptId, taskId, originRoot, sealedInputs = [] }: ContainedAdmission): string | null {
  if (!isAttemptId(attemptId)) return 'the attempt id is not a store id';
  if (typeof taskId !== 'string' || taskId.length === 0 || taskId.length > MAX_TASK_ID_CHARS) {
    return 'the task id is not bounded';
  }
  if (!path.isAbsolute(originRoot)) return 'the origin root is not absolute';
  // Exactly the maximum still passes, and a request without sealed inputs counts as an empty list.
  if (sealedInputs.length > MAX_SEALED_INPUTS) return `more than ${MAX_SEALED_INPUTS} sealed inputs`;
  return sealedInputs.every((input) => path.isAbsolute(input))
    ? null
    : 'a sealed input is not an absolute host directory';
}

function scopeIssue({ mode, readScope = ['**'], changePolicy, runtime }: ContainedAdmission): string | null {
  // Patterns without an issue map to null, so undefined here means that all of them passed. A
  // request without a scope is read as the whole tree.
  const scope = readScope.map(changePatternIssue).find((issue) => issue !== null);
  if (scope !== undefined) return `read scope: ${scope}`;
  const { workspaceView } = runtime.profile;
  // The mode and the view must agree in both directions, and only an isolated attempt may carry a
  // change policy.
  if (mode !== 'isolated') {
    if (workspaceView !== 'immutable-read-only') return 'a read-only attempt needs the immutable read-only view';
    return changePolicy === null ? null : 'a read-only attempt has no writable policy';
  }
  if (workspaceView !== 'isolated-read-write') return 'an isolated attempt needs the isolated read-write view';
  // An isolated attempt without a policy is caught here, since null is not a valid policy record.
  const policy = agentChangePolicyIssue(changePolicy);
  return policy === null ? null : `change policy: ${policy}`;
}

function runtimeIssue({ auth, profile }: ContainedRuntime): ContainmentRefusal | null {
  if (auth === 'ambient-cli-session') {
    return containmentUnavailable('the runtime authenticates with an ambient CLI session');
  }
  // The two must be both true or both false. Gateway authentication with network mode "none" is
  // denied, and so is a gateway network with authentication "none".
  const hasGateway = profile.network.mode === 'host-model-gateway-only';
  return hasGateway === (auth === 'host-model-gateway')
    ? null
    : denyLaunch('the runtime auth form and the profile network policy disagree');
}
