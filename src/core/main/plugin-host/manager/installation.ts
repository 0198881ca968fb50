/** The install coordinator, the update graph and the installer, as they hang on the plugin manager. */
import path from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { PLUGIN_MANIFEST_FILE } from '#contracts/plugin-api/packages/artifacts/references.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginStoredSchemas } from '#contracts/plugin-api/updates/migrations.ts';
import type { Shell } from '#contracts/shared/shell/index.ts';
import { PRODUCT_VERSION } from '../../platform/build-facts.ts';
import type { ApplicationInstances } from '../../workspace/instances.ts';
import { learnPackageHashes } from '../packages/admission/cache/content/known-hashes.ts';
import { pluginPackageDigestFromDirectory } from '../packages/admission/cache/content/directory-inventory.ts';
import { localizePluginManifest } from '../packages/admission/manifests/manifest-text.ts';
import { validateManifest } from '../packages/admission/manifests/package-manifest.ts';
import { readRegularFileBoundedSync } from '../../filesystem/reads/bounded-read.ts';
import type { UninstallSettlements } from '../packages/installation/contract.ts';
import { PluginInstallCoordinator } from '../packages/installation/coordinator.ts';
import type { PluginUpdateStores, UpdateGraphComposition } from '../packages/installation/graph/contract.ts';
import { PluginUpdateGraph } from '../packages/installation/graph/update-graph.ts';
import {
  type AskingWindow,
  type PluginInstallMigrations,
  PluginPackageInstaller,
} from '../packages/installation/installer.ts';
import { isPresent } from '../packages/installation/journal/working-directories.ts';
import {
  holdRuntimeRollback,
  holdRuntimeRollbackAhead,
  preflightRuntimeCandidate,
} from '../packages/installation/sources/cache-mutations.ts';
import { readManifestAt } from '../packages/installation/sources/manifest.ts';
import { pluginUpdateCandidate } from '../packages/updates/rules/candidates.ts';
import type { PluginInstallReview } from '../permissions/install-review.ts';
import type { PluginManager } from './plugin-manager.ts';

/** What later features add to installs and updates. */
export interface PluginInstallationPorts extends PluginUpdateStores {
  readonly settlements: UninstallSettlements | null;
  readonly migrations: PluginInstallMigrations | null;
  /** The versions that a plugin's data is stored in. */
  readonly storedSchemas: (id: string, manifest: PluginManifest) => PluginStoredSchemas | undefined;
  /** Throws when the plugin's remote transfers forbid an update. Answers what releases the hold. */
  readonly holdRemoteStagingMutation: (pluginId: string) => () => void;
  /** False when the new version of a plugin could not take over what an earlier one had stored. */
  readonly candidateOpened: (pluginId: string) => boolean;
}

export interface PluginInstallation {
  readonly installs: PluginInstallCoordinator;
  readonly graph: PluginUpdateGraph;
  readonly installer: PluginPackageInstaller;
  /**
   * Asks the person about the packages to which an update is to be taken back, since they have lost their permissions to
   * it. Rejects when they decline.
   */
  reviewReturn(opId: string, window: AskingWindow): Promise<void>;
  /** From a feature that loads `withManager`, so that they are there before the first recovery. */
  usePorts(ports: Partial<PluginInstallationPorts>): void;
}

export interface PluginInstallationOptions {
  readonly shell: Pick<Shell, 'openDialog' | 'messageBox'>;
  readonly instances: ApplicationInstances;
  readonly report: (line: string) => void;
  /** An update has failed, and the version before it is back. */
  readonly returned: (manifest: PluginManifest) => void;
}

const FIRST_CATALOGUE = Object.freeze({ first: { generation: 1, signed: true, entries: [] } });

/** Null when the package is refused, which is its card's to say. */
function unlessRefused<Answer>(read: () => Answer): Answer | null {
  try {
    return read();
  } catch {
    return null;
  }
}

