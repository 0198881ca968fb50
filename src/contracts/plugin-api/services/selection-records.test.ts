/*
 * Pins down what stored provider choices depend on: the exact preimage of a requirement's digest,
 * the form of the selection keys, and which pairs of key and record are accepted. The expected
 * digest is hashed here with Node's own SHA-256 from literal text, so a changed default or member
 * order shows up as a failure. The last test covers the ref count of a service schema.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { FULL_MANIFEST } from '../packages/testing.ts';
import { serviceSchemaRefUse } from './schema-refs.ts';
import {
  isPluginSelectionEntry,
  pluginSelectionKey,
  pluginSelectionRequirementDigests,
  pluginServiceRequirementDigest,
} from './selection-records.ts';

test('the digest of a requirement is that of its normal form', () => {
  // Members stand in alphabetical order with every default written out; the missing id falls back
  // to the canonical name.
  const text =
    '{"contractDigest":null,"delegatedEffects":[],"format":"vorn-service-requirement@1","id":"acme.spell",' +
    '"name":"acme.spell","optional":false,"providerId":null,"selection":"single","version":2}';
  const digest = `sha256:${createHash('sha256').update(text).digest('hex')}`;
  expect(pluginServiceRequirementDigest({ name: 'Acme.Spell', minVersion: 2 })).toBe(digest);
  expect(pluginServiceRequirementDigest({ version: 2, selection: 'single', name: 'acme.spell' })).toBe(digest);
  expect(pluginServiceRequirementDigest({ name: 'acme.spell', version: 2, optional: true })).not.toBe(digest);
  expect(() => pluginServiceRequirementDigest({ name: 'a b' })).toThrow('Invalid plugin service name');
});

test('a requirement without an id is keyed by its canonical name', () => {
  expect(Object.keys(pluginSelectionRequirementDigests('sample', FULL_MANIFEST))).toEqual([
    'service\0sample\0acme.tunnel',
    'agent\0sample\0tools',
  ]);
});

const service = {
  kind: 'service',
  digest: 'd',
  mode: 'user',
  providers: ['p'],
  families: [null],
  selectionRevision: 0,
};
const agent = { kind: 'agent', digest: 'd', mode: 'set', providers: null, selectionRevision: 4 };
const key = pluginSelectionKey('service', '@application', 'spell');

// Both halves of the third row are valid alone, but the key begins with another kind. A fourth key
// part, or fewer families than providers, also refuses the entry.
test.each([
  [key, service, true],
  [pluginSelectionKey('agent', 'sample', 'tools'), agent, true],
  [key, agent, false],
  [`${key}\0more`, service, false],
  [key, { ...service, families: [] }, false],
  [key, { ...service, mode: 'all' }, false],
  [key, { ...service, selectionRevision: -1 }, false],
])('an entry of the journal (%#)', (name, record, valid) => expect(isPluginSelectionEntry(name, record)).toBe(valid));

test('the variants of a union do not add up their refs', () => {
  const refs = (maxItems: number) => ({ type: 'array', maxItems, items: { type: 'ref', kind: 'TabRef' } });
  const union = {
    type: 'taggedUnion',
    variants: { a: refs(2), b: { type: 'object', properties: { x: refs(1), y: refs(2) } } },
  };
  // Variant a holds 2 refs and b holds 1 + 2 = 3; the larger, times 2 items, gives 6, where adding
  // them would give 10.
  expect({ ...serviceSchemaRefUse({ type: 'array', maxItems: 2, items: union }) }).toEqual({ TabRef: 6 });
});
