/** The two ways in which the listing looks at all packages. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { ACTIVATION_FACTS_FENCED } from '../records.ts';
import { adoptKnownHostDescriptors } from '../verdicts/known-descriptors.ts';
import type { PluginPackageListingPorts } from './package-listing.ts';

/**
 * Walks the builtin and user packages in two modes. The admitting walk holds a reservation while
 * it publishes and admits code; the catalogue walk reads declarations and leaves cache recovery
 * and descriptor adoption to work handed over for later. Both send entries as they go, recover
 * schemas, then pass the list through `admit` and `hold`. Captures of `captureKey()` guard both,
 * so an answer built across a change of that key is refused.
 */
type Entries = readonly PluginPackageEntry[];
type Send = (entry: PluginPackageEntry) => void;

/** Plugin id → whether it is builtin, builtins first. */
async function candidatesOf(
  ports: PluginPackageListingPorts,
  order: (ids: readonly string[]) => readonly string[],
): Promise<Map<string, boolean>> {
  const candidates = new Map(order(await ports.builtinIds()).map((id) => [id, true]));
  // An id in both lists stays builtin. With collation, builtins [b, a] and users [c, a] give a:
  // true, b: true, c: false.
  for (const id of order(await ports.userIds())) if (!candidates.has(id)) candidates.set(id, false);
  return candidates;
}

function collated(ids: readonly string[]): string[] {
  return ids.toSorted((a, b) => a.localeCompare(b, 'en'));
}

/**
 * Remembers the key of this moment. `stands` lets a caller skip quietly, while `assert` throws the
 * message that the listing recognises as a moved capture.
 */
function captureOf(ports: PluginPackageListingPorts): { stands(): boolean; assert(): void } {
  const key = ports.captureKey();
  const stands = (): boolean => ports.captureKey() === key;
  return {
    stands,
    assert() {
      if (!stands()) throw new Error(ACTIVATION_FACTS_FENCED);
    },
  };
}

function manifestsOf(entries: Entries): PluginManifest[] {
  return entries.flatMap(({ manifest }) => manifest ?? []);
}

function adoptDescriptors(
  ports: PluginPackageListingPorts,
  entries: Entries,
  prepare?: (ids: readonly string[]) => Promise<unknown>,
): Promise<void> {
  // Blocked entries leave both the ids and the lookup, so the `manifest` port answers null for
  // them.
  const usable = entries.filter(({ runtime }) => runtime !== 'blocked');
  const manifests = new Map(usable.map(({ id, manifest }) => [id, manifest]));
  const manifest = (id: string): PluginManifest | null => manifests.get(id) ?? null;
  return adoptKnownHostDescriptors([...manifests.keys()], { ...ports.descriptors, manifest }, prepare);
}

export async function observeAdmitted(
  ports: PluginPackageListingPorts,
  send: Send,
  hasObservers: () => boolean,
): Promise<Entries> {
  await ports.recoverInstallations();
  // Taken before the ids are listed, so a change while listing or while waiting for the
  // reservation fails the first assert.
  const publication = captureOf(ports);
  const candidates = await candidatesOf(ports, (ids) => ids);
  return await ports.reserved([...candidates.keys()], async () => {
    publication.assert();
    await ports.prepublish([...candidates.keys()], (id) => {
      const builtin = candidates.get(id);
      // These early entries serve progress alone: the walk below builds its own for the answer.
      // Without listeners the extra call of `entry` is saved.
      if (!hasObservers() || builtin === undefined || !publication.stands()) return;
      const entry = ports.entry(id, builtin);
      if (publication.stands()) send(entry);
    });
    publication.assert();
    await ports.revalidateProduct();
    await ports.recoverCache();

    // A fresh capture and a fresh candidate list, so a key that moved during revalidation or cache
    // recovery does not refuse this walk.
    const walk = captureOf(ports);
    const observed: PluginPackageEntry[] = [];
    for (const [id, builtin] of await candidatesOf(ports, collated)) {
      const entry = ports.entry(id, builtin);
      observed.push(entry);
      if (walk.stands()) send(entry);
      // `entry` is synchronous, so this pause lets other work run between two packages.
      await nextTurn();
    }
    await ports.recoverSchemas(manifestsOf(observed));
    const entries = ports.admit(observed);
    await adoptDescriptors(ports, entries);
    // Checked after the last wait; nothing can interleave between this and `hold`.
    walk.assert();
    return ports.hold(entries);
  });
}

/** Copies and leases nothing before it answers. */
export async function observeCatalogue(
  ports: PluginPackageListingPorts,
  send: Send,
  runAfterAnswer: (work: () => Promise<void>) => void,
): Promise<Entries> {
  await ports.recoverInstallations();
  await ports.revalidateProduct();
  const capture = captureOf(ports);
  const observed: PluginPackageEntry[] = [];
  for (const [id, builtin] of await candidatesOf(ports, collated)) {
    const entry = await ports.declaration(id, builtin);
    // Checked straight after the wait and before sending, so no listener hears a declaration that
    // was read across a change.
    capture.assert();
    observed.push(entry);
    send(entry);
  }
  await ports.recoverSchemas(manifestsOf(observed));
  const entries = ports.admit(observed);
  capture.assert();
  // The listing runs this once the answer has resolved. Here adoption also gets a `prepare` step,
  // which publishes the asked ids under their own reservation and reports no progress.
  runAfterAnswer(async () => {
    await nextTurn();
    await ports.recoverCache();
    await adoptDescriptors(ports, entries, (ids) => ports.reserved(ids, () => ports.prepublish(ids, () => {})));
  });
  return ports.hold(entries);
}
