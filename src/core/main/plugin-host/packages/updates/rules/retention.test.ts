/*
 * Checks four decisions about what an update or a removal leaves behind: which generations are
 * collected, which working folders go, what a tombstone gives up for a given reason, and what a
 * crashed update does next. The inputs are plain literals and every time is a given number, so no
 * result depends on a clock. The last two tests are tables: each row is merged or passed into one
 * common case, and only the members it names are compared.
 */
import { expect, test } from 'vitest';
import { collectPluginUpdateStaging, planPluginCowCollection } from './collection.ts';
import { resumePluginUpdateJournal } from './records.ts';
import { planPluginTombstoneLift, pluginUninstallTombstone } from './tombstones.ts';

test('only the generations that nothing protects use up what is kept', () => {
  // Listed newest first. g5 will be the active one, g4 has a holder and g1 is kept for rollback,
  // which leaves g3 and g2 unprotected.
  const generations = [5, 4, 3, 2, 1].map((revision) => ({
    id: `g${revision}`,
    revision,
    holders: Number(revision === 4),
    rollback: revision === 1,
  }));
  // Of the two unprotected, the newer g3 is kept and g2 goes. Were the protected ones counted, g3
  // would go as well.
  expect(planPluginCowCollection({ active: 'g5', generations }).collect).toEqual(['g2']);
  // Settled health ends the protection of g1, so it goes along with g2.
  expect(planPluginCowCollection({ active: 'g5', generations, healthSettled: true }).collect).toEqual(['g2', 'g1']);
});

test('a working folder goes unless an operation claims it or a window retains it', () => {
  // The index names the folder: folder0 and folder1 are claimed, folder2 and folder3 are not.
  const leftovers = (['staging', 'retired', null, null] as const).map((claim, revision) => {
    return { path: `folder${revision}`, revision, claim };
  });
  // folder2 is saved by the retained set alone, so only folder3 is left to go.
  expect(collectPluginUpdateStaging(leftovers, new Set(['folder2']))).toEqual(['folder3']);
});

test.each([
  [{ reason: 'cache-gc', now: 1099 }, { code: 'tombstone_retained' }],
  [{ reason: 'cache-gc', now: 1100 }, { keep: ['secrets'] }],
  [{ reason: 'package-install' }, { code: 'tombstone_retained' }],
  [{ reason: 'profile-removed' }, { keep: [] }],
  [{ reason: 'profile-removed', installationId: 'other' }, { code: 'tombstone_foreign_installation' }],
  [{ reason: 'retention-policy', classes: ['secrets'] }, { code: 'tombstone_retained' }],
  [{ reason: 'retention-policy', classes: ['secrets'], disclosedBeforeUninstall: true }, { keep: ['package'] }],
  [{ reason: 'explicit-choice' }, { code: 'tombstone_retained' }],
  [
    { reason: 'explicit-choice', classes: ['secrets', 'private-data'] },
    { lift: ['secrets'], keep: ['package'] },
  ],
  [{ reason: 'tidying' }, { code: 'tombstone_retained' }],
])('a tombstone asked with %j', (request, expected) => {
  // 'unknown' is no tombstone class and is dropped, so the tombstone retains package and secrets,
  // in that order. The undo window ends at 1000 + 100 = 1100: at 1099 the package stays, at 1100
  // it may go.
  const retained = ['secrets', 'unknown', 'package'];
  const tombstone = pluginUninstallTombstone({ installationId: 'one', removedAt: 1000, undoWindowMs: 100, retained });
  expect(planPluginTombstoneLift(tombstone, request)).toMatchObject(expected);
});

/**
 * Acknowledged and shown digest are equal, as the record check demands; an empty list of lines
 * passes it.
 */
const agreed = { disclosure: { digest: 'd', acknowledged: 'd', lines: [], code: 'compatibility_impact' } };
/**
 * Spread into the rows for a published update whose health failed.
 */
const failed = { phase: 'committed', health: 'failed' };

test.each([
  [{ schemaVersion: 0 }, {}, 'refuse', 'update_journal_unreadable'],
  [{ phase: { toString: 1 } }, {}, 'refuse', 'update_journal_unreadable'],
  [{ disclosure: { digest: 'd', lines: [], code: 'c' } }, {}, 'refuse', 'update_journal_unreadable'],
  [agreed, { staged: true, disclosure: 'd', previousSetIntact: false }, 'roll-forward', null],
  [agreed, { staged: true, disclosure: null }, 'roll-back', 'update_disclosure_stale'],
  [agreed, { staged: false, disclosure: 'd' }, 'roll-back', null],
  [{}, { previousSetIntact: false }, 'refuse', 'update_old_set_missing'],
  [{}, { now: 101 }, 'roll-back', 'deadline_exceeded'],
  [{ phase: 'committed' }, { now: 101 }, 'roll-forward', null],
  [{ ...failed, irreversible: true }, {}, 'refuse', 'update_irreversible'],
  [{ ...failed, rollbackAttempts: 1 }, {}, 'refuse', 'update_rollback_exhausted'],
  [failed, { previousSetIntact: false }, 'refuse', 'update_old_set_missing'],
  [failed, {}, 'roll-back', 'health_failed'],
])('after a crash: %j, seen %j', (change, observed, action, code) => {
  // An admitted update that would be valid as it stands: one empty candidate is enough, since only
  // the list is checked. Each row overrides members of it, and a now of 101 is just past the
  // deadline.
  const record = { schemaVersion: 1, opId: 'op', phase: 'admitted', epoch: 'e', candidates: [{}], deadlineAt: 100 };
  expect(resumePluginUpdateJournal({ ...record, ...change }, observed)).toMatchObject({ action, code });
});
