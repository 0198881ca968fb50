/*
 * Tests the path of a transfer through the gate: the offer is checked, the listener's declaration
 * is checked, its files policy is narrowed, the two are matched, and the delivery is validated
 * once refs are added. The samples below are shared by the tests and spread into new objects where
 * a case needs a change. The drag pairing is tested apart, since no offer is involved. The last
 * test feeds hostile values to the checks and asks only that none of them throws.
 */
import { expect, test } from 'vitest';
import { hostileValues, withHostileMembers } from '../workers/testing/hostile-values.ts';
import { REF } from '../workers/testing/sample-calls.ts';
import { isPluginViewDragPairing, isPluginViewTransferAcceptance, narrowPluginTransferSnapshot } from './acceptance.ts';
import { isPluginViewTransferDelivery } from './delivery.ts';
import { matchPluginTransferOffer } from './matching.ts';
import { pluginTransferOfferIssue, type PluginTransferEntry } from './offer.ts';
import { PLUGIN_TRANSFER_LIMITS as LIMITS, PLUGIN_VIEW_DOCUMENT_DRAG_TYPE } from './vocabulary.ts';

const drop = { kind: 'external-drop', gesture: 'pointer' } as const;
const file = (bytes: number, mime = 'image/png') => ({ type: 'files', bytes, mime, displayName: 'a' }) as const;
/**
 * The length stands for the bytes, which is right for the ASCII links used here.
 */
const link = (uri: string) => ({ type: 'uri', bytes: uri.length, uri }) as const;
const folder = { type: 'files', bytes: 0, displayName: 'a', directory: true } as const;
/**
 * Small on purpose: two files and ten bytes in all are used up within one offer below.
 */
const snapshot = { type: 'snapshot', maxBytes: 10, maxItems: 2 };
const source = { type: 'transfer-source', sidecarId: 'db', operationId: 'upload', slotId: 'file' };

// Each entry breaks one rule, and the exact sentence shows which check caught it. 128 letters of
// two bytes each make 256 bytes, one over the limit, although the string has only 128 characters.
test.each([
  [{ ...file(1), displayName: '../a' }, 'a displayName is not a path segment'],
  [{ ...file(1), displayName: 'я'.repeat(128) }, 'a displayName must be 1…255 UTF-8 bytes'],
  [{ ...file(1), path: '/home/u/a' }, 'a files entry has no field path'],
  [{ ...folder, bytes: 12 }, 'a directory entry carries neither size nor mime'],
  [link('file:///etc/passwd'), 'a uri may not use file:'],
  [link('https://u@h'), 'a uri may not carry credentials'],
  [{ type: 'image', bytes: 1 }, 'a external-drop may not carry image'],
])('an offer of %j: %s', (entry, sentence) =>
  expect(pluginTransferOfferIssue({ ...drop, items: [entry] })).toBe(sentence),
);

// The invalid rows each break a rule between members: a paste without limits, a type that the
// event doesn't carry, an event that is no transfer, `positions` without a reorder, `files`
// without the type and the type without `files`. The last one shows that `directories: false` also
// counts as given.
test.each([
  ['drop', { types: ['files', 'internal-reorder'], files: { type: 'snapshot' }, directories: true, key: 'k' }, true],
  ['paste', { types: ['files', 'image'], files: snapshot, mimes: ['image/*'] }, true],
  ['paste', { types: ['files'], files: { type: 'snapshot' } }, false],
  ['paste', { types: ['internal-document'] }, false],
  ['click', { types: ['uri'] }, false],
  ['drop', { types: ['uri'], positions: ['before'] }, false],
  ['drop', { types: ['uri'], files: snapshot }, false],
  ['drop', { types: ['files'] }, false],
  ['drop', { types: ['files'], files: source, directories: false }, false],
])('a "%s" listener that accepts %j: %s', (event, acceptance, valid) => {
  expect(isPluginViewTransferAcceptance(acceptance, event)).toBe(valid);
});

