/*
 * Checks the public catalogue of configuration targets with plain values and no stubs. The tables
 * lay changes over a sound plan, row or question and compare the exact message or refusal code, so
 * they also fix which check answers first. The last tests cover the admission of a newer plan and
 * the digest, which must not depend on the order of rows.
 */
import { expect, test } from 'vitest';
import {
  admitPluginConfigTargetCataloguePlan as admit,
  canonicalEntry,
  pluginConfigTargetCatalogueDigest,
  pluginConfigTargetCatalogueIssue,
  resolvePluginConfigTargetCatalogue,
} from './plans.ts';
import { descriptorRow } from './testing.ts';

const { entry } = descriptorRow();
/**
 * The same coordinate at another contract digest. The two rows may stand side by side, since it is
 * the pair that must be unique.
 */
const other = { ...entry, contractDigest: `sha256:${'0'.repeat(64)}` };
const plan = { generation: 3, signed: true, entries: [entry, other] };

test.each<[unknown, string | null]>([
  [plan, null],
  [[entry], null],
  [{ ...plan, signed: false }, null],
  ['plan', 'a config-target catalogue is an array of entries or a signed plan'],
  [{ version: 1, entries: [] }, 'a config-target catalogue plan has no field version'],
  [{ ...plan, generation: 0 }, 'a config-target catalogue generation is an integer of at least 1'],
  [{ ...plan, signed: 'true' }, 'a config-target catalogue plan needs a boolean signed fact'],
  [[entry, entry], `a config-target catalogue stocks tool.mcp twice at ${entry.contractDigest}`],
  [
    [{ ...entry, selector: [] }],
    'a public config-target entry never carries selector; locations and selectors belong to MAIN',
  ],
  [[{ ...entry, colour: 1 }], 'a config-target catalogue entry has no field colour'],
  [[{ ...entry, coordinate: 'Tool' }], 'a config-target catalogue entry needs a lower-case dotted coordinate'],
  [[{ ...entry, operations: ['put', 'put'] }], 'a config-target entry names put twice: tool.mcp'],
  [[{ ...entry, label: 'a\nb' }], 'a config-target entry needs a bounded safe label: tool.mcp'],
  [
    [{ ...entry, facts: [{ id: 'a', kind: 'text' }] }],
    'a projection fact kind must be boolean, count or label: tool.mcp',
  ],
])('the fault of a catalogue', (catalogue, issue) => {
  // Compared whole, so a change in a message's wording breaks this table.
  expect(pluginConfigTargetCatalogueIssue(catalogue)).toBe(issue);
});

/**
 * Asking for no operations is allowed and still finds the row.
 */
const question = { catalogue: plan, coordinate: 'tool.mcp', contractDigest: entry.contractDigest, operations: [] };

// A pin equal to the plan's generation passes, 3 against 3, while a pin of 4 is a rollback. The
// row with another coordinate and null operations shows that the coordinate is looked up before
// the operations are checked.
test.each<[object, string | null]>([
  [{}, null],
  [{ pinnedGeneration: 3, operations: ['replace-owned'] }, null],
  [{ pinnedGeneration: 4 }, 'config_catalogue_generation_rollback'],
  [{ catalogue: [entry] }, 'config_catalogue_unsigned'],
  [{ catalogue: { ...plan, signed: false } }, 'config_catalogue_unsigned'],
  [{ coordinate: 'other', operations: null }, 'config_catalogue_coordinate_unknown'],
  [{ contractDigest: undefined }, 'config_catalogue_contract_unsupported'],
  [{ operations: ['replace-owned', 'replace-owned'] }, 'config_catalogue_malformed'],
  [{ operations: ['remove-owned'] }, 'config_catalogue_operation_undeclared'],
])('asking for %j', (change, code) => {
  const answer = resolvePluginConfigTargetCatalogue({ ...question, ...change });
  expect(answer.ok ? null : answer.code).toBe(code);
});

test('only a signed plan of a higher generation is admitted', () => {
  expect(admit({ next: plan, current: { ...plan, generation: 2 } })).toMatchObject({ ok: true, generation: 3 });
  // Admission is stricter than a pin: the same generation again is refused.
  expect(admit({ next: plan, current: plan })).toMatchObject({ code: 'config_catalogue_generation_rollback' });
  expect(admit({ next: [entry] })).toMatchObject({ message: 'a bare row list is not a signed plan' });
  expect(admit({ next: { ...plan, signed: false } })).toMatchObject({ code: 'config_catalogue_unsigned' });
});

test('a digest knows rows by what they say, not by their order', () => {
  const swapped = { ...entry, operations: entry.operations.toReversed() };
  // A bare list and a signed plan with the same rows agree, since generation and signed are not
  // part of the digest.
  expect(pluginConfigTargetCatalogueDigest([other, swapped])).toBe(pluginConfigTargetCatalogueDigest(plan));
  const facts = [
    { id: 'a', kind: 'count' },
    { id: 'b', kind: 'count' },
  ];
  // Operations are sorted in the canonical text, but facts keep the order they are given in.
  expect(canonicalEntry({ ...entry, facts })).not.toBe(canonicalEntry({ ...entry, facts: facts.toReversed() }));
  // What is not a plain object reads as an empty row instead of throwing.
  expect(canonicalEntry(7)).toBe(canonicalEntry({}));
});
