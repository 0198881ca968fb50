/*
 * Runs the secret store end to end on a temporary folder: applying and reverting changes, refs,
 * imports, captured values, the adoption of old keys and the product's own read. Each storage case
 * starts a fresh store, acts through the secrets service, and then looks at the raw store to see
 * what was really written. The last two cases need no store: they check the search for echoed
 * secrets and the counting of HTTP slots.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import type { PluginSecretChangeWire } from '#contracts/plugin-api/secrets/changes.ts';
import { PLUGIN_SENSITIVE_REF_LIMITS } from '#contracts/plugin-api/secrets/limits.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { actorOf, ROOT, startStorage } from '../storage/testing.ts';
import { createHttpSlots, secretPatterns } from './leases.ts';
import { HTTP_SLOTS_PER_GENERATION } from './limits.ts';
import { readProductRemoteCredential } from './product-credential.ts';

const start = () => startStorage(temporaryFolder());
/**
 * By default this fills the empty "token" slot. The members come last, so a case can replace any
 * field, the value included.
 */
const change = (text: string, members: Partial<PluginSecretChangeWire> = {}): PluginSecretChangeWire => ({
  slotId: 'token',
  selector: {},
  expected: 'absent',
  value: { text },
  ...members,
});
const host = (recordId: string) => change(recordId, { slotId: 'hosts', selector: { recordId } });

test('a ref pins one value for one plugin in one window', async () => {
  const { secrets, actor, machineFile } = start();
  const applied = await secrets.applyMany(actor, [change('sesame')]);
  const first = applied.results[0]!.ref!;
  // Neither the answer to the caller nor the file on disk may show the plain text.
  expect(JSON.stringify(applied) + readFileSync(machineFile, 'utf8')).not.toContain('sesame');
  expect(secrets.bindingValue(actor, { secret: first })).toBe('sesame');
  // One stranger differs in the owner and the other in the plugin, so both parts of the holder are
  // tested.
  for (const stranger of [actorOf({ ownerId: 'other' }), actorOf({ pluginId: 'other' })]) {
    expect(() => secrets.bindingValue(stranger, { secret: first })).toThrow('invalid_secret_ref');
  }
  await secrets.applyMany(actor, [change('barley', { expected: first })]);
  // The coordinate is still held, but its value has a new generation, so the error speaks of a
  // change and not of an unknown ref.
  expect(() => secrets.bindingValue(actor, { secret: first })).toThrow('changed since');
  expect(() => secrets.deleteRef(actor, first)).toThrow('secret_revision_conflict');
  const second = secrets.ref(actor, 'token', {})!;
  // Forgetting drops the handles and not the values: the next ref to the same slot works, and its
  // deletion succeeds.
  secrets.forget(actor.ownerId, actor.pluginId);
  expect(() => secrets.bindingValue(actor, { secret: second })).toThrow('invalid_secret_ref');
  expect(await secrets.deleteRef(actor, secrets.ref(actor, 'token', {})!)).toEqual({ outcome: 'deleted', ref: null });
  expect(secrets.ref(actor, 'token', {})).toBeNull();
});

// Each row pairs an error code with the changes that cause it. The fourth mixes a change without a
// root with one that has a root. In the last, two hosts would pass, as the revert case shows, and
// the third is too many.
test.each([
  ['secret_slot_unknown', [change('a', { slotId: 'other' })]],
  ['secret_scope_mismatch', [change('a', { slotId: 'local' })]],
  ['secret_scope_mismatch', [change('a', { selector: { root: ROOT } })]],
  ['secret_scope_mismatch', [change('a'), change('a', { slotId: 'local', selector: { root: ROOT } })]],
  ['secret_selector_invalid', [host('a:b')]],
  ['secret_slot_capacity', [change('a'.repeat(33))]],
  ['secret_slot_capacity', [host('a'), host('b'), host('c')]],
])('an apply that is refused with %s writes nothing (%#)', async (code, changes) => {
  const { secrets, actor, store } = start();
  await expect(secrets.applyMany(actor, changes)).rejects.toThrow(code);
  expect(store.storedKeys({ scope: 'machine' }, '')).toEqual([]);
});

