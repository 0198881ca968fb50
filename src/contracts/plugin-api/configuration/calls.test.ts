/*
 * Fixes the verdicts of the configuration guards with tables of inputs and expected answers. The
 * constants hold values that pass as they stand; a refused row typically changes one thing in
 * them, so its verdict can be traced to that change. The samples for opaque and secret references
 * come from the shared worker fixtures.
 */
import { expect, test } from 'vitest';
import { REF, SECRET_REF } from '../workers/testing/sample-calls.ts';
import { isPluginConfigApplyManyCall, isSemanticParams, pluginConfigApplyManyIssue } from './apply-many.ts';
import {
  isPluginConfigAutomationConfigureResult,
  isPluginConfigAutomationInspection,
  isPluginConfigAutomationStatus,
} from './automation.ts';

/**
 * A source's generation has to pass the same check as a reference's revision, so the sample's is
 * borrowed.
 */
const source = { sourceId: 'mcp-registry', generation: REF.revision };
const request = { localId: 'mcp', operationId: 'put', params: { scope: 'machine' }, bindings: { registry: source } };
const options = { idempotencyKey: 'k' };
/**
 * The only target and operation known to the first table; "other" and "drop" fail against it.
 */
const declared = [{ id: 'mcp', operations: ['put'] }];

// The rows follow the order of the checks. Seventeen copies of one request are also duplicates,
// yet the count is judged first. The list with an extra property has a valid length, so only its
// form is at fault. The duplicate is a spread copy, which shows that the equal localId counts and
// not the identity of the object.
test.each<[unknown, unknown, string | undefined]>([
  [[request], options, undefined],
  [[{ ...request, bindings: { a: REF, b: SECRET_REF } }], options, undefined],
  [[], options, 'request_count_invalid'],
  [Array(17).fill(request), options, 'request_count_invalid'],
  ['none', options, 'requests_invalid'],
  [Object.assign([request], { more: 1 }), options, 'requests_invalid'],
  [[request], { ...options, path: '/' }, 'options_invalid'],
  [[{ ...request, file: '/' }], options, 'request_shape_invalid'],
  [[request, { ...request }], options, 'target_duplicate'],
  [[{ ...request, localId: 'other' }], options, 'target_undeclared'],
  [[{ ...request, operationId: 'drop' }], options, 'operation_undeclared'],
  [[{ ...request, params: { dbPath: 'a' } }], options, 'params_invalid'],
  [[{ ...request, bindings: { registry: { ...source, value: 1 } } }], options, 'bindings_invalid'],
])('a call with %j and %j: %s', (requests, given, code) => {
  expect(pluginConfigApplyManyIssue(requests, given, declared)?.code).toBe(code);
});

test('whoever knows no manifest judges the form alone', () => {
  // The target "other" is undeclared in the table above, but passes where no manifest is given.
  expect(isPluginConfigApplyManyCall([{ ...request, localId: 'other' }], options)).toBe(true);
  expect(isPluginConfigApplyManyCall([request, { ...request }], options)).toBe(false);
});

const shared = {};
/**
 * Yields depth + 1 objects: nested(8) has its innermost at depth 8, the last one allowed.
 */
const nested = (depth: number): unknown => (depth === 0 ? {} : { a: nested(depth - 1) });

// The long text is 32768 letters of two bytes, exactly 65536, and the one-letter key brings it a
// byte over the limit. JSON.parse is needed to get "__proto__" as a real key, since an object
// literal would set the prototype instead. Array(2) has holes, not values. The shared object forms
// no cycle and is still refused.
test.each<[unknown, boolean]>([
  [{ host: 'a', list: [1, null, true] }, true],
  [nested(8), true],
  [nested(9), false],
  [{ a: shared, b: shared }, false],
  [{ 'Api-Token': 1 }, false],
  [{ tokenizer: 1 }, false],
  [{ backup_dir: 1 }, false],
  [JSON.parse('{"__proto__": 1}'), false],
  [{ a: Array(2) }, false],
  [{ a: Number.NaN }, false],
  [{ a: undefined }, false],
  [{ a: 'я'.repeat(32 * 1024) }, false],
  [[], false],
])('parameters like %j: %s', (params, passes) => {
  expect(isSemanticParams(params)).toBe(passes);
});

const status = { localId: 'connect', state: 'on', lastOutcome: 'never' };

// The third row keeps the state 'on', so the reason is what makes it fail.
test.each<[unknown, boolean]>([
  [status, true],
  [{ ...status, state: 'blocked', blockedReason: 'publisher-unavailable' }, true],
  [{ ...status, blockedReason: 'publisher-unavailable' }, false],
  [{ ...status, state: 'maybe' }, false],
  [{ ...status, path: '/' }, false],
])('the status %j: %s', (value, passes) => {
  expect(isPluginConfigAutomationStatus(value)).toBe(passes);
});

test('an answer is about what was asked, in that order', () => {
  const other = { ...status, localId: 'other' };
  const inspection = { revision: REF.revision, automations: [status, other] };
  expect(isPluginConfigAutomationInspection(inspection, ['connect', 'other'])).toBe(true);
  expect(isPluginConfigAutomationInspection(inspection, ['other', 'connect'])).toBe(false);
  // No ids are requested here, so the refusal comes from the repeated localId itself.
  expect(isPluginConfigAutomationInspection({ ...inspection, automations: [status, status] })).toBe(false);
  expect(isPluginConfigAutomationConfigureResult({ outcome: 'configured', status }, 'connect')).toBe(true);
  expect(isPluginConfigAutomationConfigureResult({ outcome: 'configured', status }, 'other')).toBe(false);
  expect(isPluginConfigAutomationConfigureResult({ outcome: 'cancelled' })).toBe(true);
  // A cancelled result has no room for a status, not even a valid one.
  expect(isPluginConfigAutomationConfigureResult({ outcome: 'cancelled', status })).toBe(false);
  expect(isPluginConfigAutomationConfigureResult({ outcome: 'unavailable' })).toBe(false);
});
