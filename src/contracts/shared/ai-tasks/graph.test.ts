/*
 * Checks the measuring of JSON trees against the real JSON text, and the refusal of values which
 * that text wouldn't carry unchanged. It also covers the search for sensitive member names and the
 * spelling of timestamps. Expected sizes come from JSON.stringify and TextEncoder, not from
 * numbers written by hand.
 */
import { expect, test } from 'vitest';
import {
  agentActionHasSensitiveKeys,
  inspectAiTaskGraph,
  inspectParsedJson,
  jsonStringBytes,
  rawUtf8Bytes,
  validateAgentActionGraph,
} from './graph.ts';
import { AI_TASK_GRAPH_LIMITS } from './limits.ts';
import { isAiTimestamp } from './values.ts';

const shared = { a: 1 };
const sized = (text: string): number => new TextEncoder().encode(JSON.stringify(text)).length;

test.each(['', '\u0001', '\ud800', '😀', '"\\/\n\b\f\t\r\u001f\u007f', 'ж€\udc00\ud83d', 'plain'])(
  'a text counts as much as its JSON (%j)',
  (text) => {
    expect(jsonStringBytes(text)).toBe(sized(text));
  },
);

test('a lone surrogate takes three bytes raw', () => {
  expect(rawUtf8Bytes('\udc00')).toBe(3);
});

test('a tree is measured as its JSON text, to the byte', () => {
  // Includes numbers whose text differs from the source: -0 becomes 0, and 1.5e300 becomes
  // 1.5e+300.
  const tree = { text: 'ж"', list: [1, -0, 1.5e300, null, true, false, [], {}], 'a"b': { '': [[]] } };
  const bytes = new TextEncoder().encode(JSON.stringify(tree)).length;
  expect(inspectAiTaskGraph(tree)).toEqual({ ok: true, bytes });
  expect(validateAgentActionGraph(tree, bytes)).toBe(true);
  // The limit is inclusive: the exact size passes above, one byte less fails.
  expect(inspectAiTaskGraph(tree, bytes - 1)).toEqual({ ok: false, reason: 'bytes' });
  expect(inspectParsedJson(JSON.parse(JSON.stringify(tree)))).toEqual({ ok: true, bytes });
});

const nested = (depth: number): unknown => (depth === 0 ? 1 : [nested(depth - 1)]);

// A hole with a named member has as many keys as a full list of one, so counting keys isn't
// enough; it is refused because "length" then stands where the index should. The proxy's trap
// returns undefined, which makes Reflect.ownKeys throw.
test.each([
  ['a hole', Array(1)],
  ['a named member of a list', Object.assign([1], { x: 1 })],
  ['a hole and a named member', Object.assign(Array(1), { x: 1 })],
  ['a hidden member', Object.defineProperty({}, 'a', { value: 1 })],
  ['a computed member', Object.defineProperty({}, 'a', { get: () => 1, enumerable: true })],
  ['a symbol', { [Symbol('a')]: 1 }],
  ['a record reached twice', [shared, shared]],
  ['infinity', [Infinity]],
  ['an absent member', { a: undefined }],
  ['a function', { toJSON: () => 1 }],
  ['an instance', new Date()],
  ['a member that throws', new Proxy({}, { ownKeys: () => [][0]! })],
  ['too deep a value', nested(AI_TASK_GRAPH_LIMITS.maxDepth + 1)],
  ['too long a list', Array(AI_TASK_GRAPH_LIMITS.maxArrayItems + 1).fill(0)],
])('%s is no JSON tree', (_name, value) => {
  expect(validateAgentActionGraph(value, 1024 * 1024)).toBe(false);
});

test('names are sensitive whatever their case and punctuation', () => {
  const judged = ['api_key', 'API-Key', 'apiKey', 'a.p.i key'].map((name) =>
    agentActionHasSensitiveKeys([{ [name]: 1 }]),
  );
  expect(judged).toEqual([true, true, true, true]);
  // Only whole names count, so inputTokens passes, and so does "password" as a value. The next
  // line is true without any sensitive name, because one record is reached twice.
  expect(agentActionHasSensitiveKeys({ inputTokens: 1, keys: ['password'] })).toBe(false);
  expect(agentActionHasSensitiveKeys([shared, shared])).toBe(true);
});

test('an instant has exactly one or two spellings', () => {
  const good = ['2024-05-01T10:00:00Z', '2024-05-01T10:00:00.000Z', '2024-05-01T10:00:00.120Z'];
  // A fraction needs three digits, the zone must be a capital Z, and the day must exist.
  const bad = [
    '2024-05-01T10:00:00.5Z',
    '2024-05-01T10:00:00+00:00',
    '2024-05-01T10:00:00z',
    '2024-02-30T10:00:00Z',
    5,
  ];
  expect([...good, ...bad].filter(isAiTimestamp)).toEqual(good);
});