test('a revert puts back, once, what nobody has changed since', async () => {
  const { secrets, actor, store } = start();
  const { revision } = await secrets.applyMany(actor, [host('a'), host('b')]);
  // Written straight to the store, so "b" now differs from what the apply left there.
  await store.set('notes:hosts:b', 'newer', 'machine');
  expect(await secrets.revertApply(actor, revision)).toBe('conflict');
  // The revert goes by record: "a" is put back to nothing and the newer "b" stays, although the
  // answer as a whole is "conflict".
  expect(['a', 'b'].map((id) => store.get(`notes:hosts:${id}`, 'machine'))).toEqual([null, 'newer']);
  // The first revert uses the revision up, even though it was only partial.
  await expect(secrets.revertApply(actor, revision)).rejects.toThrow('cannot be put back');
});

// A text is the value to be stored, and a pattern is the expected error. One final line break is
// dropped, a second is refused, and a leading byte order mark is kept.
test.each([
  ['token\r\n', 'token'],
  ['\ufefftoken', '\ufefftoken'],
  ['\n', /secret_empty/],
  ['token\r\n\n', /line break/],
  ['to\0ken', /NUL/],
  [[0xff], /not UTF-8/],
  ['t'.repeat(33), /resource_too_large/],
])('the import of %j', async (content, expected) => {
  const { secrets, actor, person, store } = start();
  person.file = Buffer.from(content);
  // Success becomes null and a rejection becomes its text, so one variable serves both kinds of
  // row.
  const failure = await secrets.importResource(actor, ROOT, 'token', {}, 'absent').then(() => null, String);
  expect(failure ?? store.get('notes:token', 'machine')).toEqual(
    expected instanceof RegExp ? expect.stringMatching(expected) : expected,
  );
  // The person is asked once for good content and not at all for bad content. The file's buffer
  // must be all zeros afterwards in either case.
  expect([person.asked, person.file.some(Boolean)]).toEqual([failure ? 0 : 1, false]);
});

test('an import that is cancelled during the question stores nothing, whatever the person answers', async () => {
  const { secrets, person, store } = start();
  const call = new AbortController();
  person.file = Buffer.from('token');
  // The abort happens while the question is open, and the answer is still yes, so agreement alone
  // must not be enough.
  person.agrees = async () => (call.abort(), true);
  await expect(secrets.importResource(actorOf({ signal: call.signal }), ROOT, 'token', {}, 'absent')).rejects.toThrow(
    'abort',
  );
  expect(store.get('notes:token', 'machine')).toBeNull();
});

test('imported bytes go only into the slot that the person was asked about', async () => {
  const { secrets, actor, person } = start();
  // A NUL is refused in a text slot but is fine here, where the slot takes bytes.
  person.file = Buffer.from([65, 0, 66]);
  const value = { imported: (await secrets.importDraft(actor, ROOT, 'key', {}, 'absent')).handle };
  // This refusal does not use the draft up: the next apply takes the same handle for the right
  // slot.
  await expect(secrets.applyMany(actor, [change('', { value })])).rejects.toThrow('another change');
  const { results } = await secrets.applyMany(actor, [change('', { slotId: 'key', value })]);
  // The bytes 65, 0, 66 come out as base64, in which those 24 bits are the four characters QQBC.
  expect(secrets.bindingValue(actor, { secret: results[0]!.ref! })).toBe('QQBC');
  expect(() => secrets.bindingValue(actor, { secret: results[0]!.ref! }, { kind: 'utf8-text' })).toThrow('wrong kind');
});

