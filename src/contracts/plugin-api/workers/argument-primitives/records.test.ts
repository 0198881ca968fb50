/** The records that pass between window and host, or from either to a worker, and are no method's arguments. */
import { expect, test } from 'vitest';
import { isAgentSessionOpenIntent } from '../../agents/refs.ts';
import { isPluginConfigTargetMutationResult } from '../../configuration/mutation-result.ts';
import { pluginHttpTransferOptionsOk, pluginScopedHttpOptionsOk } from '../../http/request-options.ts';
import { pluginNativeEntityDisplayText } from '../../native/entities.ts';
import { pluginAssetTextPage } from '../../packages/asset-pages.ts';
import { PLUGIN_ASSET_TEXT_LIMITS } from '../../packages/limits.ts';
import { isPluginSecretBindingWire } from '../../secrets/binding-wires.ts';
import { isPluginServiceControlResponse, isPluginSubscriptionSourcePacket } from '../../services/control.ts';
import { isPluginServiceRefDeriveArgs } from '../../services/ref-delegation.ts';
import { isPluginSidecarSecretLanesWire, isSidecarRequest } from '../../sidecars/secret-lanes.ts';
import { mintPluginViewRecordId, mintPluginViewRuntimeId } from '../../views/ids.ts';
import { mintPluginContainerClaim } from '../container.ts';
import { PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { isPluginWorkerHostMessage } from '../messages/table.ts';
import { hostileValues, withHostileMembers } from '../testing/hostile-values.ts';
import { HANDLE, LOCATION, REF, SECRET_REF } from '../testing/sample-calls.ts';
import { isPluginFileEditorResponse } from './file-editor.ts';
import { assertGitStatusProjectionAppend, gitStatusProjectionAppendBytes } from './git-status.ts';
import { isNativeRunOptions } from './native-calls.ts';
import { isPluginViewMountInstance } from './views.ts';

/**
 * Runs the checks of the plugin contracts against records that should pass and records that should
 * not. Most cases are rows of `RECORDS`, which hold one valid record and small changes to it; a
 * single parameterised test lays each change over the record and asks the row's check. The tests
 * after it cover what a table of yes and no can't show: a getter in place of a value, argument
 * lists of different length, and functions that answer with a text, a page or a number of bytes.
 * The constants below are shared between rows.
 */
const viewId = mintPluginViewRuntimeId();
/**
 * Spread into the control answer and the source packet. Two of its members are made anew on each
 * run, so no expectation may name their values.
 */
const session = { pluginId: 'acme', sessionId: crypto.randomUUID(), generation: mintPluginContainerClaim() };
/**
 * The ledger row shows the bounds around this valid intent: generation 0 and a task id with a line
 * break are both refused.
 */
const intent = { taskId: 't', attemptId: 'a', generation: 1 };
/**
 * The event as a source packet carries it. The same event with `subscriptionRevision` and
 * `subscriptionId` added is one of that row's bad changes.
 */
const saved = { protocol: 3, type: 'file-saved', path: '/a' };
/**
 * Wraps `hidden` in the bindings of a single entity, so that a row can vary these members alone:
 * `{ name: 'n' }` passes, `{ '1a': '' }` does not.
 */
const payload = (hidden: object) => ({ bindings: { at: { entity: { projector: 'p', kind: 'k', hidden } } } });
/**
 * Marks a member that a change takes away. `passes` filters out whatever is undefined, so the
 * check sees a record without the key and not a key that holds undefined.
 */
const absent = undefined;

/** A check, a record that passes, changes with which it still does, and changes with which it doesn't. */
const RECORDS: Record<string, readonly [(value: unknown) => boolean, object, good: object[], bad: object[]]> = {
  'a mount instance': [
    (value) => isPluginViewMountInstance(value, viewId),
    { viewId, params: { a: 1 }, paramsRevision: 0, restore: { enabled: false }, documents: { body: REF } },
    [{ restore: { enabled: true, revision: 1, state: null } }],
    [
      { viewId: mintPluginViewRuntimeId() },
      { restore: { enabled: false, revision: 1 } },
      { params: { a: [mintPluginViewRecordId()] } },
      { documents: { [mintPluginViewRecordId()]: REF } },
    ],
  ],
  "a native run's options": [
    isNativeRunOptions,
    { cwd: { root: REF, relativePath: 'a' }, timeoutMs: 900_000, ...payload({ name: 'n' }) },
    [{ cwd: absent, location: LOCATION }, { bindings: { at: { resource: REF } } }],
    [{ location: LOCATION }, { timeoutMs: 900_001 }, { cwd: 'a\0' }, payload({ '1a': '' }), { bindings: { at: {} } }],
  ],
  "a file editor's answer": [
    isPluginFileEditorResponse,
    { ticket: 't', generation: 'g', phase: 'prepare', ok: true, format: { encoding: 'utf8', eol: 'lf' } },
    [
      { phase: 'commit', format: absent },
      { ok: false, format: absent, code: 'file_editor_dirty' },
    ],
    [{ format: absent }, { code: 'file_editor_dirty' }, { ok: false, code: 'file_editor_dirty' }, { phase: 'release' }],
  ],
  'a ledger message': [
    isPluginWorkerHostMessage,
    { protocol: 3, type: 'agent-ledger-changed', digest: 'a'.repeat(64), openSession: intent },
    [{ openSession: absent }],
    [{ openSession: { ...intent, taskId: 'a\nb' } }, { openSession: { ...intent, generation: 0 } }, { text: '' }],
  ],
  'an ingress message': [
    isPluginWorkerHostMessage,
    {
      protocol: 3,
      type: 'agent-task-ingress',
      ingress: 'i-1',
      task: { handle: HANDLE, aclRevision: HANDLE },
      revision: 0,
      kind: 'k',
      trust: 'untrusted',
      content: {},
    },
    [],
    [{ trust: 'trusted' }, { content: NaN }, { task: REF }],
  ],
  "a configuration change's result": [
    (value) => isPluginConfigTargetMutationResult(value, ['a']),
    { outcome: 'applied', mutationRevision: HANDLE, targets: [{ localId: 'a', state: 'unchanged' }] },
    [
      { outcome: 'partial', targets: [{ localId: 'a', state: 'failed', errorCode: 'io' }] },
      { outcome: 'dismissed', mutationRevision: absent, targets: [] },
    ],
    [
      { outcome: 'partial' },
      { targets: [{ localId: 'b', state: 'applied' }] },
      { outcome: 'cancelled', mutationRevision: absent },
    ],
  ],
  "a scoped request's options": [
    (value) => pluginScopedHttpOptionsOk(value, isPluginSecretBindingWire),
    {
      method: 'POST',
      body: 'AA==',
      bodyEncoding: 'base64',
      bindings: { key: { members: [{ key: 'a', binding: { text: 't' } }] } },
    },
    [{ bindings: { key: { secret: SECRET_REF } }, timeoutMs: 120_000, headers: { a: 'b' } }],
    [
      { body: absent },
      { body: 'A===' },
      { body: 'AAAAA' },
      { headers: { a: 'b\r\nc: d' } },
      { headers: Object.fromEntries(Array.from('abcdefgh', (name) => [name, 'v'.repeat(8192)])) },
      { bindings: { key: { resource: REF } } },
      { responseCaptureIds: ['a', 'a'] },
    ],
  ],
  "a download's options": [
    (value) => pluginHttpTransferOptionsOk(value, isPluginSecretBindingWire),
    { maxBytes: 1, durability: 'atomic' },
    [],
    [{ maxBytes: 0 }, { method: 'GET' }, { idleTimeoutMs: 2 ** 40 }],
  ],
  'a request with secrets': [
    isSidecarRequest,
    { method: 'POST', timeoutMs: 1, body: '' },
    [],
    [{ method: 'GET' }, { body: absent }],
  ],
  'its lanes': [
    isPluginSidecarSecretLanesWire,
    { secrets: {}, networkEndpoints: { at: { handle: REF } } },
    [{ packageRoots: { $a: { lease: REF } } }],
    [
      { secrets: absent },
      { secrets: { a: { draft: 'd' } } },
      { packageRoots: Object.fromEntries(Array.from('abcde', (name) => [name, { lease: REF }])) },
    ],
  ],
  'a control answer': [
    isPluginServiceControlResponse,
    { ticket: crypto.randomUUID(), ...session, phase: 'spend', ok: true },
    [
      { phase: 'hold', held: false },
      { phase: 'hold', held: true, expiresAt: 1 },
      { phase: 'document-derive', ref: REF },
      { ok: false, code: 'plugin_revoked' },
    ],
    [
      { phase: 'release' },
      { held: false },
      { phase: 'hold' },
      { phase: 'hold', held: true, expiresAt: 0 },
      { ok: false, code: 'other' },
      { ticket: absent },
    ],
  ],
  'a source packet': [
    isPluginSubscriptionSourcePacket,
    { ...session, kind: 'fileSave', revision: 1, seq: 1, event: saved },
    [],
    [{ kind: 'theme' }, { revision: 0 }, { event: { ...saved, subscriptionRevision: 1, subscriptionId: 's' } }],
  ],
};

test.each(Object.entries(RECORDS))('%s', (_name, [check, record, good, bad]) => {
  // The merge is shallow: a change to `restore` or `bindings` replaces the whole member, so it has
  // to be written out in full. `{ cwd: absent, location: LOCATION }` drops `cwd` and adds
  // `location`.
  const passes = (change: object) =>
    check(Object.fromEntries(Object.entries({ ...record, ...change }).filter(([, value]) => value !== absent)));
  // The empty change stands for the record itself. Comparing the list of failing changes with `[]`
  // makes a failure print the changes at fault.
  expect([{}, ...good].filter((change) => !passes(change))).toEqual([]);
  // This proves something only because the unchanged record has passed above: a refusal must then
  // come from the change.
  expect(bad.filter(passes)).toEqual([]);
  // The answers are ignored on purpose. What counts is that no check throws, whatever stands in a
  // member; a throw would fail the test.
  for (const value of withHostileMembers(record, hostileValues())) check(value);
});

test('an intent has no computed member', () => {
  // The getter returns the very text that passes as a plain value, and redefining the member keeps
  // it enumerable, so only its being computed can lead to the refusal. The copy leaves the shared
  // `intent` as it was.
  expect(isAgentSessionOpenIntent(Object.defineProperty({ ...intent }, 'taskId', { get: () => 't' }))).toBe(false);
});

test('only a resource is derived with a list of kinds, and a document not by the host', () => {
  // `kinds` is a rest parameter, so leaving it out gives a list of six entries and not a seventh
  // that is undefined.
  const derives = (kind: string, ...kinds: unknown[]) =>
    isPluginServiceRefDeriveArgs(['p1', 'p2', REF, kind, 'read', 'call', ...kinds]);
  expect([derives('RootRef'), derives('ResourceRef', ['generated'])]).toEqual([true, true]);
  // All three must be refused: a root with a list of kinds, a resource without one, and a
  // document.
  expect([derives('RootRef', ['generated']), derives('ResourceRef'), derives('DocumentRef')]).not.toContain(true);
});

test('the window shows Compose files as a list, and never what scopes an entity', () => {
  // The blank entry between the commas must vanish from the shown list and leave no empty place
  // between the separators.
  const hidden = { configFiles: '/a.yml, ,/b.yml', generation: 'g', count: 1 };
  const shown = (field: string, fields: object = hidden) =>
    pluginNativeEntityDisplayText('docker.compose-projects@1', fields, field);
  // `constructor` is no member of `hidden` but is inherited by every plain object; null shows that
  // such names aren't looked up. The arrow around `shown` matters, since `map` would otherwise
  // pass the index as `fields`.
  expect(['configFiles', 'generation', 'count', 'constructor'].map((field) => shown(field))).toEqual([
    '/a.yml · /b.yml',
    null,
    null,
    null,
  ]);
  // A lone `-` empties the whole text instead of being skipped like a blank, and the answer is an
  // empty text, not null.
  expect(shown('configFiles', { configFiles: '/a.yml,-' })).toBe('');
});

test('an asset is read in pages, and from no offset but a whole one inside it', () => {
  const { pageChars } = PLUGIN_ASSET_TEXT_LIMITS;
  // One character longer than a page, so the second page holds just the `b`.
  const text = `${'a'.repeat(pageChars)}b`;
  expect(pluginAssetTextPage(text, 0)?.nextOffset).toBe(pageChars);
  expect(pluginAssetTextPage(text, pageChars)).toEqual({ text: 'b', nextOffset: text.length, totalChars: text.length });
  // The end itself is a valid offset and gives an empty page, so a reader that follows
  // `nextOffset` to the end meets no error.
  expect(pluginAssetTextPage(text, text.length)?.text).toBe('');
  // Before the start, between two characters, not a number, and one past the end.
  for (const offset of [-1, 0.5, NaN, text.length + 1]) {
    expect(() => pluginAssetTextPage(text, offset)).toThrow('plugin_asset_page_invalid');
  }
});

test('pages of git status add up to what one call could have carried', () => {
  const paths = (modified: string[], added: string[] = []) => ({ modified, added });
  // Five letters of two bytes each. With a running total of 0 passed in, the path `/p` isn't
  // counted.
  expect(gitStatusProjectionAppendBytes('/p', paths([]), paths(['ййййй']), 0)).toBe(10);
  // Without a running total the path (2) and the earlier `a` (1) count as well. The new modified
  // path adds 10 and one for joining it to the `a`; `b` and `c` add 2 and one between them.
  expect(gitStatusProjectionAppendBytes('/p', paths(['a']), paths(['ййййй'], ['b', 'c']))).toBe(2 + 1 + 11 + 3);
  // Filled so far that exactly one more entry fits.
  const prior = paths(Array.from({ length: PLUGIN_WORKER_LIMITS.valueItems - 17 }, () => 'a'));
  expect(assertGitStatusProjectionAppend('/p', prior, paths(['a']), 0)).toBe(2);
  // Entries of both lists count together: one modified and one added path are already too many.
  expect(() => assertGitStatusProjectionAppend('/p', prior, paths(['a'], ['b']), 0)).toThrow(RangeError);
  // Here the number of entries is tiny, and the running total alone exceeds the budget.
  expect(() => assertGitStatusProjectionAppend('/p', paths([]), paths(['a']), 2 ** 40)).toThrow('projection_budget');
});