export function createPluginInstallation(
  manager: PluginManager,
  { shell, instances, report, returned }: PluginInstallationOptions,
): PluginInstallation {
  const { dir: pluginsDir, packageRuntimeCache: cache, consent } = manager;
  const userDataDir = path.dirname(pluginsDir);
  let ports: PluginInstallationPorts = {
    selections: null,
    automations: null,
    revalidateProductServiceCatalogue: null,
    settlements: null,
    migrations: null,
    storedSchemas: () => undefined,
    holdRemoteStagingMutation: () => () => {},
    candidateOpened: () => true,
  };

  /** What the person has allowed packages that are about to come back, by the update that replaced them. */
  const returning = new Map<string, readonly PluginInstallReview[]>();

  async function reviewReturn(opId: string, window: AskingWindow): Promise<void> {
    const update = installs.health.snapshot().health.find((each) => each.opId === opId);
    const reviews: PluginInstallReview[] = [];
    for (const { pluginId, path: kept } of update?.retained ?? []) {
      const manifest = readManifestAt(kept, pluginId);
      if (manifest) reviews.push(await manager.reviewPermissions(localizedAt(kept, manifest), kept, window));
    }
    returning.set(opId, reviews);
  }

  const graph = new PluginUpdateGraph({
    composition: {
      ...manager.composition,
      serviceCataloguePlans: manager.composition.serviceCataloguePlans ?? FIRST_CATALOGUE,
    } as UpdateGraphComposition,
    userDataDir,
    pluginsDir,
    appVersion: PRODUCT_VERSION,
    installs: () => installs,
    stores: () => ports,
    ids: () => [...new Set(manager.pluginIds())],
    readManifest: (id) =>
      unlessRefused(() => manager.declarationManifest(id)) ?? unlessRefused(() => manager.readManifest(id)),
    row(id, manifest) {
      const installationId = consent.installationFor(id);
      return {
        installationId,
        // The same whether or not its code was asked for meanwhile, and without publishing it when that can be avoided.
        activeDigest:
          manager.packageDigest(id) ??
          unlessRefused(() => manager.declarations.expectedDigest(id)) ??
          unlessRefused(() => manager.configPackageDigest(id)),
        enabled: manager.isSwitchedOn(id),
        consentGeneration: consent.generation(installationId),
        stored: ports.storedSchemas(id, manifest),
      };
    },
    forget: (id) => manager.forgetCachedPackage(id),
    async restored(opId) {
      const reviews = returning.get(opId) ?? [];
      returning.delete(opId);
      for (const review of reviews) await review.validate();
      for (const review of reviews) review.commit();
    },
    holdRetained: (directory) => holdRuntimeRollback(cache.generations, pluginsDir, directory),
    holdRetainedAhead: (directory) => holdRuntimeRollbackAhead(cache.generations, pluginsDir, directory),
    collectUnleased: () => cache.collectAsync(),
    observeDeclarations: (task) => manager.declarations.observeDeclarations(task),
    report,
  });

  const installs: PluginInstallCoordinator = new PluginInstallCoordinator({
    pluginsDir,
    userDataDir,
    instances,
    ownedPaths: (id) => manager.locations.allDataDirectories(id),
    settlements: () => ports.settlements,
    report,
    announce: () => manager.announceChange(),
    async readAhead() {
      for (const id of manager.discovery.userIds()) {
        if (manager.packageDigest(id) !== null) await learnPackageHashes(manager.pluginDir(id));
      }
    },
    changedUnseen: () => forgetReplacedPackages(manager, report),
    update: {
      ...graph.hostPorts((notice) => manager.onQuiesce?.(notice)),
      candidateOpened: (pluginId) => ports.candidateOpened(pluginId),
      lacksPermission: (pluginId) => manager.lacksPermission(pluginId),
      returned(pluginIds) {
        for (const id of pluginIds) {
          const manifest = manager.localizedManifest(id);
          if (manifest) returned(manifest);
        }
      },
    },
  });

  const installer = new PluginPackageInstaller({
    dir: pluginsDir,
    installs,
    shell,
    validateManifest,
    isBuiltin: (id) => manager.isBuiltin(id),
    async preflightCache(candidate, id) {
      // An installed package whose code was never asked for gets its inventory row before the candidate does.
      if (isPresent(path.join(pluginsDir, id))) await manager.preparePackage(id);
      return await preflightRuntimeCandidate(cache, pluginsDir, candidate);
    },
    holdRemoteStagingMutation: (id) => ports.holdRemoteStagingMutation(id),
    updateCandidate: pluginUpdateCandidate,
    reviewPermissions: (manifest, staging, window) =>
      manager.reviewPermissions(localizedAt(staging, manifest), staging, window),
    forgetCachedPackage: (id, digest) => manager.forgetCachedPackage(id, digest),
    async preparePackage(id) {
      await manager.preparePackage(id);
      // Looks at all files of the package in short steps, after which the verdict reads only those that it needs.
      await manager.readPackageBytes(id, PLUGIN_MANIFEST_FILE).catch(() => null);
      await nextTurn();
      const manifest = unlessRefused(() => manager.readManifest(id));
      await nextTurn();
      // The first check of its code looks at every file. It is remembered, so that the release need not.
      if (manifest) unlessRefused(() => manager.admit(cache.directory(id), manifest, false));
      await nextTurn();
    },
    migrations: {
      prepare: (...staged) => ports.migrations?.prepare(...staged) ?? null,
      commit: (manifest) => ports.migrations?.commit(manifest),
      discard: (id) => ports.migrations?.discard(id),
    },
    async entry(id) {
      await manager.preparePackage(id);
      return manager.entry(id, false);
    },
    report,
  });

  return { installs, graph, installer, reviewReturn, usePorts: (added) => void (ports = { ...ports, ...added }) };
}

function localizedAt(staging: string, manifest: PluginManifest): PluginManifest {
  return localizePluginManifest(manifest, (relative, maxBytes) =>
    readRegularFileBoundedSync(path.join(staging, relative), maxBytes),
  );
}

/** Lets go of every installed package that is held in other bytes than its folder has. */
function forgetReplacedPackages(manager: PluginManager, report: (line: string) => void): void {
  for (const id of manager.discovery.userIds().filter((each) => !manager.isBuiltin(each))) {
    const held = manager.packageDigest(id);
    try {
      if (held === null || held === pluginPackageDigestFromDirectory(manager.pluginDir(id))) continue;
      manager.forgetCachedPackage(id);
    } catch (error) {
      report(`the replaced package of ${id} is refused: ${String(error)}`);
    }
  }
  manager.announceChange();
}