test('a capture is stored only where its declaration says, and only for a while', async () => {
  const { secrets, actor, clock, store } = start();
  const retain = () => secrets.captured.retain(actor, ROOT, 'sesame', { allowedSecretSlots: ['token'] });
  retain();
  // The refused attempt leaves the capture in place, since the next line stores it.
  await expect(secrets.storeCaptured(actor, ROOT, 'local', { root: ROOT }, 'absent')).rejects.toThrow('not_allowed');
  await secrets.storeCaptured(actor, ROOT, 'token', {}, 'absent');
  // Storing consumes the capture, so the plugin holds no ref to it any more.
  expect([store.get('notes:token', 'machine'), secrets.captured.held('notes').refs]).toEqual(['sesame', 0]);
  retain();
  // Advancing by exactly the lifetime is already enough for it to expire.
  await clock.advance(PLUGIN_SENSITIVE_REF_LIMITS.captured.lifetimeMs);
  await expect(secrets.storeCaptured(actor, ROOT, 'token', {}, 'absent')).rejects.toThrow('captured_secret_expired');
});

test('a free key moves into an empty slot, and a slot’s key does not', async () => {
  const { secrets, actor, store } = start();
  await store.set('notes:old', 'sesame');
  // "local" is the key of a declared slot, so it may not be moved as if it were free.
  await expect(secrets.adoptLegacy(actor, 'local', 'token', {})).rejects.toThrow('not a free one');
  expect((await secrets.adoptLegacy(actor, 'old', 'token', {})).outcome).toBe('adopted');
  expect([store.get('notes:old'), store.get('notes:token', 'machine')]).toEqual([null, 'sesame']);
  await store.set('notes:old', 'barley');
  // The target is filled by now, so the old key must keep its value and not be lost.
  expect((await secrets.adoptLegacy(actor, 'old', 'token', {})).outcome).toBe('occupied');
  expect(store.get('notes:old')).toBe('barley');
});

test('the product reads a token for a declared or granted HTTPS origin only', async () => {
  const { secrets, actor } = start();
  await secrets.applyMany(actor, [change('sesame')]);
  const manifest = {
    secretSlots: [
      { id: 'token', title: 'T', kind: 'utf8-text', scope: 'machine', cardinality: 'single', maxBytes: 32 },
    ],
    permissionScopes: { http: { origins: [{ id: 'team', fixed: ['https://a.test'], allowUserOrigins: true }] } },
  };
  // The fourth argument is the origin. The stub grants whatever contains "b.test", so the last two
  // origins below must fail on their form and not for want of a grant.
  const originGrants = { has: (...grant: string[]) => grant[3]!.includes('b.test') };
  const ports = { manifestFor: () => manifest, originGrants, originGrantPartition: () => '' };
  const origins = ['https://a.test', 'https://b.test', 'https://c.test', 'http://b.test', 'https://b.test/x'];
  const isRead = (origin: string) =>
    readProductRemoteCredential(secrets.coordinates, ports, 'notes', 'token', 'team', origin);
  expect(origins.filter(isRead)).toEqual(['https://a.test', 'https://b.test']);
});

test('an echo is seen across chunks and in its escaped forms', () => {
  const patterns = secretPatterns(['пароль"/x', '']);
  const scanner = patterns.byteScanner();
  // Bytes are pushed one at a time. Two dots take 0 and 1, six two-byte letters take 2 to 13, the
  // quote is 14, the slash 15 and the "x" 16, where the match completes.
  expect([...Buffer.from('..пароль"/x.')].map((byte) => scanner.push(Uint8Array.of(byte))).indexOf(true)).toBe(16);
  // The JSON form with an escaped slash and the percent-encoded form both match; a mere beginning
  // of the secret does not.
  expect(['пароль\\"\\/x', encodeURIComponent('пароль"/x'), 'пароль'].map((text) => patterns.inText(text))).toEqual([
    true,
    true,
    false,
  ]);
});

test('a request’s slot is freed once', () => {
  const take = createHttpSlots();
  // Takes all the slots of "a" and keeps the release function of the first.
  const [release] = Array.from({ length: HTTP_SLOTS_PER_GENERATION }, () => take('a'));
  release!();
  release!();
  take('a');
  take('b');
  // If the second release had counted, a slot would still be free here. "b" has a count of its own
  // and does not matter to "a".
  expect(() => take('a')).toThrow('ref_capacity_exhausted');
});
