/*
 * Feeds the planners of sensitive refs small changes to one valid request and compares the single
 * word each answer comes down to. The shared helper spreads a change over the request, hands the
 * planner an optional second argument, and then runs the same planner over hostile values to show
 * that it doesn't throw. Tests outside the tables check what one word can't show: the exact ref
 * given back, the body left after a capture, the order of retained leaves and the filling of a
 * draft.
 */
import { describe, expect, test, vi } from 'vitest';
import { parseJsonKeepingNumbers } from '../../shared/json/kept-numbers.ts';
import { hostileValues, withHostileMembers } from '../workers/testing/hostile-values.ts';
import { HANDLE, REF, SECRET_REF } from '../workers/testing/sample-calls.ts';
import { capturePluginSecrets, planPluginCapturedSecretUse, planPluginSecretCapture } from './captures.ts';
import { captureSecretDraftResponse, fillSecretDraft } from './draft-test.ts';
import { SECRET_DRAFT_PLACEHOLDER as MARK } from './drafts.ts';
import { readJsonPointer } from './json-pointer.ts';
import { PLUGIN_SENSITIVE_REF_LIMITS as LIMITS } from './limits.ts';
import { pluginSecretRefIssue } from './refs.ts';
import { planPluginSecretWrite } from './secret-write.ts';
import { planPluginSensitiveText } from './sensitive-text.ts';

function told(answer: { ok: boolean; refusal?: string; outcome?: string }): string {
  // A refusal wins over an outcome. An accepted plan that names no outcome, such as a capture
  // plan, reads as "ok".
  return answer.refusal ?? answer.outcome ?? 'ok';
}

/** Each change to the request gives its outcome, and nothing in it makes the planner throw. */
function plans(
  plan: (request: never, second: never) => { ok: boolean },
  request: object,
  cases: [object, string, object?][],
) {
  // The spread is shallow: a change replaces a whole top-level member, so a case that alters one
  // field of a draft must spread the rest of it again. The third element of a row becomes the
  // planner's second argument, and is an empty object when left out.
  test.each(cases)('%j: %s', (change, expected, second = {}) => {
    expect(told(plan({ ...request, ...change } as never, second as never))).toBe(expected);
  });
  test('takes anything', () => {
    // There is nothing to expect: a throw is the only way to fail. The same value goes in as both
    // arguments, so the context is tried with it as well as the request.
    for (const value of withHostileMembers(request, hostileValues())) plan(value as never, value as never);
  });
}

test('a ref that would disclose something is told from one that is only malformed', () => {
  // "byteLength" is caught because its lower-case form contains "length", while "other" contains
  // no forbidden word and is merely unknown. A numeric revision fails the test for texts and
  // flags. A kind of true passes that test as a flag and is stopped only by the rule for kinds.
  expect(
    [{}, { byteLength: '3' }, { other: '' }, { revision: 1 }, { kind: true }].map((change) =>
      pluginSecretRefIssue({ ...SECRET_REF, ...change }),
    ),
  ).toEqual([
    null,
    'a SecretRef may never carry byteLength: length is the value or a measurement of it',
    'a SecretRef has no field other',
    'a SecretRef carries only opaque strings and flags, and revision is neither',
    'a SecretRef kind must be one of utf8-text, opaque-bytes',
  ]);
});

describe('a protected text', () => {
  // The text is one character but two UTF-8 bytes, so counting characters instead of bytes would
  // show up below.
  const mint = {
    ...REF,
    source: 'native-projector',
    class: 'absolute-path',
    view: 'v',
    protectedLeaf: true,
    text: 'я',
  };
  // When source and class are both wrong, the source is reported. In the last row the held bytes
  // are one short of the ceiling and the text adds two, which is one too many.
  plans(planPluginSensitiveText, mint, [
    [{ source: 'other', class: 'other' }, 'sensitive_text_source_unsupported'],
    [{ protectedLeaf: 1 }, 'sensitive_text_source_unsupported'],
    [{ view: '' }, 'sensitive_text_view_required'],
    [{ source: 'stored-secret', secretKind: 'opaque-bytes' }, 'secret_kind_mismatch'],
    [{ text: null, textBytes: LIMITS.sensitiveText.textBytes + 1 }, 'sensitive_text_too_large'],
    [{}, 'ref_capacity_exhausted', { bytes: LIMITS.sensitiveText.bytesPerGeneration - 1 }],
  ]);
  test('gives a ref that holds nothing of it', () => {
    // Text, view and source stay out of the ref. The size is returned beside it, where the caller
    // can count it without the plugin's ref carrying a measure.
    const ref = { ...REF, present: true, class: 'absolute-path' };
    expect(planPluginSensitiveText(mint)).toEqual({ ok: true, ref, bytes: 2 });
  });
});

