/*
 * Runs patches against a small ledger and compares what comes out, from single replacements and
 * splices to refused operations and the size limit. Most cases go through `apply`, which encodes
 * the operations, applies them to the same base text and parses the result. The base is a string,
 * so no case can see the changes of another.
 */
import { expect, test } from 'vitest';
import { AGENT_LEDGER_WIRE_MAX_CHARS, applyAgentLedgerPatch, isAgentLedgerPatch } from './ledger-patches.ts';

const base = '{"text":"aXc","list":[1,2],"b":{"a":1}}';
const apply = (...operations: object[]): unknown => JSON.parse(applyAgentLedgerPatch(base, JSON.stringify(operations)));
const splice = (path: unknown[], at: number, remove: number, insert: unknown) => ({ path, at, remove, insert });

test('a patch replaces members and parts of texts and lists, one after the other', () => {
  expect(apply(splice(['text'], 1, 1, 'b'))).toMatchObject({ text: 'abc' });
  expect(apply(splice(['list'], 2, 0, [{ a: 1 }]), { path: ['list', 2, 'a'], value: 3 })).toMatchObject({
    list: [1, 2, { a: 3 }],
  });
  // The empty path replaces the whole document with [1], and the splice then works on that new
  // list, not on the base.
  expect(apply({ path: [], value: [1] }, splice([], 0, 1, []))).toEqual([]);
  // Even a patch without operations rewrites the text: members are sorted and a line break ends
  // it.
  expect(applyAgentLedgerPatch(base, '[]')).toBe('{"b":{"a":1},"list":[1,2],"text":"aXc"}\n');
});

test.each([
  [{ path: ['new'], value: 1 }],
  [{ path: ['list', 2], value: 1 }],
  [{ path: ['list', 'length'], value: 1 }],
  [{ path: ['b', 0], value: 1 }],
  [{ path: ['toString'], value: 1 }],
  [{ path: ['__proto__', 'x'], value: 1 }],
  [{ path: ['b'], value: 1, extra: 1 }],
  [splice(['text'], 0, 0, ['b'])],
  [splice(['list'], 1, 2, [])],
  [splice(['list'], 3, 0, [])],
])('%j changes nothing', (operation) => {
  expect(() => apply(operation)).toThrow('agent_ledger_patch_invalid');
});

test('a patch is text, whole characters and all', () => {
  // The escape in the fourth text is resolved by this source, so the patch holds a real half of a
  // character.
  const bad = ['', '{}', '[', '[{"path":["a"],"value":"\ud800"}]', '[1]', 5, null];
  expect(bad.some(isAgentLedgerPatch)).toBe(false);
});

test('the result fits the wire to the byte', () => {
  // The frame takes 8 units, so `start` with its line break comes to 8 below the limit. Four 'ж'
  // add 8 bytes but only 4 units, which fills the limit in bytes; one more 'a' exceeds it while
  // the length is still below.
  const room = AGENT_LEDGER_WIRE_MAX_CHARS - '["",""]\n'.length;
  const start = JSON.stringify(['', 'x'.repeat(room - 8)]);
  const withText = (text: string) => applyAgentLedgerPatch(start, JSON.stringify([{ path: [0], value: text }]));
  expect(withText('жжжж')).toHaveLength(AGENT_LEDGER_WIRE_MAX_CHARS - 4);
  expect(() => withText('жжжжa')).toThrow('ledger_limit_exceeded');
});
