/*
 * Checks that a plugin publishes and asks for just what its manifest declares, and that a lifetime
 * ends once. The fixtures build the same service in three forms: a plain contract, a wire contract
 * from a file, and a builtin asset. Manifest rows are then made from the digests of these
 * fixtures, so that a refusal comes from the one thing a case changes. Requirements are looked up
 * by id and by name, and refusals are told apart by message or code.
 */
import { describe, expect, it } from 'vitest';
import { definePluginServiceContract, pluginServiceContractDigest } from '#contracts/plugin-api/services/contract.ts';
import { compileBuiltinServiceAsset } from '#contracts/plugin-api/services/builtin/contract.ts';
import { compileServiceWireContract } from '#contracts/plugin-api/services/wire/contract.ts';
import { captureBuiltinServiceProvider } from './builtin-provider-admission.ts';
import { PluginServiceLifetime } from './lifetime.ts';
import {
  assertProvidedServiceContract,
  assertProvidedServiceSet,
  type PluginServicesManifest,
  requiredServiceContract,
} from './manifest-contract.ts';
import { legacyBoundaryForWire } from './wire-adapter.ts';

/**
 * Written with capitals, while the manifest rows below differ in case, so that lookups have to
 * compare canonical names.
 */
const contract = (version: number) =>
  definePluginServiceContract({
    name: 'Acme.Tides',
    version,
    compatibility: { from: 1, to: version },
    validateApi: () => true,
    operations: {},
  });
const TEXT = { type: 'string' };
/**
 * Two operations that differ only in cancellation, which decides whether a second argument is
 * accepted.
 */
const wire = compileServiceWireContract({
  schemaVersion: 1,
  name: 'acme.tides',
  consumerVersion: 1,
  operations: {
    high: {
      effect: 'read',
      request: TEXT,
      response: TEXT,
      limits: { requestBytes: 9, responseBytes: 9 },
      timeoutMs: 5,
    },
    low: {
      effect: 'read',
      request: TEXT,
      response: TEXT,
      limits: { requestBytes: 9, responseBytes: 9 },
      timeoutMs: 5,
      cancellation: 'cooperative',
    },
  },
});
/**
 * Overrides replace whole top-level fields, and a changed asset gets a digest of its own.
 */
const builtin = (changes: object = {}) =>
  compileBuiltinServiceAsset({
    schemaVersion: 1,
    profile: 'builtin-v3',
    name: 'acme.tides',
    providerVersion: 3,
    consumerVersion: 3,
    compatibility: { from: 2, to: 3 },
    requiredApiMethods: ['high'],
    mirror: ['high'],
    operations: {
      high: {
        request: { type: 'tuple', items: [] },
        response: TEXT,
        timeoutMs: 5,
        limits: { requestBytes: 9, responseBytes: 9 },
      },
    },
    ...changes,
  });