describe('writing a secret', () => {
  // The draft below has exactly the 8 bytes allowed here, so the row with 9 tests the first size
  // that is refused.
  const slot = { kind: 'utf8-text', cardinality: 'record', maxRecords: 2, maxBytes: 8 };
  const draft = { kind: 'utf8-text', bytes: 8, changed: true };
  const create = {
    operation: 'create',
    slot,
    selector: { recordId: 'a' },
    draft,
    expected: 'absent',
    handle: HANDLE,
    nextRevision: HANDLE,
  };
  const empty = { current: null, backend: 'available' };
  // The slot is at its limit of two records, yet a replacement still fits, because only a new
  // record is counted against maxRecords.
  const full = { current: { revision: REF.revision }, backend: 'available', records: 2 };
  // Creating over a stored value is a conflict even when the slot is also full, since revisions
  // are compared before room. A clear succeeds with the store unavailable because it is answered
  // before the backend is looked at. Clearing an empty coordinate is "unchanged" if the caller
  // expected "absent", but a conflict if it expected a ref.
  plans(planPluginSecretWrite, create, [
    [{}, 'set', empty],
    [{}, 'secret_revision_conflict', full],
    [{}, 'secret_slot_capacity', { ...empty, records: 2 }],
    [{}, 'secret_store_unavailable', { ...empty, backend: 'unavailable' }],
    [{ operation: 'replace', expected: SECRET_REF }, 'set', full],
    [{ operation: 'replace', expected: { ...SECRET_REF, revision: HANDLE } }, 'secret_revision_conflict', full],
    [{ operation: 'clear', expected: SECRET_REF, draft: {} }, 'deleted', { ...full, backend: 'unavailable' }],
    [{ operation: 'clear', expected: SECRET_REF, draft: {} }, 'secret_revision_conflict', empty],
    [{ operation: 'clear', draft: {} }, 'unchanged', empty],
    [{ draft: { ...draft, bytes: 9 } }, 'secret_slot_capacity', empty],
    [{ draft: { ...draft, kind: 'opaque-bytes' } }, 'secret_kind_mismatch', empty],
    [{ selector: { recordId: 'a:b' } }, 'secret_selector_invalid', empty],
    [{ selector: { recordId: '-Xk_9' } }, 'set', empty],
  ]);
});

