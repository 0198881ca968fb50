/*
 * Covers three steps around a package's schema versions: whether its list of migrations is well
 * formed, which steps lead from the stored versions to the target, and whether an update can be
 * undone. All of them share one target and one pair of storage migrations between versions 2 and
 * 3.
 */
import { expect, test } from 'vitest';
import { planPluginSchemaMigration, pluginMigrationSetIssue, pluginReverseMigrationReach } from './migrations.ts';

const target = { storage: 3, settings: 1, secrets: 1 };
const forward = { domain: 'storage', direction: 'forward', from: 2, to: 3 } as const;
const reverse = { domain: 'storage', direction: 'reverse', from: 3, to: 2 } as const;

// The row with 1 to 2 and 2 to 3 is refused because 2 is not the target, 3. The last row shows
// that a reverse entry may stand before its forward one.
test.each([
  [null, 'migrations must be a list'],
  [[{ ...forward, script: 'a.js' }], 'a migration entry has no field script'],
  [[{ ...forward, from: 3 }], 'a migration between one version and itself is not a migration'],
  [[forward, forward], 'two migrations declare storage/forward/2/3'],
  [
    [{ ...forward, from: 1, to: 2 }, forward],
    'a forward storage migration must land on the version this manifest targets',
  ],
  [[reverse], 'a reverse storage migration needs the forward one it undoes'],
  [[reverse, forward], null],
])('%j: %s', (list, message) => expect(pluginMigrationSetIssue(list, target)).toBe(message));

// A domain missing from `stored` is fresh. Stored version 4 is refused as newer although the
// declarations hold an entry from 4 to 3.
test.each([
  [
    { storage: 2, settings: 1 },
    { ok: true, steps: [{ domain: 'storage', from: 2, to: 3 }], fresh: ['secrets'], unchanged: ['settings'] },
  ],
  [{ storage: 1 }, { ok: false, code: 'migration_unsupported', domain: 'storage', from: 1, to: 3 }],
  [{ storage: 4 }, { ok: false, code: 'storage_schema_newer', domain: 'storage', from: 4, to: 3 }],
  [{ secrets: 0 }, { ok: false, code: 'migration_declaration_invalid', reason: 'a secrets schema version is not one' }],
])('from %j', (stored, plan) => {
  expect(planPluginSchemaMigration({ stored, target, declarations: [forward, { ...forward, from: 4 }] })).toEqual(plan);
});

test('an update can be undone only where each changed domain has a way back', () => {
  const stored = { storage: 2, settings: 1, secrets: 'absent' } as const;
  expect(pluginReverseMigrationReach({ stored, target, declarations: [forward, reverse] })).toEqual({
    reversible: true,
    carries: ['storage'],
    loses: [],
    fresh: ['secrets'],
    code: null,
  });
  // With the reverse entry gone, storage moves from `carries` to `loses`.
  expect(pluginReverseMigrationReach({ stored, target, declarations: [forward] })).toMatchObject({
    reversible: false,
    loses: ['storage'],
    code: 'migration_reverse_absent',
  });
});
