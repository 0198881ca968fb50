/*
 * Checks each reason for which an attempt is not admitted. A complete request that passes serves
 * as the base, and each row replaces one or two of its members, so the expected detail points to
 * that change alone. Rows that need another runtime spread the base runtime and alter one member
 * of it.
 */
import { expect, test } from 'vitest';
import { OPEN_POLICY } from '../snapshot/open-policy.ts';
import { admissionIssue } from './admission.ts';
import type { ContainedAdmission, ContainedRuntime } from './contract.ts';

const RUNTIME: ContainedRuntime = {
  profile: {
    backendId: 'sandbox',
    auditDigest: '',
    workspaceView: 'isolated-read-write',
    network: { mode: 'none', operationIds: [] },
  },
  operationId: 'agent.run',
  runtimeId: 'node',
  runtimeClosure: ['/usr'],
  executable: '/usr/bin/node',
  argv: [],
  operationEnv: {},
  deadlineMs: 1000,
  auth: 'none',
};
/**
 * The task id has the greatest allowed length, 128, so the row with 129 is just one past the
 * bound.
 */
const REQUEST: ContainedAdmission = {
  attemptId: `ws-${'0a'.repeat(12)}`,
  taskId: 't'.repeat(128),
  mode: 'isolated',
  originRoot: '/projects/mine',
  baseCommit: 'c'.repeat(40),
  changePolicy: OPEN_POLICY,
  runtime: RUNTIME,
};
/**
 * The view that a read-only attempt needs. It is wrong for the isolated base request, and it lets
 * a read-only row get past the view check to the policy check.
 */
const FROZEN = { ...RUNTIME.profile, workspaceView: 'immutable-read-only' } as const;

test.each<[Partial<ContainedAdmission>, string]>([
  [{ attemptId: '../x' }, 'the attempt id is not a store id'],
  [{ taskId: 't'.repeat(129) }, 'the task id is not bounded'],
  [{ originRoot: 'mine' }, 'the origin root is not absolute'],
  [{ sealedInputs: Array.from({ length: 17 }, () => '/a') }, 'more than 16 sealed inputs'],
  [{ sealedInputs: ['a'] }, 'a sealed input is not an absolute host directory'],
  [{ readScope: ['a/**b'] }, 'read scope: pattern a/**b: ** stands only as a whole component'],
  [{ runtime: { ...RUNTIME, profile: FROZEN } }, 'an isolated attempt needs the isolated read-write view'],
  [{ changePolicy: null }, 'change policy: the policy is not a closed record'],
  [{ mode: 'read-only' }, 'a read-only attempt needs the immutable read-only view'],
  [{ mode: 'read-only', runtime: { ...RUNTIME, profile: FROZEN } }, 'a read-only attempt has no writable policy'],
  [{ runtime: { ...RUNTIME, auth: 'ambient-cli-session' } }, 'the runtime authenticates with an ambient CLI session'],
  [
    { runtime: { ...RUNTIME, auth: 'host-model-gateway' } },
    'the runtime auth form and the profile network policy disagree',
  ],
])('an attempt with %o is not admitted', (change, detail) => {
  // The unchanged request is checked in each row too, so a refusal can't stem from the base.
  expect(admissionIssue(REQUEST)).toBeNull();
  // The ambient session is the one case here that answers "unavailable"; the other rows are
  // denials.
  const isMissing = detail.includes('ambient');
  expect(admissionIssue({ ...REQUEST, ...change })).toMatchObject({
    code: isMissing ? 'agent_native_containment_unavailable' : 'agent_containment_denied',
    detail,
  });
});
