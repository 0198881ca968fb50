/*
 * Checks how values of services without a contract file are encoded and decoded again. Most cases
 * pass through encode, a JSON text and decode, and must come out strictly equal to what went in.
 * Others feed one side alone, to pin the tokens for functions, the limits on depth and size, and
 * the refusals.
 */
import { describe, expect, it } from 'vitest';
import {
  decodeLegacyServiceValue,
  encodeLegacyServiceValue,
  LEGACY_HOST_CALLBACK_TOKEN,
  LEGACY_SERVICE_LITERAL,
  LEGACY_SERVICE_UNDEFINED,
  LEGACY_WORKER_CALLBACK_TOKEN,
  legacyServiceTraversal,
} from './legacy-values.ts';

/**
 * A new traversal for each call, so that no case uses up the count of another.
 */
const encode = (value: unknown): unknown => encodeLegacyServiceValue(value, () => 'held', legacyServiceTraversal());
const decode = (value: unknown): unknown => decodeLegacyServiceValue(value, (id) => `function ${id}`);
/**
 * nested(2) is [[1]], so the innermost value stands at depth 2.
 */
const nested = (levels: number): unknown => (levels === 0 ? 1 : [nested(levels - 1)]);

describe('a value of a service without a contract file', () => {
  it.each([
    [undefined],
    [[undefined, null, 'text', 0.5]],
    [{ a: undefined, b: { c: [] } }],
    [{ [LEGACY_SERVICE_UNDEFINED]: true }],
    [{ [LEGACY_SERVICE_LITERAL]: { a: 1 } }],
    [{ [LEGACY_SERVICE_LITERAL]: { [LEGACY_WORKER_CALLBACK_TOKEN]: 'id' } }],
    [{ [LEGACY_WORKER_CALLBACK_TOKEN]: 'not a function' }],
    [JSON.parse('{"__proto__":{"admin":true}}')],
  ])('arrives as it left: %j', (value) => {
    // The JSON text stands in for the message: an undefined that wasn't tagged would be lost here.
    const arrived = decode(JSON.parse(JSON.stringify(encode(value))));
    expect(arrived).toStrictEqual(value);
    // Fails if a member "__proto__" became the prototype of the decoded record.
    expect((arrived as { admin?: unknown } | undefined)?.admin).toBeUndefined();
  });

  it('carries functions by their ids, in both directions', () => {
    expect(encode({ run: () => 1 })).toEqual({ run: { [LEGACY_HOST_CALLBACK_TOKEN]: 'held' } });
    expect(decode([{ [LEGACY_WORKER_CALLBACK_TOKEN]: 'x' }])).toEqual(['function x']);
    // Only a string counts as an id, so this record stays data.
    expect(decode({ [LEGACY_WORKER_CALLBACK_TOKEN]: 5 })).toEqual({ [LEGACY_WORKER_CALLBACK_TOKEN]: 5 });
  });

  it('is bounded, and refused when it holds more than data', () => {
    const cycle: unknown[] = [];
    cycle.push(cycle);
    const shared = { a: 1 };
    // The number stands at depth 16, the last one allowed.
    expect(encode(nested(16))).toEqual(nested(16));
    // A value is active only while its own members are encoded, so siblings may share it.
    expect(encode([shared, shared])).toEqual([shared, shared]);
    // The array counts too: 1 + 4095 = 4096 values.
    expect(encode(Array(4095).fill(0))).toHaveLength(4095);
    const refusals: [unknown, string][] = [
      [nested(17), 'structure limit'],
      [Array(4096).fill(0), 'structure limit'],
      [cycle, 'cycle'],
      [{ [Symbol()]: 1 }, 'symbol'],
      [{ get secret() { return 1; } }, 'accessor'], // prettier-ignore
    ];
    for (const [value, message] of refusals) expect(() => encode(value)).toThrow(message);
    // An escape must hold a record with exactly one reserved member.
    expect(() => decode({ [LEGACY_SERVICE_LITERAL]: { a: 1 } })).toThrow('malformed');
    expect(() => decode({ [LEGACY_SERVICE_LITERAL]: 5 })).toThrow('malformed');
  });
});
