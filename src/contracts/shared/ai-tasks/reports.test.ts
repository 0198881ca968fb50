/*
 * Each test puts accepted and refused samples in one list, filters it with the check and expects
 * the accepted ones back in their order. One comparison thus catches both a value wrongly let
 * through and one wrongly refused.
 */
import { expect, test } from 'vitest';
import { safeEvidenceUri, stringsAreSafe } from './reports.ts';
import { matchesPluginToolSchema } from './tool-schema.ts';

// A keyword binds only values of its own type, so minLength 3 admits the number 5. A schema that
// can't be understood admits nothing: the bare word 'object', the type 'any' and the pattern '('
// refuse every sample. Under oneOf, 1 fails because it fits both branches.
test.each<[schema: unknown, good: unknown[], bad: unknown[]]>([
  [true, [1, null], []],
  [false, [], [1, null]],
  ['object', [], [{}]],
  [{ minLength: 3 }, ['a', 5], []],
  [{ type: ['integer', 'null'] }, [null, 4], [4.5, 2 ** 53, '4']],
  [{ type: 'string', pattern: 'b', maxLength: 3 }, ['abc'], ['ac', 'abcd']],
  [{ type: 'string', pattern: '(' }, [], ['(']],
  [{ type: 'number', exclusiveMinimum: 0, maximum: 1 }, [1, 0.5], [0, 1.5, Infinity]],
  [{ enum: [{ a: 1, b: 2 }] }, [{ b: 2, a: 1 }], [{ a: 1 }]],
  [{ const: null }, [null], [0]],
  [{ oneOf: [{ type: 'number' }, { type: 'integer' }] }, [1.5], [1]],
  [{ type: 'array', items: { type: 'string' }, minItems: 1 }, [['a']], [[], [1]]],
  [{ type: 'object', properties: { a: { type: 'string' } } }, [{ a: '', b: 1 }], [{ a: 1 }, []]],
  [
    { type: 'object', required: ['a'], additionalProperties: false, properties: { a: true } },
    [{ a: 1 }],
    [{}, { b: 1 }],
  ],
  [{ type: 'object', properties: {} }, [JSON.parse('{"constructor": 1}')], []],
  [{ type: 'any' }, [], [1]],
])('a tool schema admits its values and no others (%#)', (schema, good, bad) => {
  expect([...good, ...bad].filter((value) => matchesPluginToolSchema(value, schema))).toEqual(good);
});

test('a link shows no secret and leads to the web, the workbench or the project', () => {
  const good = [null, 'https://host/a?page=1', 'workspace:/src/a.ts', 'vorn://task/1'];
  const bad = [
    'http://host',
    'https://u@host',
    'https://host?X-Api-Key=1',
    'https://host?access_token=1',
    'file:///a',
    'a',
  ];
  expect([...good, ...bad].filter(safeEvidenceUri)).toEqual(good);
});

test('a text in a report is neither markup nor a link of its own', () => {
  const good = ['if a < b and c > d', 'a <1>', 'see https://x', 'https://host/a'];
  const bad = ['<b>', 'x </script >', 'JavaScript:alert(1)', 'ftp://host'];
  expect([...good, ...bad].filter((text) => stringsAreSafe([{ text }]))).toEqual(good);
  // No '>' follows any opening, so no tag is complete and the text passes. Its million characters
  // would make a search that starts anew at each opening run far too long.
  expect(stringsAreSafe('<a'.repeat(500_000))).toBe(true);
});
