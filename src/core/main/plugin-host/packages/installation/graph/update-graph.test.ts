/*
 * Runs the update graph against manifests in temporary folders and stores kept in memory. One test
 * composes a handover between two versions, lets it fail once and applies the same plan again. The
 * other lets the catalogue transition fail once and then succeed, and counts how often the
 * transition and the quiesce port are reached.
 */
import { expect, it, vi } from 'vitest';
import { pluginSelectionRequirementDigests } from '#contracts/plugin-api/services/selection-records.ts';
import { temporaryFolder } from '../../../../filesystem/testing/temporary-folder.ts';
import { readManifestAt } from '../sources/manifest.ts';
import { versionOf } from '../testing.ts';
import type { PluginUpdateStores, ProductCatalogueTransition } from './contract.ts';
import { PluginUpdateGraph } from './update-graph.ts';

/**
 * Between minVersion 1 and 2 only the digest of other.raised changes, so the choice for other.same
 * can be carried over.
 */
const requiring = (minVersion: number) => ({
  services: { requires: [{ name: 'other.same' }, { name: 'other.raised', minVersion }] },
});

function graphOf(folder: string, stores: Partial<PluginUpdateStores>): PluginUpdateGraph {
  // Generation 3 becomes the current one, which leaves 2 as its predecessor and 1 as history.
  const plans = [1, 2, 3].map((generation) => [generation, { generation, signed: true, entries: [] }]);
  return new PluginUpdateGraph({
    composition: { serviceCataloguePlans: Object.fromEntries(plans) },
    userDataDir: temporaryFolder(),
    pluginsDir: '',
    appVersion: '1.0.0',
    installs: () => ({}) as never,
    stores: () => ({ selections: null, automations: null, revalidateProductServiceCatalogue: null, ...stores }),
    // The folder holds no manifest for 'broken', so it must give no row. Being last, it would
    // otherwise be what at(-1) finds.
    ids: () => ['notes', 'broken'],
    readManifest: (id) => readManifestAt(folder, id),
    row: () => ({ installationId: 'one', activeDigest: null, enabled: false, consentGeneration: 0, stored: undefined }),
    forget() {},
    holdRetained: () => ({ release() {} }),
    holdRetainedAhead: async () => null,
    async collectUnleased() {},
    report() {},
  });
}

it('hands over the choices and schedules whose declarations stay, and ends the others', async () => {
  const [previous, next] = [versionOf('notes', '1.0.0', requiring(1)), versionOf('notes', '2.0.0', requiring(2))];
  const digests = Object.entries(pluginSelectionRequirementDigests('notes', readManifestAt(previous, 'notes')));
  const chosen = new Map(digests.map(([key, digest]) => [key, { digest, selectionRevision: 0 } as never]));
  const graph = graphOf(previous, {
    selections: {
      read: () => Object.fromEntries(chosen),
      transfer: async (drop) => drop.forEach(({ key }) => chosen.delete(key)),
    },
  });
  // Product rows come first, so the last row is the plugin's.
  const row = () => graph.installations().at(-1)!;
  // No schedules are attached yet, which must read as unknown and not as an empty list.
  expect(row()).toMatchObject({ pluginId: 'notes', scheduleGeneration: 'unreadable' });

  const records = ['same', 'moved'].map((key) => ({
    key,
    taskId: key,
    installationId: 'one',
    scheduleGeneration: 1,
    state: 'on',
  }));
  // Does nothing at first, so the schedule stays 'on' and the handover has to notice.
  const disable = vi.fn<(key: string) => void>();
  graph.attach({
    schedules: { journal: { all: () => records }, disable, start() {} },
    // The digest of 'moved' is the version itself, so it goes from 1.0.0 to 2.0.0 while 'same'
    // stays.
    taskDigests: ({ version }) => ({ same: 'digest', moved: version }),
  });
  const before = row();
  const plan = graph.composeHandover('notes', previous, next)!;
  await expect(graph.applyHandover(plan)).rejects.toThrow('plugin_update_schedule_moved');
  disable.mockImplementation((key) => (records.find((record) => record.key === key)!.state = 'disabled'));
  // The failed attempt stopped at the schedules, before any choice was dropped, so the same plan
  // can still be completed.
  await graph.applyHandover(plan);

  expect(records.map(({ state }) => state)).toEqual(['on', 'disabled']);
  expect([...chosen.keys()]).toEqual([expect.stringContaining('other.same')]);
  expect(row().selectionGeneration).not.toBe(before.selectionGeneration);
  expect(row().scheduleGeneration).not.toBe(before.scheduleGeneration);
});

it('revalidates the catalogue once, again after a failure, and drains nobody for it while nothing runs', async () => {
  const quiesce = vi.fn<() => undefined>();
  const transition = vi.fn<(transition: ProductCatalogueTransition) => Promise<unknown>>();
  const graph = graphOf('', { revalidateProductServiceCatalogue: transition });
  graph.attach({ hasRuntimeOwners: () => false });
  // Asks for two quiesces, one under its own id and one under another. Only the second may reach
  // the port, hence the single call below.
  transition.mockRejectedValueOnce(new Error('refused')).mockImplementation(async ({ opId }) => {
    for (const id of [opId, 'other'])
      await graph.hostPorts(quiesce).quiesce!({ opId: id, phase: 'draining', order: [] });
  });

  await expect(graph.revalidateProductCatalogue()).rejects.toThrow('refused');
  expect(graph.productCatalogueReady()).toBe(false);
  // Both calls share one attempt; with the refused one that makes two transitions.
  await Promise.all([graph.revalidateProductCatalogue(), graph.revalidateProductCatalogue()]);
  expect([graph.productCatalogueReady(), transition.mock.calls.length, quiesce.mock.calls.length]).toEqual([
    true,
    2,
    1,
  ]);
  expect(transition.mock.lastCall![0]).toMatchObject({
    bootstrapPrevious: { generation: 2 },
    trustedHistoricalPlans: [{ generation: 1 }],
  });
});
