/*
 * Checks the rules of view records from creation to mounting and restoring, and the closing of
 * document buffers. Records are immutable, so the loops feed each returned record into the next
 * write and name the revision it has reached. Times are passed in as `now`, which keeps the rate
 * limit independent of the real clock. Refusals are matched by their code.
 */
import { expect, test } from 'vitest';
import { mintPluginRefHandle } from '../../contracts/refs.ts';
import { createPluginDocumentBuffer, type PluginDocumentCreation } from '../documents/buffer.ts';
import { closePluginDocumentBuffer, planPluginDocumentBufferDisposition } from '../documents/outcomes.ts';
import { mintPluginViewRecordId } from '../ids.ts';
import { documentAddress, layoutEntry, SAMPLE_SLOT } from '../testing.ts';
import { applyPluginViewParams, applyPluginViewRestore, createPluginViewRecord, RESTORE_DISABLED } from './record.ts';
import type { PluginViewRecord, PluginViewRestoreDeclaration } from './record.ts';
import { createPluginViewSession, pluginViewMountPayload } from './session.ts';
import { pluginViewRecordSnapshot, restorePluginViewRecord } from './snapshot.ts';

/**
 * With a boolean schema, `true` is a valid state and "text" is not.
 */
const DECLARED: PluginViewRestoreDeclaration = {
  restoreEnabled: true,
  restoreSchemaVersion: 2,
  restoreSchema: { type: 'boolean' },
};

/**
 * Expects success before the cast, so an unexpected refusal fails here and shows its code.
 */
function recordOf(result: object): PluginViewRecord {
  expect(result).toMatchObject({ ok: true });
  return (result as { record: PluginViewRecord }).record;
}

function create(params = {}): PluginViewRecord {
  return recordOf(createPluginViewRecord({ recordId: mintPluginViewRecordId(), templateId: 'a', params, ...DECLARED }));
}

test('a write needs the revision, the schema and room in its second', () => {
  let record = create();
  expect(applyPluginViewParams(record, {}, 1)).toMatchObject({ code: 'view_params_conflict', revision: 0 });
  expect(applyPluginViewRestore(record, 'text', 0)).toMatchObject({ code: 'view_restore_invalid' });
  // Ten writes at 0 to 9 ms fill the second. At 999 the first is 999 ms old and still counts, so
  // the next write is refused; at 1000 it has dropped out and nine remain.
  for (let at = 0; at < 10; at++) record = recordOf(applyPluginViewRestore(record, true, at, { now: at }));
  expect(applyPluginViewRestore(record, null, 10, { now: 999 })).toMatchObject({ code: 'view_restore_rate_limited' });
  expect(applyPluginViewRestore(record, null, 10, { now: 1000 })).toMatchObject({ ok: true, revision: 11 });
});

test('a clock that is set back does not hold up the writes of restore state', () => {
  let record = create();
  // All ten writes lie an hour ahead of the last one. Without the absolute difference, 0 minus
  // 3,600,000 would be below 1000, and writes would be refused until the clock caught up.
  for (let at = 0; at < 10; at++) record = recordOf(applyPluginViewRestore(record, true, at, { now: 3_600_000 }));
  expect(applyPluginViewRestore(record, null, 10, { now: 0 })).toMatchObject({ ok: true, revision: 11 });
});

test('a ref is never stored, and a record id never mounted', () => {
  // Creating the record with a ref succeeds; only the snapshot refuses it.
  const withRef = create({ file: { handle: mintPluginRefHandle() } });
  expect(pluginViewRecordSnapshot(withRef)).toMatchObject({ code: 'view_params_not_durable' });
  // The id is a key here and not a value, so the search has to look at keys too.
  const leaking = create({ [mintPluginViewRecordId()]: 1 });
  const viewId = createPluginViewSession().mint(leaking.recordId);
  expect(() => pluginViewMountPayload(leaking, viewId)).toThrow('must not carry a view record id');
});

test.each([
  [DECLARED, true, false],
  [{ ...DECLARED, restoreSchemaVersion: 3 }, null, true],
  [{ ...DECLARED, restoreSchema: { type: 'integer' } }, null, true],
  [RESTORE_DISABLED, null, false],
] as const)('stored state comes back only under its own declaration: %j', (declaration, restore, restoreDropped) => {
  // The stored state is `true` under version 2. Another version or a schema that doesn't fit drops
  // it and says so, while a view without restore gets null with nothing reported. The params
  // survive in each case.
  const kept = { params: { port: 'Brest' }, paramsRevision: 4 };
  const { record } = layoutEntry({ ...kept, restore: true, restoreRevision: 7, restoreSchemaVersion: 2 });
  expect(restorePluginViewRecord(record, declaration)).toMatchObject({
    restoreDropped,
    record: { ...kept, restore, restoreRevision: restore ? 7 : 0 },
  });
});

test('unsaved text goes only on an answer that can be carried out', () => {
  const { buffer } = createPluginDocumentBuffer({
    address: documentAddress(),
    slot: SAMPLE_SLOT,
  }) as PluginDocumentCreation;
  const dirty = { ...buffer, dirty: true };
  const unattended = { unattended: true, retentionPolicy: 'full-retain' };
  // The expected results below stand in the order of these calls.
  expect([
    closePluginDocumentBuffer(buffer),
    closePluginDocumentBuffer(dirty),
    closePluginDocumentBuffer(dirty, 'export'),
    closePluginDocumentBuffer({ ...dirty, recovery: 'none' }, 'keep-in-session'),
    planPluginDocumentBufferDisposition(dirty, { ...unattended, outcome: 'retain' }),
    planPluginDocumentBufferDisposition(dirty, { ...unattended, outcome: 'discard' }),
  ]).toMatchObject([
    { closed: true, outcome: 'discard' },
    { code: 'document_dirty_close_refused' },
    { code: 'document_export_incomplete' },
    { code: 'document_outcome_unavailable' },
    { retained: true },
    { code: 'document_unattended_refused' },
  ]);
});
