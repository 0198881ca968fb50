/*
 * Checks how the method table refuses calls, tests their arguments and announces public names. The
 * real families are replaced by one small family, so the results rest on rows that stand in plain
 * sight and not on the plugin API as it grows. The rows still pass through the real `method`, so
 * its defaults and its filtering of tiers are tested too.
 */
import { expect, test, vi } from 'vitest';
import { assertPluginWorkerMethodServed } from '#core/shared/plugin-api/workers/served-methods.ts';
import { pluginHostAvailability } from './availability.ts';
import { isPluginWorkerBrokerCall, pluginBrokerCallPolicy, pluginWorkerMethodRefusal } from './table.ts';

// Vitest hoists this call above the imports, so the table is built from the sample rows. For the
// same reason the factory imports row.ts itself.
vi.mock('./families.ts', async () => {
  const { method, PLUGIN_HOST_API_VERSION, PRODUCT_ONLY } = await import('./row.ts');
  // Looks only at the length, so [undefined] and { length: 1 } pass it; when they are refused
  // below, the check for a worker value did it.
  const args = (list: readonly unknown[]) => list.length === 1;
  return {
    sample: {
      'a.open': method({ args, deadlineMs: 5 }),
      'a.read': method({ args, capability: 'files-workspace', publicName: 'a.copy' }),
      'a.write': method({ args, capability: 'files', publicName: 'a.copy' }),
      'a.fetch': method({ args, capability: 'http', productImplicit: true, also: ['secrets', 'files'], facet: 'net' }),
      'a.own': method({ args, capability: 'exec', tiers: PRODUCT_ONLY }),
      'a.agents': method({ args, also: ['agent-orchestration'] }),
      'a.later': method({ args, since: PLUGIN_HOST_API_VERSION + 1 }),
    },
  };
});

// Each case gives the method, the tier, the declared capabilities and the expected refusal, null
// meaning allowed. "constructor" and "__proto__" exist on every plain object, so a careless lookup
// would find them.
test.each([
  ['a.open', 'standard', [], null],
  ['constructor', 'product', [], 'unknown'],
  ['__proto__', 'product', [], 'unknown'],
  ['a.own', 'standard', [], 'tier'],
  // The row names no tiers, and the plugin declares the capability, as an optional one may be.
  ['a.agents', 'standard', ['agent-orchestration'], 'tier'],
  ['a.agents', 'product', ['agent-orchestration'], null],
  ['a.read', 'standard', ['files'], null],
  ['a.read', 'standard', ['files-picked'], 'files-workspace'],
  ['a.write', 'standard', ['files-private'], null],
  ['a.fetch', 'standard', ['secrets', 'files'], 'http'],
  ['a.fetch', 'product', ['secrets', 'files'], null],
  ['a.fetch', 'product', [], 'secrets'],
  ['a.fetch', 'product', ['secrets', 'files-workspace'], 'files'],
] as const)('%s as %s with %j: %s', (method, tier, capabilities, expected) => {
  const refusal = pluginWorkerMethodRefusal(method, tier, capabilities);
  // Folds a refusal into one word: the missing capability, or else the reason.
  expect(refusal?.reason === 'capability' ? refusal.capability : (refusal?.reason ?? null)).toBe(expected);
});

test('the window says why a method is not served, and counts optional capabilities as declared', () => {
  const manifest = { id: 'sample', optionalCapabilities: ['files'] };
  const ask = (method: string) => () => assertPluginWorkerMethodServed(method, 'standard', manifest);
  expect(ask('a.read')).not.toThrow();
  expect(ask('a.none')).toThrow('Plugin sample called an unknown host method a.none');
  expect(ask('a.own')).toThrow('Host method a.own is not served to standard plugins');
  expect(ask('a.fetch')).toThrow('Plugin sample did not declare capability http');
});

test("a call is a worker value that its method's own check passes", () => {
  const lists = [[1], [], [undefined], { length: 1 }];
  expect(lists.map((args) => isPluginWorkerBrokerCall('a.open', args))).toEqual([true, false, false, false]);
  expect(isPluginWorkerBrokerCall('toString', [1])).toBe(false);
  expect(['a.open', 'toString'].map(pluginBrokerCallPolicy)).toEqual([{ deadlineMs: 5 }, null]);
});

test('a public name is announced when all its methods are on the wire and its facet is admitted', () => {
  // a.fetch is absent because no facet was admitted, and a.later because it belongs to version 2.
  expect(pluginHostAvailability().served).toEqual(['a.agents', 'a.copy', 'a.open', 'a.own']);
  // a.copy is not served here, since a.write, its other method, is not in the list.
  expect(pluginHostAvailability(['a.read', 'a.later', 'a.fetch'], ['net'])).toEqual({
    wire: ['a.read', 'a.fetch'],
    served: ['a.fetch'],
  });
  expect(() => pluginHostAvailability(['a.none'])).toThrow('Invalid served host method');
  for (const facets of [['disk'], ['net', 'net']]) {
    expect(() => pluginHostAvailability([], facets)).toThrow('Invalid served host facet');
  }
});
