/*
 * Compiles small builtin contracts and tries values on the validators that come out. `compile`
 * puts a response schema into an otherwise valid document with one operation, `ask`, so a case
 * needs to state only what it is about. The tables pair a schema with values to accept and refuse,
 * or list schemas that must not compile. The last cases look at the API methods that an answer
 * offers and at what each digest covers.
 */
import { describe, expect, it } from 'vitest';
import { compileBuiltinServiceAsset } from './contract.ts';
import { apiMethods, builtinServiceApiMethods } from './schema.ts';

const named = (name: string) => ({ type: 'definition', name });
const anyList = { type: 'array', items: { type: 'any' } };
/**
 * `base` serves both as the argument of `ask` and as the parent in the inheritance cases. `tree`
 * names itself through its array variant, so its values are APIs at any depth of nested lists.
 */
const DEFINITIONS = {
  base: { type: 'object', properties: { id: { type: 'string', nonBlank: true, maxUtf8Bytes: 4 } }, required: ['id'] },
  tree: {
    type: 'union',
    variants: [
      { type: 'api', methods: ['watch'] },
      { type: 'array', items: named('tree') },
    ],
  },
};

/**
 * `more` is spread last and replaces whole top-level fields: a case that passes `definitions`
 * loses `base` and `tree`. The operation sets its own timeout but no limits, so that an override
 * and a default can both be seen.
 */
function compile(response: object, more: object = {}) {
  return compileBuiltinServiceAsset({
    schemaVersion: 1,
    profile: 'builtin-v3',
    name: 'knowledge',
    providerVersion: 2,
    consumerVersion: 2,
    compatibility: { from: 1, to: 2 },
    requiredApiMethods: ['ask'],
    definitions: DEFINITIONS,
    operationDefaults: { events: [], timeoutMs: 30_000, limits: { requestBytes: 9, responseBytes: 9 } },
    operations: { ask: { request: { type: 'tuple', items: [named('base')] }, response, timeoutMs: 5 } },
    ...more,
  });
}

/**
 * A list that holds itself. It has no JSON text, and matched against `tree` it never reaches an
 * API, so only the bounds on matching end it.
 */
const cyclic: unknown[] = [];
cyclic.push(cyclic);
const failure = { code: 'busy', message_en: 'Busy', message_ru: 'Занято', retriable: true };
const modeIs = (mode: string) => ({
  type: 'object',
  properties: { mode: { type: 'string', enum: [mode] } },
  required: ['mode'],
});