test('a files policy is narrowed to the least of its own, the caller’s and the gate’s limits', () => {
  const narrowed = (applied: object, limits = {}) => narrowPluginTransferSnapshot({ applied, kind: drop.kind, limits });
  expect(narrowed({ type: 'snapshot' }, { maxItems: 3 })).toMatchObject({
    maxBytes: LIMITS.maxSnapshotBytes,
    maxItems: 3,
  });
  // The source's own ceiling applies, above that of a snapshot, and the item count is fixed at 1.
  expect(narrowed(source, { transferSourceBytes: 2 ** 40 })).toMatchObject({ maxBytes: 2 ** 40, maxItems: 1 });
  // An amount of 0 is not a usable ceiling, so the one of a snapshot takes its place.
  expect(narrowed(source, { transferSourceBytes: 0 }).maxBytes).toBe(LIMITS.maxSnapshotBytes);
  expect(narrowPluginTransferSnapshot({ applied: source, kind: 'paste' }).refusal).toBe(
    'transfer_source_not_for_paste',
  );
});

test('a drop delivers what was declared, says why the rest was left out, and is whole only with its refs', () => {
  const accepted = { types: ['files', 'uri'], files: snapshot, mimes: ['image/*'] } as const;
  const match = (items: PluginTransferEntry[]) => matchPluginTransferOffer({ accepted, offer: { ...drop, items } });
  const text = { type: 'plain-text', bytes: 1 } as const;
  // The policy has room for 2 files and 10 bytes. The first file takes 6 and leaves 1 file and 4
  // bytes, so the second is too large. It uses up nothing, and the later file of 4 bytes still
  // fits. Then no file is left, and even the empty one is one too many. The https link at index 8
  // doesn't count as a file and is delivered.
  const { items, dropped, refusal } = match([
    file(6),
    file(6),
    file(1, 'text/html'),
    folder,
    link('http://h'),
    text,
    file(4),
    file(0),
    link('https://h'),
  ]);
  expect(items.map(({ index }) => index)).toEqual([0, 6, 8]);
  // The suffix is cut off to keep the list short; "too-large" and "too-many" don't have it.
  expect(dropped.map(({ reason }) => reason.replace('-not-accepted', ''))).toEqual([
    'too-large',
    'mime',
    'directory',
    'http',
    'type',
    'too-many',
  ]);

  const delivers = (change: object) => isPluginViewTransferDelivery({ ...drop, items, dropped, refusal, ...change });
  // Stands in for the minting, which gives refs to files and leaves links as they are.
  const minted = (refKind: string) =>
    items.map((item) => (item.type === 'files' ? { ...item, ref: REF, refKind } : item));
  // Without refs the files are incomplete, and a `RootRef` belongs to directories only.
  expect([delivers({}), delivers({ items: minted('RootRef') }), delivers({ items: minted('ResourceRef') })]).toEqual([
    false,
    false,
    true,
  ]);
  expect(match([text])).toMatchObject({ items: [], refusal: 'transfer_no_accepted_item' });
  // A refused delivery is valid while it has no items. The same refusal with the items of the
  // earlier match is not.
  expect([delivers(match([text])), delivers({ ...match([text]), items: minted('ResourceRef') })]).toEqual([
    true,
    false,
  ]);
});

test('only a document is dragged under the type of documents', () => {
  const dragged = { dragType: PLUGIN_VIEW_DOCUMENT_DRAG_TYPE, value: '', document: { key: 'a', text: '' } };
  // Each change breaks one part of the pairing: the document is absent, the type is another, or a
  // reorder is declared as well.
  const changes = [{}, { document: undefined }, { dragType: 'text/plain' }, { reorder: {} }];
  expect(changes.map((change) => isPluginViewDragPairing({ ...dragged, ...change }))).toEqual([
    true,
    false,
    false,
    false,
  ]);
});

test('nothing makes a check throw', () => {
  const record = { ...drop, items: [file(1), link('https://h')] };
  // The answers don't matter here, so there is no `expect`: an exception fails the test by itself.
  for (const value of withHostileMembers(record, hostileValues())) pluginTransferOfferIssue(value);
  for (const value of withHostileMembers({ types: ['files'], files: source }, hostileValues())) {
    isPluginViewTransferAcceptance(value, 'drop');
    isPluginViewTransferDelivery(value);
  }
});
