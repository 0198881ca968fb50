/*
 * Runs the product catalogue check against a temporary profile in which one plugin needs the one
 * service of the first catalogue. Each test first starts on that catalogue, which leaves a history
 * file, and then starts on a changed one. What counts is the drain phases, the generation in the
 * history file and the logged errors.
 */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import {
  PLUGIN_HOST_SERVICE_ADDRESS_SOURCES,
  PLUGIN_HOST_SERVICE_CREDENTIAL_SOURCES,
} from '#contracts/plugin-api/packages/dependencies/host-services.ts';
import {
  pluginServiceCatalogueIssue,
  type PluginServiceCataloguePlan as Plan,
} from '#core/shared/plugin-api/services/catalogue.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { jsonOf, put } from '../removal/testing.ts';
import { PluginUpdateCoordinator } from './coordinator.ts';
import {
  PRODUCT_CATALOGUE_HISTORY_FILENAME,
  readHistorical,
  revalidateProductServiceCatalogue,
} from './product-catalogue.ts';
import { productUpdateRows } from './rules/candidates.ts';

const ENTRY = {
  coordinate: 'vorn.usage',
  contractVersion: 1,
  contractDigest: `sha256:${'a'.repeat(64)}`,
  operations: ['read'],
  address: [...PLUGIN_HOST_SERVICE_ADDRESS_SOURCES][0]!,
  credential: [...PLUGIN_HOST_SERVICE_CREDENTIAL_SOURCES][0]!,
};
const planOf = (generation: number, ...entries: Plan['entries']): Plan => ({ generation, signed: true, entries });

/** "notes" needs the one service of the first catalogue. */
async function profile({ optional = false } = {}) {
  const userDataDir = temporaryFolder();
  const phases: string[] = [];
  const first = planOf(1, ENTRY);
  expect(pluginServiceCatalogueIssue(first)).toBeNull();
  function startOn(next: Plan): Promise<void> {
    // The catalogue that `installations` reports at the moment. `usePrevious` switches it to an
    // older plan, and null switches it back to the next one, so the coordinator sees whichever is
    // in force.
    let shown = next;
    const needs = [{ kind: 'product', id: `${ENTRY.coordinate}@${ENTRY.contractDigest}`, optional } as const];
    const installations = () => [
      ...productUpdateRows({ hostServices: shown.entries }, shown.generation),
      { pluginId: 'notes', installationId: 'one', needs },
    ];
    const quiesce = ({ phase }: { phase: string }) => void phases.push(phase);
    return revalidateProductServiceCatalogue({
      userDataDir,
      opId: 'transition',
      next,
      bootstrapPrevious: first,
      trustedHistoricalPlans: [],
      installations,
      usePrevious: (plan) => (shown = plan ?? next),
      coordinator: new PluginUpdateCoordinator(null, { installations, quiesce, now: () => 0 }),
    });
  }
  // Writes generation 1 to the history. It adds no phase itself, or the unchanged case below could
  // not expect an empty list after two starts.
  await startOn(first);
  return { startOn, phases, file: path.join(userDataDir, PRODUCT_CATALOGUE_HISTORY_FILENAME) };
}

// The digest is the same in both cases, so the added 'watch' operation alone makes the difference
// between no drain and a full one.
it.each([
  ['is offered as it was', ENTRY, []],
  ['has other operations', { ...ENTRY, operations: ['read', 'watch'] }, ['presence', 'draining', 'released']],
])('moves on when a pinned service %s', async (_case, entry, drained) => {
  const { startOn, phases, file } = await profile();
  await startOn(planOf(2, entry));
  expect(phases).toEqual(drained);
  expect(readHistorical(file)?.plan.generation).toBe(2);
});

// The second catalogue has no entries. Whether the need is optional or not, the generation still
// moves to 2 and one error is logged.
it.each([false, true])('moves on without a service that a plugin needs (optional: %s)', async (optional) => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const { startOn, file } = await profile({ optional });
  await startOn(planOf(2));
  expect(readHistorical(file)?.plan.generation).toBe(2);
  expect(log).toHaveBeenCalledOnce();
});

it('tells a cut history from a wrong one, and goes on without writing over either', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { startOn, file } = await profile();
  const sound = jsonOf(file);
  // Each change spoils a single field of a history that is otherwise sound, and all of them parse
  // as JSON. That sets them apart from the cut text below, which fails with the other code.
  for (const change of [
    { format: 'plugin-product-catalogue@2' },
    { digest: '' },
    { plan: { ...planOf(1, ENTRY), signed: false } },
  ]) {
    expect(() => readHistorical(put(file, { ...sound, ...change }))).toThrow('product_catalogue_history_invalid');
  }
  expect(() => readHistorical(put(file, '{"format'))).toThrow('product_catalogue_history_unreadable');
  await startOn(planOf(2, ENTRY));
  // The start on generation 2 resolved, yet the damaged text is still there unchanged.
  expect(readFileSync(file, 'utf8')).toBe('{"format');
});
