/*
 * Takes a download through plan, start, settle and claim, and checks both the answers and the
 * refusals on the way. Every step returns a new journal and leaves the old one as it was, so a
 * test can feed one journal to several steps. `created` and `running` build the two early states
 * from a sample request, `told` reduces an answer to its refusal or `ok`, and `passed` fails the
 * test when a step that should succeed is refused.
 */
import { expect, test } from 'vitest';
import { PLUGIN_SENSITIVE_REF_LIMITS } from '../secrets/limits.ts';
import { hostileValues, withHostileMembers } from '../workers/testing/hostile-values.ts';
import { HANDLE } from '../workers/testing/sample-calls.ts';
import {
  claimPluginHttpTransfer as claim,
  planPluginHttpTransfer as plan,
  settlePluginHttpTransfer as settle,
  startPluginHttpTransfer as start,
} from './transfer-journal.ts';

const { claimMs, perGeneration } = PLUGIN_SENSITIVE_REF_LIMITS.httpTransfer;
const request = {
  variant: 'resource',
  handle: HANDLE,
  method: 'GET',
  url: 'https://h',
  maxBytes: 10,
  headers: { a: '1', b: '2' },
  bindings: { key: { text: 'hunter2' } },
  redirectScopeIds: ['cdn'],
};
const toFile = { variant: 'save-target', saveTarget: HANDLE, largeDownload: { maxBytes: 10 } };
/**
 * Revision 5 comes straight after revision 1 of a running transfer: a report has to be newer, not
 * the next in line. Its 10 bytes just meet the cap of the sample request.
 */
const done = { state: 'succeeded', revision: 5, receivedBytes: 10, resource: HANDLE, now: 100 };

const told = (answer: { ok: boolean; refusal?: string }) => answer.refusal ?? 'ok';
function passed<Answer extends { ok: boolean }>(answer: Answer) {
  expect(told(answer)).toBe('ok');
  return answer as Extract<Answer, { ok: true }>;
}
const created = (change = {}) => passed(plan({ ...request, ...change })).journal;
const running = (change = {}) => passed(start(created(change), { expectedRevision: 0 })).journal;

test('a plan is refused for its method, target, cap or room', () => {
  // The last two changes differ only in the cap of the request: 11 exceeds the 10 that
  // `largeDownload` allows, and 10 is accepted.
  const changes = [{ method: 'POST' }, { saveTarget: HANDLE }, { maxBytes: 0 }, { ...toFile, maxBytes: 11 }, toFile];
  expect(changes.map((change) => told(plan({ ...request, ...change })))).toEqual([
    'transfer_method_unsupported',
    'transfer_target_invalid',
    'transfer_byte_cap',
    'transfer_byte_cap',
    'ok',
  ]);
  // With the full number already held, one more has no room.
  expect(told(plan(request, { transfers: perGeneration }))).toBe('ref_capacity_exhausted');
  // There is no expectation here: the loop passes as long as no hostile value makes the plan
  // throw.
  for (const value of withHostileMembers(request, hostileValues())) plan(value);
});

test('the pinned request tells requests apart without holding their secrets', () => {
  const { frozen } = created();
  expect(frozen).not.toContain('hunter2');
  expect(created({ headers: { b: '2', a: '1' } }).frozen).toBe(frozen);
  expect(created({ bindings: { key: { text: 'hunter3' } } }).frozen).not.toBe(frozen);
});

test('a transfer is dispatched once, ends once, and is claimed within its window', () => {
  const first = passed(start(created(), { expectedRevision: 0 }));
  // This repeats the first start word for word, as a caller would whose answer was lost. It
  // succeeds but must not run the download again.
  const second = passed(start(first.journal, { expectedRevision: 0 }));
  expect([first.dispatched, second.dispatched]).toEqual([true, false]);
  // A start has to expect revision 0 even though the journal now stands at 1.
  expect(told(start(first.journal, { expectedRevision: 1 }))).toBe('transfer_revision_conflict');
  // The report carries the revision that the journal already has, so it counts as late and is
  // ignored.
  expect(passed(settle(first.journal, { ...done, revision: 1 })).applied).toBe(false);
  expect(told(claim(first.journal, { expectedRevision: 1 }))).toBe('transfer_not_terminal');

  const { journal, snapshot } = passed(settle(first.journal, done));
  expect(snapshot).toEqual({ revision: 5, state: 'succeeded', receivedBytes: 10 });
  expect(told(settle(journal, { ...done, revision: 6 }))).toBe('transfer_already_terminal');
  // The transfer ended at 100, so `100 + claimMs` is the last moment that is still in time, and
  // one later is refused.
  expect(told(claim(journal, { expectedRevision: 5, now: 101 + claimMs }))).toBe('transfer_claim_expired');
  const claimed = passed(claim(journal, { expectedRevision: 5, now: 100 + claimMs }));
  // A repeated claim is answered without a look at the window, so its late time does no harm.
  expect(claim(claimed.journal, { expectedRevision: 5, now: 2 * claimMs })).toMatchObject({
    resource: HANDLE,
    repeated: true,
  });
});

test('a report must fit its transfer, and only a resource that arrived can be claimed', () => {
  // In turn: both kinds of result at once, a failure that still has a resource, a success without
  // one, and one byte over the cap.
  const reports = [{ location: HANDLE }, { state: 'failed' }, { resource: null }, { receivedBytes: 11 }];
  expect(reports.map((change) => told(settle(running(), { ...done, ...change })))).toEqual([
    ...reports.slice(1).map(() => 'transfer_snapshot_invalid'),
    'transfer_byte_cap',
  ]);
  // A transfer may end before it was ever started.
  const cancelled = passed(settle(created(), { state: 'cancelled', revision: 1, receivedBytes: 0 })).journal;
  // For a save target the result is a location, so the transfer succeeds and still has nothing to
  // claim.
  const saved = passed(settle(running(toFile), { ...done, resource: null, location: HANDLE })).journal;
  expect(told(claim(cancelled, { expectedRevision: 1 }))).toBe('transfer_not_successful');
  expect(told(claim(saved, { expectedRevision: 5 }))).toBe('transfer_claim_forbidden');
});
