/*
 * Exercises the fault messages, pin resolution and plan admission with variations on one valid
 * entry and a signed plan of generation 3. Messages are matched by a fragment and refusals by
 * their code, so the wording around them can change freely.
 */
import { expect, it } from 'vitest';
import { admitPluginServiceCataloguePlan, resolvePluginServiceCatalogue } from './catalogue-admission.ts';
import { pluginServiceCatalogueDigest, pluginServiceCatalogueIssue } from './catalogue.ts';

const contractDigest = `sha256:${'a'.repeat(64)}`;
const entry = {
  coordinate: 'usage',
  contractVersion: 1,
  contractDigest,
  operations: ['read', 'list'],
  address: 'own-deployment',
  credential: 'none',
};
const plan = { generation: 3, signed: true, entries: [entry] };

// `url` and `colour` are both unknown fields, but only the first is a location field, hence the
// two messages. An address of undefined counts as absent although its key exists.
it.each([
  [[{ ...entry, url: '' }], 'never where it is: url'],
  [[{ ...entry, colour: '' }], 'has no field colour'],
  [[{ ...entry, address: undefined }], 'needs a address'],
  [[{ ...entry, operations: ['read', 'read'] }], 'names the operation read twice'],
  [[{ ...entry, address: 'user-setting', credential: 'foreign-app' }], 'carries no credential'],
  [[entry, entry], 'stocks usage twice'],
  [{ ...plan, generation: 0 }, 'needs a generation'],
  ['text', 'an array of entries'],
])('names fault %# of a catalogue', (catalogue, issue) => {
  expect(pluginServiceCatalogueIssue(catalogue)).toContain(issue);
});

// An undefined code stands for success. `Usage` shows that the lookup respects case, and the text
// 'true' that only a boolean signs a plan.
it.each([
  [{ pinnedGeneration: 2 }, undefined],
  [{ pinnedGeneration: 4 }, 'catalog_generation_rollback'],
  [{ catalogue: [entry] }, 'catalog_unsigned'],
  [{ catalogue: { ...plan, signed: 'true' } }, 'catalog_unsigned'],
  [{ coordinate: 'Usage' }, 'catalog_coordinate_unknown'],
  [{ contractDigest: 'other' }, 'catalog_contract_unsupported'],
  [{ operationId: 'write' }, 'catalog_operation_undeclared'],
])('resolves pin %#', (change, code) => {
  const pin = { catalogue: plan, coordinate: 'usage', contractDigest, operationId: 'read', ...change };
  expect(resolvePluginServiceCatalogue(pin)).toMatchObject(code ? { code } : { ok: true, generation: 3, entry });
});

it('admits only a signed plan of a later generation', () => {
  const over = (next: unknown) => admitPluginServiceCataloguePlan({ next, current: plan });
  // The plan in force is offered to itself first, which pins down that an equal generation is
  // refused.
  expect([plan, [entry], { ...plan, generation: 4, signed: false }].map(over)).toMatchObject([
    { code: 'catalog_generation_rollback' },
    { code: 'catalog_malformed' },
    { code: 'catalog_unsigned' },
  ]);
  // The operations are listed in reverse here, yet the digest must match, since their order does
  // not count.
  const digest = pluginServiceCatalogueDigest([{ ...entry, operations: ['list', 'read'] }]);
  expect(over({ ...plan, generation: 4 })).toMatchObject({ ok: true, digest });
});
