/** The package layer on real folders, joined as the plugin manager joins it. */
import { existsSync, mkdirSync, realpathSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';
import { PLUGIN_MANIFEST_MAX_BYTES } from '#contracts/plugin-api/contracts/identity.ts';
import { PLUGIN_MANIFEST_FILE } from '#contracts/plugin-api/packages/artifacts/references.ts';
import { MAX_PLUGIN_FILE_READ } from '#contracts/plugin-api/packages/limits.ts';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import { admitInstalledPluginSet } from '#core/shared/plugin-api/packages/installation-graph-admission.ts';
import { writeBuiltinDeployment } from '#product/main/declarations/builtin-deployment.ts';
import { bundled } from '#test/bundled.ts';
import { placeInstalledPackages } from '#test/driver/plugin-packages.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { createPluginPackageAttestation, disposePluginPackageAttestation } from './builtins/attestation-composition.ts';
import { BUILTIN_PLUGINS_FOLDER, readBuiltinDeployment } from './builtins/deployment.ts';
import { PLUGIN_PACKAGE_CACHE_DIRECTORY } from './cache/storage/layout.ts';
import { createCapturedPluginRuntimeCurrent } from './cache/storage/package-current.ts';
import { removePrivateTree } from './cache/storage/private-tree.ts';
import { createPluginManagerDeclarations } from './declarations/manager-declarations.ts';
import { PluginPackageDiscovery } from './listing/discovery.ts';
import { PluginPackageListing } from './listing/package-listing.ts';
import { PluginManifestTextCache } from './manifests/manifest-text.ts';
import { readOpenedPluginArtifactAsync } from './manifests/package-file-text.ts';
import { validateManifest } from './manifests/package-manifest.ts';
import { readCachedTrustedPluginManifest, type TrustedManifestCache } from './manifests/trusted-manifest.ts';
import { type PackageAttestation, type PluginAdmissionVerdict, UNATTESTED_PACKAGE } from './records.ts';
import { PluginPackageRuntimeCache, type PluginPackageRuntimeCachePorts } from './runtime/runtime-cache.ts';
import { admitPluginListEntry } from './verdicts/list-entry.ts';
import { type CapturedExecutableRuntime, createPluginManagerVerdict } from './verdicts/manager-verdict.ts';
import { admitPluginPackage } from './verdicts/package-admission.ts';
import { captureContainerRuntimeSubject } from './verdicts/runtime-verdict.ts';
import { createWorkerPackageValidator } from './verdicts/worker-packages.ts';

/**
 * Text by path, relative to the package folder.
 */
export type PackageFiles = Readonly<Record<string, string>>;

/** A small valid package; `manifest` and `files` add to it. */
export function writePackage(id: string, manifest: object = {}, files: PackageFiles = {}): string {
  const folder = temporaryFolder();
  // `manifest` is spread last, so a field given there replaces the default, `id` and `main`
  // included.
  const whole = {
    id,
    name: { literal: id },
    version: '1.0.0',
    api: 3,
    main: 'main.js',
    activationEvents: ['onStartup'],
    ...manifest,
  };
  // `files` comes last as well and can replace either default file. The id in the script's comment
  // gives packages with different ids different script bytes.
  const all = { 'plugin.json': JSON.stringify(whole), 'main.js': `export function activate() {} // ${id}\n`, ...files };
  for (const [name, text] of Object.entries(all)) {
    // A name such as "lib/a.js" needs its folder first. With `recursive`, a folder that is already
    // there is no error.
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
  return folder;
}

/**
 * Paths only. Runs started on one profile share its cache, so a test can play a restart or a
 * second instance.
 */
export interface PackageProfile {
  readonly built: string;
  readonly builtin: string;
  readonly installed: string;
  readonly cache: string;
}

/**
 * Lays out a build with the builtin packages and a folder with the installed ones under one
 * temporary root. The cache folder is only named by this function, not made.
 */
export function packageProfile(builtins: readonly string[], installed: readonly string[] = []): PackageProfile {
  // Links in the temporary path are resolved once here, so the paths built from `root` start from
  // its real location.
  const root = realpathSync(temporaryFolder());
  const cache = join(root, PLUGIN_PACKAGE_CACHE_DIRECTORY);
  writeBuiltinDeployment(join(root, 'dist'), builtins);
  placeInstalledPackages(root, installed);
  // Registered before a run on this profile registers its `stop`. Vitest calls these hooks in
  // reverse order, so the run has ended by the time its cache is removed. A test that never made a
  // cache has nothing to remove.
  onTestFinished(() => (existsSync(cache) ? removePrivateTree(cache) : undefined));
  const built = join(root, 'dist');
  return { built, builtin: join(built, BUILTIN_PLUGINS_FOLDER), installed: join(root, 'plugins'), cache };
}

/** One run of the host on a profile. It ends with the test, or with `stop`. */
export function startPackages(profile: PackageProfile, overrides: Partial<PluginPackageRuntimeCachePorts> = {}) {
  // Reported failures are collected instead of thrown, so a test that expects none has to look at
  // this list.
  const failures: FailureInput[] = [];
  const reportFailure = (failure: FailureInput): void => void failures.push(failure);
  // One mutable record for the whole run, which the test gets too: after `switches.a = { enabled:
  // false }` the next question to `enabled` about "a" is answered with false.
  const switches: Record<string, { enabled: boolean }> = {};
  const enabled = (id: string, builtin: boolean): boolean => switches[id]?.enabled ?? builtin;
  const builtinDirectory = (): string => profile.builtin;
  const installedDirectory = (): string => profile.installed;
  const discovery = new PluginPackageDiscovery(() => true, builtinDirectory, installedDirectory);
  const isBuiltin = (id: string): boolean => discovery.isBuiltin(id);
  const attestation = createPluginPackageAttestation(builtinDirectory, reportFailure, {
    policy: readBuiltinDeployment(profile.built).policy,
    workerAddress: bundled(new URL('builtins/plugin-inventory-policy-worker.worker.ts', import.meta.url)),
  });
  // `overrides` is spread after these ports, so a test can replace any of them, the cache folder
  // and the worker address included.
  const cache = new PluginPackageRuntimeCache({
    isBuiltin,
    reportFailure,
    cacheRoot: () => profile.cache,
    pluginsRoot: installedDirectory,
    builtinRoot: builtinDirectory,
    captureBuiltin: (id) => attestation.captureCacheInventory(id),
    publisherAddress: bundled(new URL('runtime/plugin-package-publisher.worker.ts', import.meta.url)),
    ...overrides,
  });
  const validator = createWorkerPackageValidator();
  const texts = new PluginManifestTextCache((id) => cache.reader(id));
  // Shared between `manifest`, which reads with it, and `subject`, which looks up the trusted
  // record in it.
  const manifests: TrustedManifestCache = new Map();
  // Only a builtin is assessed. An installed package gets the constant unattested answer without a
  // look at its files.
  const attest = ({ id, main }: PluginManifest, directory: string): PackageAttestation =>
    isBuiltin(id) ? attestation.assess(id, directory, main, cache.reader(id)) : UNATTESTED_PACKAGE;
  // Works out the builtin flag and the attestation from the manifest's id. The list entry passes
  // an attestation as third argument and the verdict a builtin flag; with two parameters here,
  // both are ignored.
  const admit = (directory: string, manifest: PluginManifest): PluginAdmissionVerdict => {
    const { id } = manifest;
    return admitPluginPackage(
      validator,
      directory,
      manifest,
      isBuiltin(id),
      attest(manifest, directory),
      cache.reader(id),
    );
  };
  // Reading the manifest, attesting, admitting and publishing run inside one artifact observation.
  // The ports are asked only when `admitPluginListEntry` gets to them, so a manifest that can't be
  // read leads straight to a blocked entry.
  const entry = (id: string, builtin: boolean): PluginPackageEntry =>
    cache.withArtifactObservation(id, () =>
      admitPluginListEntry(id, builtin, {
        enabled,
        readManifest: () => cache.readArtifact(id, PLUGIN_MANIFEST_FILE, PLUGIN_MANIFEST_MAX_BYTES),
        validateManifest,
        attest,
        admit,
        publish: (manifest, directory) => texts.localize(id, directory, manifest),
      }),
    );
  // Stands on the same cache, attestation, switches and `entry` as the rest of the run, so a test
  // has one state to change.
  const declarations = createPluginManagerDeclarations({
    builtinDirectory,
    installedDirectory,
    store: () => ({
      captureWorkspaceFrame: () => null,
      activeWorkspace: null,
      pluginEnablementStates: () => switches,
      pluginEnabled: enabled,
    }),
    inventory: attestation,
    cache,
    // Both numbers stay at 0 for the whole run, so a change to `switches` is not announced by a
    // new revision.
    installationGeneration: () => 0,
    enabledRevision: () => 0,
    isBuiltin,
    installation: (id) => `installation-${id}`,
    // The manifest goes out as it came. Its texts are localized in `entry` instead.
    publish: (_id, manifest) => manifest,
    admittedEntry: entry,
  });
  // Joins the discovery, the cache and `entry` for the catalogue. `reserved` and `prepublish`
  // belong together: the cache rejects a startup publication that is not reserved, so the second
  // has to run within the task given to the first.
  const listing = new PluginPackageListing({
    captureKey: () => declarations.captureKey(),
    // Recovering installations and schemas and revalidating the product do nothing in this setup;
    // the recovery of the cache is the real one.
    recoverInstallations() {},
    builtinIds: () => discovery.builtinIdsAsync(),
    userIds: () => discovery.userIdsAsync(),
    reserved: (ids, task) => cache.withStartupReservation(ids, task),
    prepublish: (ids, published) => cache.prepublishStartup(ids, published),
    entry,
    declaration: (id, builtin) => declarations.entry(id, builtin),
    revalidateProduct() {},
    recoverCache: () => cache.recoverOnce(),
    recoverSchemas() {},
    admit: (entries) => admitInstalledPluginSet(entries).entries,
    descriptors: { capture: () => null, adopt() {}, refused() {} },
    hold: (entries) => entries,
  });
  const manifest = (id: string): PluginManifest | null =>
    readCachedTrustedPluginManifest(id, () => cache.directory(id), manifests, cache.reader(id), validateManifest);
  const verdict = createPluginManagerVerdict({
    isBuiltin,
    heldDirectory: (id) => cache.heldDirectory(id),
    directory: (id) => cache.directory(id),
    manifest,
    admit,
    enabled,
    // No migration holds data in this setup, so `verdict` can't answer 'schema-held'.
    hold: () => null,
    projectKey: () => 'project',
    attest,
  });
  // Lets a pending listing finish first and swallows its failure, as the run is ending anyway. The
  // nested arguments are evaluated from the inside out: the disposal of the declarations starts
  // first, its result goes to that of the attestation, and the cache gets the result of both.
  const stop = async (): Promise<void> => {
    await listing.afterPending(() => {}).catch(() => {});
    await cache.disposePublication(disposePluginPackageAttestation(attestation, declarations.dispose()));
  };
  // When a test calls `stop` itself, it runs a second time here, so what it calls has to bear
  // being disposed of twice.
  onTestFinished(stop);
  return {
    failures,
    switches,
    attestation,
    cache,
    declarations,
    listing,
    manifest,
    admit,
    verdict,
    stop,
    catalogue: () => listing.adoptedCatalogue((entries) => declarations.adopt(entries)),
    // The verdict is taken before the ports are asked. Its manifest must be the very object that
    // the record in `manifests` holds, or the result is null.
    subject: (id: string) =>
      captureContainerRuntimeSubject(id, verdict(id).runtime, {
        digest: () => cache.digest(id),
        trusted: () => manifests.get(id),
        identity: () => cache.captureHeldIdentity(id),
        installation: () => 'installation',
        current: createCapturedPluginRuntimeCurrent<CapturedExecutableRuntime>({
          // The same constant as the `installation` port above, so the installation doesn't differ
          // between the capture and a later check.
          installation: () => 'installation',
          verdict,
        }),
      }),
    // Null means that no bytes came back; an empty file gives an empty string.
    readText: (id: string, path: string) =>
      readOpenedPluginArtifactAsync(id, path, {
        read: (_id, relative, approve) => cache.readArtifactAsync(id, relative, MAX_PLUGIN_FILE_READ, approve),
        builtin: isBuiltin,
        attestation,
      }).then((bytes) => bytes?.toString() ?? null),
  };
}
