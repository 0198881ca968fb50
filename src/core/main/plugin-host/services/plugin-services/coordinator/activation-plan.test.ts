/*
 * Tests how the choice of a service provider is planned, stored and shared between hosts. An
 * in-memory profile stands for the durable store: each host has its own journal over the same
 * records, and a commit passes only if it builds on the revision that is held. One test follows a
 * person's choice through several hosts, the other lets two hosts compete for the same record.
 */
import { expect, test } from 'vitest';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginSelectionRecord } from '#contracts/plugin-api/services/selection-records.ts';
import type { PluginPlannerEntry } from '#core/shared/plugin-api/activation/planner.ts';
import { PluginServiceSelectionJournal } from '#core/shared/plugin-api/services/selection-journal.ts';
import { mainServiceCatalogueMethods } from './activation-plan.ts';

const entry = (id: string, services: object): PluginPlannerEntry => ({
  id,
  enabled: true,
  builtin: false,
  runtime: 'worker',
  manifest: { id, api: 3, activationEvents: ['onStartup'], services } as unknown as PluginManifest,
});
const provider = (id: string) => entry(id, { provides: [{ name: 'sample.words', version: 1 }] });
/**
 * The argument overrides fields of the requirement, so a test can change its selection mode or add
 * demands.
 */
const consumer = (more: object = {}) =>
  entry('reader', { requires: [{ id: 'words', name: 'sample.words', version: 1, selection: 'user', ...more }] });
/**
 * Two providers match the one requirement, so a user selection cannot settle itself.
 */
const entries = [provider('one'), provider('two'), consumer()];

/** Several hosts on one profile: a commit over an old revision loses. */
function profile() {
  const records = new Map<string, PluginSelectionRecord>();
  const journals: PluginServiceSelectionJournal[] = [];
  return {
    records,
    host(beforeCommit: () => unknown = () => undefined) {
      const journal = new PluginServiceSelectionJournal();
      journals.push(journal);
      journal.attachStore(
        {
          async commit(key, base, record) {
            // The hook runs before the held record is read, which lets a test move the record in
            // the middle of a commit.
            await beforeCommit();
            const held = records.get(key);
            // No record counts as revision null. A first commit with base null passes; a second
            // one with base null finds a record, loses and gets that record back.
            if ((held?.selectionRevision ?? null) !== base) return { ok: false, record: held };
            records.set(key, record);
            // The other journals learn of the new record at once, as hosts that share a profile.
            for (const other of journals) if (other !== journal) other.adopt(key, record);
            return { ok: true, record };
          },
        },
        records,
      );
      return mainServiceCatalogueMethods(journal, () => true);
    },
  };
}

const current = (): void => undefined;

test('a person picks a provider once, for every host, and again when the requirement changes', async () => {
  const shared = profile();
  const [first, second] = [shared.host(), shared.host()];
  const { plan } = await first.planCatalogue(entries, current);
  expect(plan.ordered.map(({ id }) => id)).toEqual(['one', 'two']);
  const { revision, candidates } = plan.awaiting.get('reader')!.selection!;
  // Turns a refusal into its code, so undefined means that the choice was accepted.
  const choose = (coordinate: string, shown = revision) =>
    first.chooseCatalogue(entries, current, 'reader', 'words', coordinate, shown).catch(({ code }) => code);
  // The first attempt names a provider that is no candidate, the second a real candidate under a
  // revision that was not shown. Both are refused as stale.
  expect([await choose('three/sample.words@1:1'), await choose(candidates[1]!.coordinate, revision + 1)]).toEqual([
    'service_selection_stale',
    'service_selection_stale',
  ]);
  expect(await choose(candidates[1]!.coordinate)).toBeUndefined();

  // The third host is created after the choice, so it can know it only from the stored records.
  for (const host of [first, second, shared.host()]) {
    const { plan: chosen, allChoices } = await host.planCatalogue(entries, current);
    expect(chosen.dependencies.get('reader')).toEqual(['two']);
    expect(allChoices.get('["reader","words"]')).toMatchObject({ service: 'sample.words', providers: ['two'] });
  }
  // The requirement now asks for a delegated effect, so the earlier choice no longer covers it and
  // the reader waits for a person again.
  const changed = [
    provider('one'),
    provider('two'),
    consumer({ optional: false, delegatedEffects: ['network-tunnel'] }),
  ];
  expect((await first.planCatalogue(changed, current)).plan.awaiting.has('reader')).toBe(true);
});

test('a plan is not answered when its choice moves while it becomes durable', async () => {
  const shared = profile();
  const other = shared.host();
  let isFirst = true;
  // During this host's first commit the other host stores provider `two`. The base revision null
  // is then outdated, so the commit of `one` loses and the plan is rejected instead of answered
  // with either provider.
  const host = shared.host(async () => {
    if (!isFirst) return;
    isFirst = false;
    const { plan } = await other.planCatalogue([provider('two'), consumer({ selection: 'single' })], current);
    expect(plan.dependencies.get('reader')).toEqual(['two']);
  });
  const single = [provider('one'), consumer({ selection: 'single' })];
  await expect(host.planCatalogue(single, current)).rejects.toMatchObject({ code: 'service_selection_stale' });
});
