/*
 * Wires the reader of package declarations to the snapshots that remember them, and both to the
 * manager's settings, inventory and cache. The two objects need each other: snapshots read through
 * the reader, and the reader fences its reads with the capture key of the snapshots. The ports are
 * therefore closures that look up the other side, the store and the directories at the time of the
 * call. Only the snapshots are returned, and disposing them disposes the reader.
 */
import { join } from 'node:path';
import type { PluginProductPolicy } from '#contracts/plugin-api/packages/worker-policy.ts';
import type { BuiltinPackageAttestation } from '../builtins/attestation.ts';
import { pluginPackageListingCaptureKey } from '../listing/package-listing.ts';
import { validateManifest } from '../manifests/package-manifest.ts';
import type { PreparationPriority } from '../records.ts';
import { installedPackageSourceSteps } from './installed-source.ts';
import { type PackageDeclarationPorts, PluginPackageDeclarations } from './package-declarations.ts';
import { type DeclarationSnapshotPorts, PluginDeclarationSnapshots } from './snapshots.ts';

/** What declarations need of the settings store. */
export interface DeclarationSettings {
  captureWorkspaceFrame(): { readonly generation: object } | null;
  readonly activeWorkspace: string | null;
  pluginEnablementStates(): Readonly<Record<string, { readonly enabled: boolean }>>;
  pluginEnabled(id: string, builtin: boolean): boolean;
}

export interface PluginManagerDeclarationPorts extends Pick<
  DeclarationSnapshotPorts,
  'installation' | 'publish' | 'admittedEntry'
> {
  readonly policy?: PluginProductPolicy | undefined;
  builtinDirectory(): string;
  installedDirectory(): string;
  store(): DeclarationSettings;
  readonly inventory: Pick<
    BuiltinPackageAttestation,
    'captureCacheInventory' | 'captureCacheInventoryAsync' | 'observeInventory'
  >;
  readonly cache: {
    protectsDeclaration: PackageDeclarationPorts['protectsGeneration'];
    withStartupReservation(ids: string[], task: () => Promise<void>, priority?: PreparationPriority): Promise<void>;
    prepublishStartup(ids: string[], admitted: undefined, priority?: PreparationPriority): Promise<void>;
    digest(id: string): string | null;
  };
  available?(): boolean;
  installationGeneration(): number;
  enabledRevision(): number;
  isBuiltin(id: string): boolean;
}

export function createPluginManagerDeclarations(ports: PluginManagerDeclarationPorts): PluginDeclarationSnapshots {
  const { inventory, cache } = ports;
  const reader = new PluginPackageDeclarations({
    policy: ports.policy,
    directory: (builtin) => (builtin ? ports.builtinDirectory() : ports.installedDirectory()),
    // The snapshots constant is assigned further down, so this may run only after this function
    // has got that far. The reader's constructor merely stores its ports.
    captureKey: () => snapshots.captureKey(),
    // The frame is dropped because only the throw matters here.
    assertCurrent: () => void ports.store().captureWorkspaceFrame(),
    captureInventory: (id) => inventory.captureCacheInventory(id),
    captureInventoryAsync: (id, current) => inventory.captureCacheInventoryAsync(id, current),
    protectsGeneration: (id, digest, files) => cache.protectsDeclaration(id, digest, files),
    validateManifest,
  });
  const snapshots: PluginDeclarationSnapshots = new PluginDeclarationSnapshots({
    dispose: () => reader.dispose(),
    // An absent available port counts as available. Only an explicit false runs the task without
    // the inventory's observation around it.
    observeInventory: (task) => (ports.available?.() === false ? task() : inventory.observeInventory(task)),
    key() {
      const store = ports.store();
      const listingKey = pluginPackageListingCaptureKey(
        ports.installationGeneration(),
        store.activeWorkspace,
        store.pluginEnablementStates(),
        (id) => ports.isBuiltin(id),
      );
      // With listing key L and revision 7 this gives ["L",7]. The fence cause decodes exactly this
      // pair, so a change of shape here has to be made there too; otherwise its details vanish
      // silently.
      return JSON.stringify([listingKey, ports.enabledRevision()]);
    },
    frame: () => ports.store().captureWorkspaceFrame(),
    read: (id, builtin) => reader.read(id, builtin),
    enabled: (id, builtin) => ports.store().pluginEnabled(id, builtin),
    installation: (id) => ports.installation(id),
    publish: (id, manifest) => ports.publish(id, manifest),
    admittedEntry: (id, builtin) => ports.admittedEntry(id, builtin),
    // The code is published inside the reservation for that id, and the same priority object goes
    // to both calls, so a later promotion can reach either.
    prepareCode: (id, priority) =>
      cache.withStartupReservation([id], () => cache.prepublishStartup([id], undefined, priority), priority),
    digest: (id) => cache.digest(id),
    // Serves installed packages, whose digest is left out when they are read. Being a generator,
    // it throws for a builtin at the first step and not at the call.
    *sourceDigest(id, builtin) {
      if (builtin) throw new Error('plugin_declaration_inventory_unavailable');
      const source = join(ports.installedDirectory(), id);
      return (yield* installedPackageSourceSteps(source, id, validateManifest)).digest;
    },
  });
  return snapshots;
}