describe('capturing from an answer', () => {
  const allowed = { allowedSecretSlots: ['key'], allowedHttpBindings: [{ originScopeId: 'api', slotId: 'bearer' }] };
  // The cap applies to each leaf: "aaaa" just fits in the 4 bytes.
  const declared = (id: string) => ({ id, methods: ['POST'], maxBytes: 4, jsonPointer: `/auth/${id}`, ...allowed });
  const declarations = [declared('a'), declared('b')];
  const plan = { captures: declarations.map((declaration) => ({ id: declaration.id, declaration })) };
  // 299 is the last status that is accepted; the table below refuses 300.
  const answer = {
    plan,
    status: 299,
    contentType: 'application/json',
    handles: { a: HANDLE, b: HANDLE },
    revision: HANDLE,
  };

  // Two captures are asked for, so 31 refs already held would make 33 against a ceiling of 32.
  plans(planPluginSecretCapture, { requestedIds: ['a', 'b'], declarations, method: 'POST' }, [
    [{}, 'ok'],
    [{ requestedIds: ['a', 'a'] }, 'response_capture_duplicate'],
    [{ requestedIds: ['c'] }, 'response_capture_not_declared'],
    [{ method: 'GET' }, 'response_capture_method_mismatch'],
    [{ redirectScopeIds: ['cdn'] }, 'redirect_requires_new_call'],
    [{}, 'ref_capacity_exhausted', { refs: LIMITS.captured.refsPerInstallation - 1 }],
  ]);
  plans(capturePluginSecrets, { ...answer, body: { auth: { a: 'aaaa', b: 'b' }, more: 1 } }, [
    [{ status: 300 }, 'response_secret_capture_invalid'],
    [{ contentType: 'application/ld+json' }, 'response_secret_capture_invalid'],
    [{ redirected: true }, 'redirect_requires_new_call'],
    [{ handles: {} }, 'invalid_captured_secret_ref'],
  ]);
  // The lifetime includes its last millisecond: issued at 1, the ref still works at 300001 and has
  // expired at 300002.
  plans(
    planPluginCapturedSecretUse,
    { use: 'secret-slot', ref: REF, declaration: allowed, target: 'key', mode: 'tx', issuedAt: 1 },
    [
      [{ now: 1 + LIMITS.captured.lifetimeMs }, 'staged-set'],
      [{ now: 2 + LIMITS.captured.lifetimeMs }, 'captured_secret_expired'],
      [{ target: 'other' }, 'captured_secret_target_not_allowed'],
      [{ use: 'http-binding', target: { originScopeId: 'api', slotId: 'bearer' } }, 'bound'],
      [
        { use: 'http-binding', target: { originScopeId: 'cdn', slotId: 'bearer' } },
        'captured_secret_target_not_allowed',
      ],
    ],
  );

  test('takes the leaves out of a copy, and leaves the rest as it was written', () => {
    // The id is 2^53 + 1, which a plain number would round to 9007199254740992. The "__proto__"
    // member is an own key of the parsed body and must survive the copy as data.
    const text = '{"auth":{"a":"яя","b":"b","id":9007199254740993},"__proto__":[{}]}';
    const body = parseJsonKeepingNumbers(text);
    const retain = vi.fn<(id: string, text: string) => void>();
    const result = capturePluginSecrets({ ...answer, body, retain });
    // Five protected bytes are four for the two Cyrillic letters and one for "b".
    expect(result.ok && [JSON.stringify(result.body), result.protectedBytes]).toEqual([
      '{"auth":{"id":9007199254740993},"__proto__":[{}]}',
      5,
    ]);
    // The caller's body still prints as the original text, and the leaves were retained in the
    // order of the plan.
    expect([JSON.stringify(body), retain.mock.calls.flat()]).toEqual([text, ['a', 'яя', 'b', 'b']]);
  });

  // The first leaf is valid in every row, so an untouched retain shows that all leaves are checked
  // before any is kept. The second is in turn not a text, empty, broken by a newline, six bytes
  // long against a cap of four, and a list.
  test.each([1, '', 'a\nb', 'яяя', ['b']])('keeps nothing when the second leaf is %j', (b) => {
    const retain = vi.fn<() => void>();
    expect(capturePluginSecrets({ ...answer, body: { auth: { a: 'a', b } }, retain }).ok).toBe(false);
    expect(retain).not.toHaveBeenCalled();
  });
});

test('a pointer names own members of records', () => {
  const root = { '': 1, '~1': 2, 'a/b': 3, list: [4] };
  // "/~01" finds the member "~1" only because "~1" is unescaped before "~0"; the other order would
  // turn it into "/". "/constructor" finds nothing, since inherited members don't count.
  const found = ['/', '/~01', '/a~1b', '/list/0', '/constructor', ''].map((pointer) => readJsonPointer(root, pointer));
  expect(found).toEqual([1, 2, 3, undefined, undefined, undefined]);
});

describe('testing a draft', () => {
  test('puts the secret, as it is, into headers and body', () => {
    const request = { url: MARK, headers: { key: `${MARK}:${MARK}` }, body: `<${MARK}>` };
    // "$&" and "$$" have a special meaning in a replacement string, so the secret must go in
    // literally. The URL keeps its mark.
    expect(fillSecretDraft(request, '$&$$')).toEqual({ url: MARK, headers: { key: '$&$$:$&$$' }, body: '<$&$$>' });
  });

  // A path that leads nowhere gives null and isn't a failure. An echo is found inside a longer
  // text too, and 1e999 is refused as a leaf because it is beyond the range of a number.
  test.each([
    ['{"a":[{"b":"me"}]}', 'me'],
    ['{"a":"text"}', null],
    ['{"a":[{"b":"is hunter2!"}]}', 'capture_echoed_secret'],
    ['{"a":[{"b":1e999}]}', 'capture_leaf_unsupported'],
    ['{"a":[{"b":{}}]}', 'capture_leaf_unsupported'],
    ['<html>', 'capture_body_unreadable'],
  ])('reads %s as %j', (body, expected) => {
    const answer = captureSecretDraftResponse(body, { pointers: ['/a/0/b'] }, 'hunter2');
    expect(answer.ok ? answer.captured['/a/0/b'] : answer.reason).toBe(expected);
  });
});