describe('a builtin contract', () => {
  it('takes the defaults that an operation does not set', () => {
    const { contract } = compile({ type: 'null' });
    const ask = contract.operations['ask']!;
    expect(ask).toMatchObject({ timeoutMs: 5, limits: { requestBytes: 9 }, cancellation: { mode: 'none' } });
    // In order: a good argument, a blank id, an id of 6 bytes where 4 are allowed, an unknown
    // member, no argument, and one argument too many.
    const requests = [[{ id: 'a' }], [{ id: ' ' }], [{ id: 'яяя' }], [{ id: 'a', b: 1 }], [], [{ id: 'a' }, 1]];
    expect(requests.map((args) => ask.validateRequest(args))).toEqual([true, false, false, false, false, false]);
    expect([{ ask() {} }, { ask: 1 }].map(contract.validateApi)).toEqual([true, false]);
  });

  it.each<[string, object, unknown[], unknown[]]>([
    ['a pattern', { type: 'string', pattern: '^a$', patternFlags: 'i' }, ['A', 'A'], ['b']],
    [
      'a date',
      { type: 'string', canonicalDate: true },
      ['2024-02-29'],
      ['2023-02-29', '2024-2-29', '2024-02-29T00:00:00.000Z'],
    ],
    [
      'a moment',
      { type: 'string', canonicalTimestamp: true },
      ['2024-02-29T00:00:00.000Z'],
      ['2024-02-30T00:00:00.000Z', '2024-13-01T00:00:00.000Z'],
    ],
    ['a path', { type: 'string', workspacePath: true }, ['a/b'], ['../a', '/a', 'a//b', 'a\\b']],
    [
      'inheritance',
      { type: 'object', extends: ['base'], properties: { n: { type: 'integer' } } },
      [{ id: 'a', n: 1 }],
      [{ n: 1 }],
    ],
    [
      'defaults over presets',
      { type: 'transform', presets: { mode: 'a' }, defaults: { mode: 'b' }, schema: modeIs('b') },
      [{}],
      [
        { mode: 'c' },
        {
          // The getter would return just what the schema wants, so the refusal shows that the
          // accessor itself is refused and not its result.
          get mode() {
            return 'b';
          },
        },
      ],
    ],
    [
      'a forbidden member',
      { type: 'transform', presets: { mode: 'a' }, forbidOwn: ['mode'], schema: modeIs('a') },
      [{}],
      [{ mode: 'a' }],
    ],
    [
      'summed lengths',
      { type: 'object', entries: anyList, constraints: [{ kind: 'sumLengths', paths: [['a'], ['b']], maximum: 3 }] },
      [{ a: [1], b: [1, 2] }, {}],
      [{ a: [1, 2], b: [1, 2] }],
    ],
    ['a size', { type: 'any', constraints: [{ kind: 'jsonBytes', maximum: 4 }] }, ['ab'], ['abc', cyclic]],
    [
      'a result',
      { type: 'operation-result', value: { type: 'integer' } },
      [
        { ok: true, value: 1 },
        { ok: false, error: failure },
      ],
      [{ ok: true }, { ok: true, value: '' }, { ok: false, error: { ...failure, message_ru: '' } }],
    ],
    ['a definition that names itself', named('tree'), [[[{ watch() {} }]]], [[[{}]], cyclic]],
  ])('checks %s', (_name, schema, good, bad) => {
    // One validator takes the whole row, so the "A" that the pattern row gives twice also tries
    // the expression kept from the first match.
    const { validateResponse } = compile(schema).contract.operations['ask']!;
    expect([...good, ...bad].map(validateResponse)).toEqual([...good.map(() => true), ...bad.map(() => false)]);
  });

  // The name `toString` stands for those that every plain object inherits: a lookup must see own
  // definitions only. The rows with `extends` name a parent that is a union, declare again a
  // property of the parent, and let a definition extend itself.
  it.each<[object, object?]>([
    [{ type: 'string', maxBytes: 1 }],
    [{ type: 'string', pattern: '(' }],
    [named('toString')],
    [{ type: 'object', extends: ['tree'] }],
    [{ type: 'object', extends: ['base'], properties: { id: { type: 'string' } } }],
    [{ type: 'null' }, { definitions: { base: { type: 'object', extends: ['base'] } } }],
  ])('refuses schema %#', (schema, more) => {
    expect(() => compile(schema, more)).toThrow('service_wire_schema_invalid');
  });

  it('tells the API that an answer is from those that it holds', () => {
    // `builtinServiceApiMethods` counts an API only where the answer itself may be one, so a list
    // of trees gives none. `apiMethods` looks inside the list and finds `watch`.
    const nested = { type: 'array', items: named('tree') };
    expect(builtinServiceApiMethods(compile(named('tree')).normalized, 'ask')).toEqual(['watch']);
    expect(builtinServiceApiMethods(compile(nested).normalized, 'ask')).toEqual([]);
    expect(apiMethods(nested, DEFINITIONS)).toEqual(['watch']);
  });

  it('has the same semantics for every consumer version', () => {
    // Both consumer versions lie within the compatibility range of 1 to 2, so both compile. The
    // version changes the file's digest only, while another response schema changes the semantics
    // too.
    const [first, second] = [compile(anyList, { consumerVersion: 1 }), compile(anyList)];
    expect(first.semanticsDigest).toBe(second.semanticsDigest);
    expect(first.digest).not.toBe(second.digest);
    expect(compile({ type: 'null' }).semanticsDigest).not.toBe(second.semanticsDigest);
  });
});