describe('what a plugin publishes', () => {
  // Each row serves one case: version 1 has no digest, version 2 carries the digest of
  // contract(1), and version 4 names a contract file.
  const provides = [
    { name: 'ACME.tides', version: 1 },
    { name: 'acme.tides', version: 2, contractDigest: pluginServiceContractDigest(contract(1)) },
    { name: 'acme.tides', version: 4, contracts: [{ consumerVersion: 1, contract: 'a.json', digest: wire.digest }] },
  ];
  const manifest: PluginServicesManifest = { services: { provides } };

  it('must be declared, in that version and with that digest', () => {
    expect(() => assertProvidedServiceContract('a', manifest, contract(1))).not.toThrow();
    expect(() => assertProvidedServiceContract('a', {}, contract(1))).toThrow(
      'did not declare provided service acme.tides',
    );
    // No row has version 3, so the message lists the declared versions in the order of the
    // manifest.
    expect(() => assertProvidedServiceContract('a', manifest, contract(3))).toThrow('@1,2,4 but provided version 3');
    // The row is found by version 2, but its digest was taken from contract(1).
    expect(() => assertProvidedServiceContract('a', manifest, contract(2))).toThrow('different contract digest');
  });

  it('with a contract file, must be served under exactly that file', () => {
    const derived = legacyBoundaryForWire(wire);
    // Two versions meet here: 4 finds the manifest row, while the derived contract has the
    // consumer version 1 of the wire.
    const entry = { contract: derived, providerVersion: 4, wire };
    expect(() => assertProvidedServiceSet('a', manifest, [entry])).not.toThrow();
    const refused = 'no admitted service wire adapter';
    // Version 1 finds a row without contract files, so nothing there can admit the wire.
    expect(() => assertProvidedServiceSet('a', manifest, [{ ...entry, providerVersion: 1 }])).toThrow(refused);
    // The version is right, but this contract isn't the boundary that is derived from the wire.
    expect(() => assertProvidedServiceSet('a', manifest, [{ ...entry, contract: contract(1) }])).toThrow(refused);
    const { high, low } = derived.operations;
    // Without cancellation exactly one argument passes, and it must be a string.
    expect([['a'], ['a', null], [1]].map((args) => high!.validateRequest(args))).toEqual([true, false, false]);
    // Cooperative cancellation allows a second argument, here null, but no third.
    expect([['a'], ['a', null], ['a', null, 1]].map((args) => low!.validateRequest(args))).toEqual([true, true, false]);
  });

  it('as one of the product’s own, needs the product’s tier and the same semantics in every slot', () => {
    // The same provider version 3, once for consumers of version 3 and once for those of version
    // 2.
    const [third, second] = [builtin(), builtin({ consumerVersion: 2 })];
    const slots = [third, second].map(({ digest, normalized }) => ({
      consumerVersion: normalized.consumerVersion,
      contract: 'x.json',
      digest,
    }));
    const declaration = { name: 'acme.tides', version: 3, contracts: slots };
    // The keys are the service's name, the provider version and the consumer version:
    // "acme.tides@3:2" is the slot for consumers of version 2.
    const admitted = new Map([
      ['acme.tides@3:3', third],
      ['acme.tides@3:2', second],
    ]);
    // toBe asks for the very asset from the map, the one for consumer version 3.
    expect(captureBuiltinServiceProvider(declaration, admitted, 'product', ['high'])).toBe(third);
    // With no admitted assets the answer is null and not an error.
    expect(captureBuiltinServiceProvider(declaration, new Map(), 'product')).toBeNull();
    const refuse = (run: () => unknown, code: string) => expect(run).toThrow(expect.objectContaining({ code }));
    refuse(() => captureBuiltinServiceProvider(declaration, admitted, 'standard'), 'service_builtin_product_required');
    refuse(
      () => captureBuiltinServiceProvider(declaration, admitted, 'product', ['low']),
      'service_wire_adapter_mismatch',
    );
    // The slot gets the digest of this asset too, so that the refusal comes from the differing
    // mirror and not from a digest that doesn't match.
    const other = builtin({ consumerVersion: 2, mirror: [] });
    const mixed = { ...declaration, contracts: [slots[0]!, { ...slots[1]!, digest: other.digest }] };
    // A later entry for the same key replaces the earlier one, so only the slot for version 2
    // differs.
    const drifted = new Map([...admitted, ['acme.tides@3:2', other]]);
    refuse(() => captureBuiltinServiceProvider(mixed, drifted, 'product'), 'service_wire_adapter_mismatch');
    const manifestOfBuiltin = { services: { provides: [declaration] } };
    const entry = { contract: third.contract, providerVersion: 3, builtin: third };
    expect(() => assertProvidedServiceSet('a', manifestOfBuiltin, [entry])).not.toThrow();
    // An entry may not bring a wire and a builtin together, even if the builtin alone would pass.
    expect(() => assertProvidedServiceSet('a', manifestOfBuiltin, [{ ...entry, wire }])).toThrow('no admitted builtin');
  });
});

describe('what a plugin asks for', () => {
  // Both rows for acme.tides have an id, so its name alone is ambiguous. Of the two for acme.moon
  // one has none, and the name means that row.
  const manifest: PluginServicesManifest = {
    services: {
      requires: [
        { id: 'near', name: 'acme.tides', minVersion: 2 },
        { id: 'far', name: 'acme.tides', version: 1, selection: 'user', providerId: 'other' },
        { id: 'full', name: 'acme.moon', version: 5 },
        { name: 'Acme.Moon' },
      ],
    },
  };
  const ask = (name: string, version: number) => requiredServiceContract('a', manifest, name, version);

  it('is found by the id of its row, or by a name that stands once', () => {
    expect(ask('far', 1)).toMatchObject({ name: 'acme.tides', localId: 'far', selection: 'user', providerId: 'other' });
    // The row without an id is chosen. It states no version, so 1 is expected, and its canonical
    // name serves as the local id.
    expect(ask('acme.MOON', 1)).toMatchObject({ name: 'acme.moon', localId: 'acme.moon', selection: 'single' });
    expect(() => ask('acme.tides', 1)).toThrow(expect.objectContaining({ code: 'service_requirement_ambiguous' }));
    // The requested version must equal the declared minimum; a higher one is refused as well.
    expect(() => ask('near', 3)).toThrow('declared acme.tides@>=2 but requested 3');
    expect(() => ask('Sun', 1)).toThrow('did not declare required service Sun');
  });
});

it('a lifetime ends once, for every listener', () => {
  const lifetime = new PluginServiceLifetime();
  const heard: string[] = [];
  lifetime.onRevoke(() => {
    throw new Error('first');
  });
  // Removed at once, so it must not show up in what was heard.
  lifetime.onRevoke(() => heard.push('removed'))();
  lifetime.onRevoke(() => heard.push('second'));
  // The first listener throws, yet the one after it still runs. A single failure is thrown as it
  // is, not inside an AggregateError.
  expect(() => lifetime.revoke()).toThrow('first');
  // A second end does nothing: it neither throws again nor calls a listener again.
  lifetime.revoke();
  // Added after the end, so it runs at once.
  lifetime.onRevoke(() => heard.push('late'));
  expect([lifetime.isActive(), heard]).toEqual([false, ['second', 'late']]);
});
