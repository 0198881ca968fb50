/*
 * Exercises the update rules from the losses of a candidate set up to the admission of a finished
 * plan. The early tests call the resolver and the set check directly; later ones go through
 * `attempt`, which takes candidates, an acknowledgement and the installed rows and answers a
 * question, a refusal or a plan. Most cases build on one pair of rows, a provider of the service
 * `notes` and a consumer that needs it. The tests share no changing state: variants are made by
 * spreading those rows into new ones.
 */
import { expect, test } from 'vitest';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { installedRow, secondSchema, service } from '../testing.ts';
import { pluginUpdateCandidateSetIssue, resolvePluginUpdateCandidateSet } from './candidate-sets.ts';
import {
  type InstallationRow,
  pluginUpdateCandidate,
  type PluginUpdateCandidate,
  productUpdateRows,
} from './candidates.ts';
import { admitPluginUpdatePlan, attempt, pluginGraphEpoch } from './plans.ts';

/**
 * Offers version 2, while the consumer's need, unless told otherwise, is for version 1, as the
 * line in the acknowledgement test shows.
 */
const provider = installedRow('provider', { offers: [service('notes', { version: 2 })] });
const consumer = (need: object) => installedRow('consumer', { needs: [service('notes', need)] });

/**
 * One candidate against the given rows. Without an acknowledgement the answer shows what would be
 * asked; with a digest it shows whether that digest still covers it.
 */
function plan(candidate: PluginUpdateCandidate, rows: InstallationRow[], acknowledged: string | null = null) {
  return attempt({ candidateRows: [candidate], acknowledged, installations: () => rows });
}

// Each row gives a name, the candidates, what is installed and the expected losses. Leaving
// `offers` out keeps the installed ones, whereas an empty list takes them away. An optional need
// turns a break into a degrade. In the range case the provider moves to version 3 and serves from
// 2 on, which leaves a need for version 1 unserved.
test.each<[string, PluginUpdateCandidate[], InstallationRow[], string[]]>([
  ['offers that are left out stay', [{ pluginId: 'provider' }], [provider, consumer({})], []],
  [
    'an empty list withdraws them',
    [{ pluginId: 'provider', offers: [] }],
    [provider, consumer({})],
    ['break withdrawn'],
  ],
  [
    'a removal',
    [{ pluginId: 'provider', removed: true }],
    [provider, consumer({ optional: true })],
    ['degrade withdrawn'],
  ],
  [
    'a range that leaves the consumer behind',
    [{ pluginId: 'provider', offers: [service('notes', { compatibleFrom: 2, version: 3 })] }],
    [provider, consumer({})],
    ['break version_unserved'],
  ],
  [
    'another package takes over',
    [
      { pluginId: 'provider', removed: true },
      { pluginId: 'heir', offers: [service('notes')] },
    ],
    [provider, consumer({})],
    [],
  ],
  [
    'but not from a selected provider',
    [
      { pluginId: 'provider', removed: true },
      { pluginId: 'heir', offers: [service('notes')] },
    ],
    [provider, consumer({ provider: 'provider' })],
    ['break provider_gone'],
  ],
  ['a need that was never served', [{ pluginId: 'consumer' }], [consumer({})], []],
  ['a new required need', [{ pluginId: 'consumer', needs: [service('other')] }], [consumer({})], ['break withdrawn']],
  [
    'a new optional need',
    [{ pluginId: 'consumer', needs: [service('other', { optional: true })] }],
    [consumer({})],
    [],
  ],
  ['a broken installed need', [{ pluginId: 'provider', offers: [] }], [provider, consumer({ minVersion: 0 })], []],
])('losses: %s', (_name, candidates, installed, expected) => {
  const resolution = resolvePluginUpdateCandidateSet({ candidates, installed });
  // Narrows the type, and shows the reason of a refusal instead of a failed comparison.
  if (!resolution.ok) throw new Error(resolution.reason);
  const losses = [...resolution.breaks, ...resolution.degrades];
  // Flattens each loss to its weight and reason; breaks are listed before degrades.
  expect(losses.map(({ optional, reason }) => `${optional ? 'degrade' : 'break'} ${reason}`)).toEqual(expected);
});

// Each set has a single flaw, and the exact sentence is compared, so rewording a reason means
// changing it here too.
test.each([
  [[], 'a candidate set names at least one package'],
  [[{ pluginId: 'a' }, { pluginId: 'a' }], 'two candidates are both a'],
  [
    [
      { pluginId: 'a', installationId: 'i' },
      { pluginId: 'b', installationId: 'i' },
    ],
    'two candidates are both installation i',
  ],
  [[{ pluginId: 'a', needs: {} }], "a candidate's needs must be a list"],
  [
    [{ pluginId: 'a', offers: [service('s', { compatibleFrom: 2 })] }],
    'a offer cannot serve from after its own version',
  ],
])('a malformed set is refused: %j', (set, reason) => {
  expect(pluginUpdateCandidateSetIssue(set)).toBe(reason);
});

