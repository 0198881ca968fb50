import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { pluginPackageInventoryFromArtifactHashes } from '../cache/content/digest.ts';
import { learnPackageHashes } from '../cache/content/known-hashes.ts';
import { type ArtifactHashes, type GenerationLease, PluginPackageCacheError } from '../cache/contract.ts';
import { isSameIdentity } from '../cache/reads/entries.ts';
import { statusOf } from '../cache/reads/file-steps.ts';
import { runCacheReadAsync } from '../cache/reads/program.ts';
import { readInstalledInventory } from '../cache/storage/installed-inventory-document.ts';
import {
  admitInstalledPackageInventoryAsync,
  requireInstalledPackageInventoryDigest,
} from '../cache/storage/installed-inventory.ts';
import { generationDirectory, installedInventoryPath } from '../cache/storage/layout.ts';
import { installedPackageSourceSteps } from '../declarations/installed-source.ts';
import { validateManifest } from '../manifests/package-manifest.ts';
import type { CapturedPackage } from '../records.ts';
import { failuresOf, throwFailures } from './failures.ts';

/** Captures of builtin packages that go stale when their plugin is forgotten. */
export class StartupPackageSources {
  readonly #read: (id: string) => CapturedPackage | null;
  readonly #incarnations = new Map<string, object>();

  constructor(read: (id: string) => CapturedPackage | null) {
    this.#read = read;
  }

  capture(id: string): CapturedPackage | null {
    const source = this.#read(id);
    if (!source) return null;
    const incarnation = this.#incarnations.get(id) ?? {};
    this.#incarnations.set(id, incarnation);
    return Object.freeze({
      ...source,
      assertCurrent: () => {
        if (this.#incarnations.get(id) !== incarnation)
          throw new PluginPackageCacheError('startup package incarnation changed');
        source.assertCurrent();
      },
    });
  }

  forget(id: string): void {
    this.#incarnations.delete(id);
  }
}

export interface StartupAdoptionPorts {
  builtin(id: string): boolean;
  heldDigest(id: string): string | null;
  capture(id: string): CapturedPackage | null;
  allow(digest: string): void;
  cacheRoot(): string;
  lease(digest: string, artifacts: ArtifactHashes): Promise<GenerationLease | null>;
  adopt(id: string, lease: GenerationLease): void;
}

/** Gives a fresh lease to its plugin, unless `check` refuses or the plugin holds one by now. Then it is released. */
export function adoptStartupLease(
  id: string,
  lease: GenerationLease,
  check: () => void,
  ports: Pick<StartupAdoptionPorts, 'heldDigest' | 'adopt'>,
): boolean {
  let isAdopted = false;
  try {
    check();
    const held = ports.heldDigest(id);
    if (held === lease.digest) return false;
    if (held !== null) throw new PluginPackageCacheError('startup generation was concurrently admitted');
    ports.adopt(id, lease);
    return (isAdopted = true);
  } finally {
    if (!isAdopted) lease.release();
  }
}

/** Leases what an earlier run has published. Never fails: whatever it leaves is published. */
export async function adoptCachedStartupGenerations(
  ids: readonly string[],
  ports: StartupAdoptionPorts,
  admitted?: (id: string) => void,
): Promise<void> {
  const adopt = async (id: string): Promise<void> => {
    const captured = ports.builtin(id) && ports.heldDigest(id) === null ? ports.capture(id) : null;
    if (!captured) return;
    const { digest, artifacts } = pluginPackageInventoryFromArtifactHashes(captured.artifacts);
    const check = (): void => {
      captured.assertCurrent();
      ports.allow(digest);
    };
    check();
    if (!existsSync(generationDirectory(ports.cacheRoot(), digest))) return;
    const lease = await ports.lease(digest, artifacts);
    if (lease && adoptStartupLease(id, lease, check, ports)) admitted?.(id);
  };
  for (const id of ids) await adopt(id).catch(() => {});
}

/**
 * Leases the published generation of an installed package, and leaves the host free meanwhile, however many files it
 * has. Never fails: whatever it leaves is established in one go, which says what is wrong.
 */
export async function adoptInstalledGeneration(
  id: string,
  pluginsRoot: string,
  ports: StartupAdoptionPorts,
): Promise<void> {
  const cacheRoot = ports.cacheRoot();
  const source = join(pluginsRoot, id);
  try {
    const folder = statusOf(source);
    const { digest, artifacts } = await runCacheReadAsync(installedPackageSourceSteps(source, id, validateManifest));
    requireInstalledPackageInventoryDigest(cacheRoot, id, digest);
    ports.allow(digest);
    const lease = await ports.lease(digest, artifacts);
    if (!lease) return;
    const admit = (): Promise<void> =>
      admitInstalledPackageInventoryAsync(cacheRoot, id, lease.directory, digest, artifacts, false, pluginsRoot);
    const failures = await failuresOf([admit]);
    const check = (): void => {
      throwFailures(failures, 'installed generation was not admitted');
      ports.allow(digest);
      // Another version may have taken its place meanwhile.
      if (!isSameIdentity(folder, statusOf(source)))
        throw new PluginPackageCacheError('installed package was replaced');
    };
    adoptStartupLease(id, lease, check, ports);
  } catch {
    // Its admission says what is wrong.
  }
}

/** Reads an installed package, and the generation that it most likely has, ahead of their checks. */
export async function learnInstalledPackage(cacheRoot: string, pluginsRoot: string, id: string): Promise<void> {
  await learnPackageHashes(join(pluginsRoot, id));
  try {
    const generation = readInstalledInventory(installedInventoryPath(cacheRoot, id), id)?.generations.at(-1);
    if (generation) await learnPackageHashes(generationDirectory(cacheRoot, generation.packageDigest));
  } catch {
    // Its admission says what is wrong.
  }
}
