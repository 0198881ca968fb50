/*
 * Takes spool entries through reserving, sealing and releasing, and checks the room that each step
 * gives back and the code of each refusal. Moments are passed in as small numbers, so expiry is
 * tested without a clock. The cases sit on the exact edges of the limits, where one byte or one
 * millisecond more changes the answer.
 */
import { expect, test } from 'vitest';
import { hostileValues, withHostileMembers } from '../workers/testing/hostile-values.ts';
import {
  PLUGIN_SPOOL_LIMITS as LIMITS,
  pluginSpoolEntryIssue,
  releasePluginSpoolEntry,
  reservePluginSpoolEntry,
  sealPluginSpoolEntry,
  type PluginSpoolUsage,
} from './spool-entries.ts';

const owner = { installationId: 'i', windowId: 'w' };
const digest = `sha256:${'0'.repeat(64)}`;
const outcome = (answer: { ok: true } | { ok: false; code: string }) => (answer.ok ? 'ok' : answer.code);

/**
 * The assertion fails the test first, so the cast after it holds for what the caller receives.
 */
function passed<Answer extends { ok: boolean }>(answer: Answer) {
  expect(answer.ok).toBe(true);
  return answer as Extract<Answer, { ok: true }>;
}
/**
 * Reserved at 5, so the last moment to seal it is 5 plus `reservationMs`.
 */
const reserved = () => passed(reservePluginSpoolEntry({ owner, bytes: 10, now: 5 })).reservation;

// Where two quotas are exceeded, the count is reported first. A capacity of 0 leaves the floor as
// the reserve, so with one byte more than that free, one byte fits and two do not. Two percent of
// 2 ** 50 is above the ceiling, so the ceiling itself is enough free room.
test.each<[number, PluginSpoolUsage, string]>([
  [LIMITS.entryBytes, { installationEntries: LIMITS.entriesPerInstallation - 1 }, 'ok'],
  [LIMITS.entryBytes + 1, {}, 'spool_entry_too_large'],
  [1, { installationEntries: LIMITS.entriesPerInstallation, applicationBytes: 2 ** 40 }, 'spool_count_quota'],
  [1, { installationBytes: LIMITS.installationBytes }, 'spool_installation_quota'],
  [1, { applicationBytes: LIMITS.applicationBytes }, 'spool_application_quota'],
  [1, { volume: { freeBytes: LIMITS.volumeReserveFloorBytes + 1, capacityBytes: 0 } }, 'ok'],
  [2, { volume: { freeBytes: LIMITS.volumeReserveFloorBytes + 1, capacityBytes: 0 } }, 'spool_volume_reserve'],
  [0, { volume: { freeBytes: LIMITS.volumeReserveCeilingBytes, capacityBytes: 2 ** 50 } }, 'ok'],
  [0, { volume: { freeBytes: NaN, capacityBytes: 1 } }, 'spool_volume_reserve'],
])('reserving %d bytes beside %j: %s', (bytes, usage, expected) => {
  expect(outcome(reservePluginSpoolEntry({ owner, bytes, usage }))).toBe(expected);
});

test('all reserved room comes back, once, and a reservation is sealed once', () => {
  const reservation = reserved();
  const sealed = passed(sealPluginSpoolEntry(reservation, { digest, bytes: 7, now: 5 + LIMITS.reservationMs }));
  const released = passed(releasePluginSpoolEntry(sealed.entry));
  const again = passed(releasePluginSpoolEntry(released.entry));
  expect([sealed.released, released.released, again.released]).toEqual([3, 7, 0]);
  // The second release makes no new record.
  expect(again.entry).toBe(released.entry);
  // The old record still reads "reserved", so it is refused because it was remembered as spent.
  expect(outcome(sealPluginSpoolEntry(reservation, { digest, bytes: 7 }))).toBe('spool_reservation_spent');

  const abandoned = reserved();
  releasePluginSpoolEntry(abandoned);
  expect(outcome(sealPluginSpoolEntry(abandoned, { digest, bytes: 7 }))).toBe('spool_reservation_spent');
});

test('a refused seal leaves the reservation good', () => {
  const reservation = reserved();
  // The last change is empty: the same reservation serves all five attempts, and its final 'ok'
  // shows that no refusal has spent it.
  const changes = [{ now: 6 + LIMITS.reservationMs }, { bytes: 11 }, { digest: '0' }, { mediaType: 'text' }, {}];
  expect(changes.map((change) => outcome(sealPluginSpoolEntry(reservation, { digest, bytes: 1, ...change })))).toEqual([
    'spool_reservation_expired',
    'spool_seal_mismatch',
    'spool_digest_malformed',
    'spool_media_type_malformed',
    'ok',
  ]);
});

test('an entry that contradicts its state is named', () => {
  expect(pluginSpoolEntryIssue({ ...reserved(), digest })).toBe('an unsealed entry has no digest');
  expect(pluginSpoolEntryIssue({ ...reserved(), state: 'released' })).toBe('a release happened at a moment');
  // The answers do not matter here; no damaged entry may make the function throw.
  for (const value of withHostileMembers(reserved(), hostileValues())) releasePluginSpoolEntry(value as never);
});