test('what manifests offer meets what others need, the product’s catalogue included', () => {
  // The cast lets a case state only the manifest fields that matter to it.
  const manifest = (id: string, rest: object) => pluginUpdateCandidate({ id, ...rest } as PluginManifest);
  const offering = manifest('maker', {
    services: { provides: [{ name: 'maker.notes', version: 2 }] },
    contributes: {
      agentContributions: [{ id: 'facts', kind: 'agent.context@1' }],
      markdown: { rules: [{ id: 'chart' }] },
    },
  });
  // `maker.notes` is required twice, once optionally and once not, yet a single service break is
  // expected. The action names two contexts, but the package's own isn't expected among the
  // breaks.
  const needing = manifest('user', {
    services: { requires: [{ name: 'maker.notes', optional: true }, { name: 'maker.notes' }] },
    dependencies: { hostServices: [{ id: 'ssh', catalog: 'vorn.ssh', contractDigest: 'sha256:a', required: true }] },
    contributes: {
      agentContributions: [{ id: 'act', kind: 'agent.action@1', config: { context: ['maker/facts@1', 'user/own@1'] } }],
      markdownRequirements: [{ id: 'charts', provider: { publisher: 'p', id: 'maker' }, ruleId: 'chart' }],
    },
  });
  // Coordinate and contract digest equal those in the manifest's dependency, so these rows are
  // what meets the `product` need.
  const product = productUpdateRows({ hostServices: [{ coordinate: 'vorn.ssh', contractDigest: 'sha256:a' }] }, 1);
  const broken = (installed: InstallationRow[]) => {
    const resolution = resolvePluginUpdateCandidateSet({ candidates: [needing], installed });
    // A refused set answers false, which equals neither list below, so a refusal can't pass for a
    // set without breaks.
    return resolution.ok && resolution.breaks.map(({ kind }) => kind);
  };
  // With nothing installed every kind of need breaks, one entry for each; the next line adds the
  // product rows and the maker, and all of them are met.
  expect(broken([])).toEqual(['agent', 'markdown', 'product', 'service']);
  expect(broken([...product, installedRow('maker', offering)])).toEqual([]);
});

test('an acknowledgement covers the lines that were shown, and no others', () => {
  const candidate = { pluginId: 'provider', offers: [] };
  // The draft generation of 1 is what puts the second line, with `drafts=1`, into the question.
  const rows = [provider, { ...consumer({ optional: true }), draftGeneration: 1 }];
  const asked = plan(candidate, rows);
  if (!asked.ok) throw new Error(asked.code);
  expect(asked.question?.lines).toEqual([
    'consumer loses service notes (version 1) from provider',
    'open plugin input consumer: dialogs=0, drafts=1',
  ]);
  const { digest } = asked.impact;
  // The same rows give the same lines and so the same digest, and nothing is left to ask.
  expect(plan(candidate, rows, digest)).toMatchObject({ question: null, acknowledged: digest });
  // Another optional consumer adds a line. The old digest no longer fits, so the question returns
  // with both consumers and the acknowledgement is dropped.
  const later = [...rows, installedRow('late', { needs: [service('notes', { optional: true })] })];
  expect(plan(candidate, later, digest)).toMatchObject({
    question: { consumers: ['consumer', 'late'] },
    acknowledged: null,
  });
  // Now the need is required. The old digest is of no use, because a broken consumer is refused
  // and its impact has no digest to agree to.
  expect(plan(candidate, [provider, consumer({})], digest)).toMatchObject({
    code: 'update_consumer_broken',
    consumers: ['consumer'],
    impact: { digest: null },
  });
});

// The columns are the installed row, the candidate's schema and the expected answer. A row without
// a schema counts as data at the first version, so the first case has something to migrate; the
// case with an empty `stored` has nothing, and so needs no step. Without a reverse step the plan
// asks about the storage domain, with one it asks nothing.
test.each<[string, Partial<InstallationRow>, PluginUpdateCandidate['schema'], object]>([
  ['from no schema, for good', {}, secondSchema('forward'), { question: { lines: ['irreversible a storage'] } }],
  ['with a way back', {}, secondSchema('forward', 'reverse'), { ok: true, question: null }],
  ['without data', { schema: { ...secondSchema(), stored: {} } }, secondSchema(), { ok: true, question: null }],
  ['without a step', {}, secondSchema(), { code: 'migration_unsupported', pluginId: 'a' }],
  [
    'to a package older than the data',
    { schema: secondSchema() },
    pluginUpdateCandidate({ id: 'a' } as PluginManifest).schema,
    { code: 'storage_schema_newer' },
  ],
])('a migration %s', (_name, row, schema, expected) => {
  expect(plan({ pluginId: 'a', schema: schema! }, [installedRow('a', row)])).toMatchObject(expected);
});

test('a plan is pinned to the installed set, in whatever order that is listed', () => {
  const rows = [provider, installedRow('other', { dataRevision: 5 })];
  // Pins the graph's epoch and, separately, the data revision of one installation.
  const pinned = { epoch: pluginGraphEpoch(rows), dataRevisions: new Map([['installation-other', 5]]) };
  // Lists the rows the other way round from the pinned ones, so each case also checks that order
  // plays no part.
  const withOther = (rest: object) => admitPluginUpdatePlan(pinned, [installedRow('other', rest), provider]);
  // Data that moved on from 5 to 6 and a new draft are fine: neither belongs to the epoch. Going
  // back to 4 is refused under a code of its own, and a new consent generation moves the epoch, so
  // the plan has to be composed again.
  expect(withOther({ dataRevision: 6, draftGeneration: 2 }).ok).toBe(true);
  expect(withOther({ dataRevision: 4 })).toMatchObject({ code: 'data_revision_regressed' });
  expect(withOther({ consentGeneration: 2 })).toMatchObject({ code: 'update_epoch_moved', recompose: true });
});

test('a cycle of requirements is refused before any loss is looked at', () => {
  // Provider and consumer each need what the other offers, which closes the loop.
  const rows = [
    { ...provider, needs: [service('back')] },
    { ...consumer({}), offers: [service('back')] },
  ];
  // Withdrawing `notes` would break the consumer as well, so the expected code shows which check
  // answers first.
  expect(plan({ pluginId: 'provider', offers: [] }, rows)).toMatchObject({
    code: 'update_drain_cycle',
    cycle: ['consumer', 'provider'],
  });
});
