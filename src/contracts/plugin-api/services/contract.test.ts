/*
 * Pins which contracts and requirements are refused and with what message, what their normal forms
 * hold, and what a contract's digest depends on. The contract cases spread one change over a valid
 * definition, so that a refusal can be traced to that change. The digest cases compare whole
 * digests, one of them with a hash of a preimage written out by hand. The requirement cases put
 * each bad binding through both the function that builds a requirement and the guard that
 * recognises one.
 */
import { createHash } from 'node:crypto';
import { describe, expect, test } from 'vitest';
import { definePluginServiceContract, pluginServiceContractDigest } from './contract.ts';
import {
  definePluginServiceRequirement,
  isPluginServiceContractCompatible,
  isPluginServiceRequirement,
} from './requirement.ts';

const yes = () => true;
const event = { argument: 0, validate: yes, maxBytes: 8 };
const operation = {
  validateRequest: yes,
  validateResponse: yes,
  limits: { requestBytes: 1, responseBytes: 2 },
  timeoutMs: 3,
};

/**
 * `change` is spread last and replaces whole members, so a changed `operations` drops the default
 * table. The schema version is left to `definePluginServiceContract`, which still lets a change
 * override it.
 */
function define(change: object = {}) {
  const definition = { name: 'Acme.spell', version: 3, compatibility: { from: 2, to: 3 }, validateApi: yes };
  return definePluginServiceContract({ ...definition, operations: { check: operation }, ...change });
}

const withOperation = (change: object) => ({ operations: { check: { ...operation, ...change } } });
const digestOf = (change: object) => pluginServiceContractDigest(define(change));

describe('a contract', () => {
  // `toThrow` with a string looks for a substring, so a row may give only part of the message. The
  // order of the checks shows as well: version 0 also differs from `to`, which is 3, but the
  // version is tested before the range. The name with a `toString` that can't be called would make
  // plain string conversion throw a TypeError instead of the expected message.
  test.each([
    [{ extra: 1 }, 'Invalid plugin service contract object'],
    [{ schemaVersion: 2 }, 'Unsupported plugin service contract schema version'],
    [{ name: { toString: 1 } }, 'Invalid plugin service name: '],
    [{ version: 0 }, 'Invalid plugin service version: 0'],
    [{ compatibility: { from: 2, to: 2 } }, 'Plugin service Acme.spell@3 has an invalid compatibility range'],
    [{ compatibility: { from: 4, to: 3 } }, 'invalid compatibility range'],
    [{ validateApi: true }, 'requires an API validator'],
    [{ operations: [] }, 'requires operation contracts'],
    [{ operations: { check: operation, constructor: operation } }, 'has invalid operation constructor'],
    [withOperation({ timeoutMs: 0 }), 'Service operation check has invalid timeoutMs'],
    [withOperation({ cancellation: { mode: 'abort-signal' } }), 'has invalid cancellation'],
    [withOperation({ events: [null] }), 'Invalid event contract for service operation check'],
    [withOperation({ events: [{ ...event, argument: -1 }] }), 'event argument must be a non-negative integer'],
    [withOperation({ events: [{ ...event, validate: 1 }] }), 'event requires a runtime validator'],
    [withOperation({ events: [{ ...event, maxBytes: 1.5 }] }), 'event maxBytes must be a positive integer'],
  ])('with %j is refused', (change, message) => expect(() => define(change)).toThrow(message));

  test('is a frozen copy that inherits no operation', () => {
    const { operations } = define();
    // The limits are copied before they are frozen; freezing the caller's own object would make
    // the second value true.
    expect([Object.isFrozen(operations['check']?.limits), Object.isFrozen(operation.limits)]).toEqual([true, false]);
    // `in` also searches the prototype chain, so this fails for a table that inherits from
    // Object.prototype.
    expect('toString' in operations).toBe(false);
  });

  test('has the digest that manifests pin', () => {
    // Written out and not computed, so that a changed default, key order or format name fails
    // here. Manifests that pin a digest would no longer match after such a change. The event's
    // validator is absent, and so is `rootRefs`, which the operation doesn't name.
    const preimage =
      '{"compatibility":{"from":2,"to":3},"format":"vorn-service-contract@1","name":"Acme.spell","operations":{"check":' +
      '{"cancellation":{"mode":"none"},"delegatedEffect":null,"events":[{"argument":0,"maxBytes":8}],"handle":null,' +
      '"invocation":"none","limits":{"requestBytes":1,"responseBytes":2},"opensLocation":false,"timeoutMs":3}},"version":3}';
    expect(digestOf(withOperation({ events: [event] }))).toBe(
      `sha256:${createHash('sha256').update(preimage).digest('hex')}`,
    );
    // Naming a default outright gives the same digest as leaving it out, and another validator
    // changes nothing.
    expect(digestOf(withOperation({ opensLocation: false, delegatedEffect: null, validateRequest: () => false }))).toBe(
      digestOf({}),
    );
    // `rootRefs` gets no default in the digest: left out, it adds no key to the preimage, while an
    // empty list does.
    expect(digestOf(withOperation({ rootRefs: [] }))).not.toBe(digestOf({}));
    expect(digestOf({ operations: { a: operation, b: operation } })).toBe(
      digestOf({ operations: { b: operation, a: operation } }),
    );
  });

  test('serves the versions of its range, under any spelling of its name', () => {
    const serves = (name: string, version: number) => isPluginServiceContractCompatible(define(), { name, version });
    // The contract is version 3 with a range from 2 to 3, so 1 lies below it and 4 above. The name
    // differs from the contract's in case alone.
    expect([1, 2, 3, 4].map((version) => serves('acme.SPELL', version))).toEqual([false, true, true, false]);
    expect(serves('acme.grammar', 3)).toBe(false);
  });
});

describe('a requirement', () => {
  test('has the canonical name and only what was bound', () => {
    const requirement = definePluginServiceRequirement('Acme/Spell', undefined, {
      localId: 'acme/spell',
      providerId: undefined,
    });
    // `toStrictEqual` tells a missing key from one set to undefined, so the unbound `providerId`
    // must be absent altogether. The version left undefined becomes 1.
    expect(requirement).toStrictEqual({ schemaVersion: 1, name: 'acme/spell', version: 1, localId: 'acme/spell' });
    expect(isPluginServiceRequirement(requirement)).toBe(true);
  });

  test.each([
    [{ localId: '' }, 'Invalid local service id'],
    [{ selection: 'any' }, 'Invalid service selection mode'],
    [{ providerId: '1st' }, 'Invalid service provider id'],
    [{ providerId: 'p'.repeat(129) }, 'Invalid service provider id'],
    [{ contractDigest: 'a'.repeat(64) }, 'Invalid service contract digest'],
    [{ requirementDigest: `sha256:${'A'.repeat(64)}` }, 'Invalid service requirement digest'],
  ])('bound with %j is refused', (binding, message) => {
    expect(() => definePluginServiceRequirement('acme.spell', 1, binding)).toThrow(message);
    // The valid requirement is built first and the bad member spread over it, so the guard has
    // only that member to refuse.
    expect(isPluginServiceRequirement({ ...definePluginServiceRequirement('acme.spell'), ...binding })).toBe(false);
  });
});
