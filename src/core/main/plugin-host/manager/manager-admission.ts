/*
 * Answers which plugin packages exist, what their manifests say, whether one may run, and what
 * bytes it holds. Ids come from discovery. For an id, the runtime cache supplies the held
 * directory and the reader through which manifest, attestation and admission all see the package.
 * The executable verdict joins these steps, and the runtime, availability and admitted-manifest
 * questions are views of that one verdict. While packages are unavailable, manifest, digest and
 * byte reads answer null, whereas `admit` asserts availability first.
 */
import path from 'node:path';
import { PLUGIN_MANIFEST_MAX_BYTES } from '#contracts/plugin-api/contracts/identity.ts';
import { isMachinePluginPackage } from '#contracts/plugin-api/packages/contributions/settings.ts';
import { MAX_PLUGIN_FILE_READ } from '#contracts/plugin-api/packages/limits.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { createPluginPackageAttestation } from '../packages/admission/builtins/attestation-composition.ts';
import { PLUGIN_PACKAGE_CACHE_DIRECTORY } from '../packages/admission/cache/storage/layout.ts';
import { PluginPackageDiscovery } from '../packages/admission/listing/discovery.ts';
import { PluginManifestTextCache } from '../packages/admission/manifests/manifest-text.ts';
import {
  readOpenedPluginArtifact,
  readOpenedPluginArtifactAsync,
  readPluginPackageText,
} from '../packages/admission/manifests/package-file-text.ts';
import { validateManifest } from '../packages/admission/manifests/package-manifest.ts';
import {
  readCachedTrustedPluginManifest,
  type TrustedManifestCache,
} from '../packages/admission/manifests/trusted-manifest.ts';
import {
  type PackageAttestation,
  type PluginAdmissionVerdict,
  type PluginExecutableRuntime,
  UNATTESTED_PACKAGE,
} from '../packages/admission/records.ts';
import { PluginPackageRuntimeCache } from '../packages/admission/runtime/runtime-cache.ts';
import { createPluginManagerVerdict } from '../packages/admission/verdicts/manager-verdict.ts';
import { admitPluginPackage } from '../packages/admission/verdicts/package-admission.ts';
import { createWorkerPackageValidator } from '../packages/admission/verdicts/worker-packages.ts';
import { PluginManagerBase } from './manager-base.ts';

/** One admission decides what may run, and every byte of a package is read from its held, verified generation. */
export class PluginManagerAdmission extends PluginManagerBase {
  /**
   * Passed as functions because the answers can change later: `packagesAvailable` turns false once
   * the shipped packages are retired.
   */
  readonly discovery = new PluginPackageDiscovery(
    () => this.packagesAvailable,
    () => this.options.directories.builtin,
    () => this.dir,
    () => this.composition.dataPackageIds ?? [],
  );
  /**
   * `reportFailure` and `options` are already set here, since the base constructor runs before
   * these initialisers. The worker's address is resolved once, the builtin directory at each use.
   */
  readonly attestation = createPluginPackageAttestation(() => this.options.directories.builtin, this.reportFailure, {
    policy: this.options.signingPolicy,
    workerAddress: this.options.worker('plugin-inventory-policy-worker'),
  });
  readonly packageRuntimeCache = new PluginPackageRuntimeCache({
    isBuiltin: (id) => this.isBuiltin(id),
    reportFailure: this.reportFailure,
    cacheRoot: () => path.join(this.options.directories.userData, PLUGIN_PACKAGE_CACHE_DIRECTORY),
    pluginsRoot: () => this.dir,
    builtinRoot: () => this.options.directories.builtin,
    // Ties the cache to the attestation: a builtin's inventory is captured by the same object that
    // later assesses it in `attest`.
    captureBuiltin: (id) => this.attestation.captureCacheInventory(id),
    publisherAddress: this.options.worker('plugin-package-publisher'),
  });
  readonly workerPackages = createWorkerPackageValidator(this.composition.policy);
  /**
   * Keyed by plugin id. `readManifest` passes it to the trusted read, and the container capture
   * looks up its trusted manifest here.
   */
  protected readonly manifestCache: TrustedManifestCache = new Map();
  protected readonly manifestText = new PluginManifestTextCache(
    (id) => this.packageRuntimeCache.reader(id),
    (id, relatives, maxBytes) => this.packageRuntimeCache.readArtifacts(id, relatives, maxBytes),
  );

  /** Taken anew at every question. With a captured runtime it checks that capture. */
  readonly executableVerdict = createPluginManagerVerdict({
    available: () => this.packagesAvailable,
    isBuiltin: (id) => this.isBuiltin(id),
    heldDirectory: (id) => this.packageRuntimeCache.heldDirectory(id),
    directory: (id) => this.packageRuntimeCache.directory(id),
    // The directory chosen by the verdict is passed along, so the manifest isn't looked up in
    // whatever `packageDirectory` would pick.
    manifest: (id, directory) => this.readManifest(id, directory),
    admit: (directory, manifest, builtin) => this.admit(directory, manifest, builtin),
    enabled: (id, builtin) => this.store.pluginEnabled(id, builtin),
    hold: (key) => this.ports.schemas.hold(key),
    projectKey: () => this.locations.projectKey(),
    // The fixed `true` selects the real assessment; with `false`, `attest` would hand back the
    // constant for unattested packages.
    attest: (manifest, directory) => this.attest(directory, manifest, true),
    observe: (id, task) => this.packageRuntimeCache.withArtifactObservation(id, task),
  });

  isBuiltin(id: string): boolean {
    return this.discovery.isBuiltin(id);
  }

  /** The stored switch alone, for the asking window's project. */
  isSwitchedOn(id: string): boolean {
    // Says nothing about admission: a plugin that is switched on can still be refused by the
    // verdict.
    return this.store.pluginEnabled(id, this.isBuiltin(id));
  }

  /** The builtin ones first. */
  pluginIds(): string[] {
    return [...this.discovery.builtinIds(), ...this.discovery.userIds()];
  }

  /** Where the package was installed or shipped. Nothing is run from there. */
  pluginDir(id: string): string {
    return path.join(this.isBuiltin(id) ? this.options.directories.builtin : this.dir, id);
  }

  pluginDataDir(id: string): string {
    // The manifest is read first because whether the package is a machine one decides which data
    // directory is used.
    return this.locations.dataDirectory(id, isMachinePluginPackage(this.readManifest(id)));
  }

  admit(
    directory: string,
    manifest: PluginManifest,
    builtin: boolean,
    attestation?: PackageAttestation,
  ): PluginAdmissionVerdict {
    // Comes before any attestation or file read, so nothing is judged while packages are
    // unavailable.
    this.discovery.assertAvailable();
    // A caller that has already assessed the package can pass its result and spare a second
    // assessment.
    const attested = attestation ?? this.attest(directory, manifest, builtin);
    // The reader is chosen by the manifest's own id, not by the name of the directory.
    const read = this.packageRuntimeCache.reader(manifest.id);
    return admitPluginPackage(this.workerPackages, directory, manifest, builtin, attested, read);
  }

  /** The trusted manifest, with its text references as written. The same object until the package changes. */
  readManifest(id: string, verifiedDir?: string): PluginManifest | null {
    // Checked ahead of the cache, so a manifest cached earlier is no longer handed out once
    // packages are unavailable.
    if (!this.packagesAvailable) return null;
    const cache = this.packageRuntimeCache;
    return readCachedTrustedPluginManifest(
      id,
      () => verifiedDir ?? this.packageDirectory(id),
      this.manifestCache,
      cache.reader(id),
      validateManifest,
      (relatives, maxBytes) => cache.readArtifacts(id, relatives, maxBytes),
      this.composition.policy?.legacyServiceAliases,
    );
  }

  /** The same with its texts resolved, for showing. */
  localizedManifest(id: string, manifest = this.readManifest(id)): PluginManifest | null {
    // Null passes straight through. The default applies only when the argument is left out, so a
    // caller that passes a null manifest gets null and not a fresh read.
    return manifest && this.manifestText.localize(id, this.packageDirectory(id), manifest);
  }

  executableRuntime(id: string): PluginExecutableRuntime | null {
    return this.executableVerdict(id).runtime;
  }

  executableAvailability(id: string): 'executable' | 'unavailable' | 'refused' {
    return this.executableVerdict(id).availability;
  }

  isEnabledExecutable(id: string): boolean {
    // Every call takes a new verdict, so a true answer holds for that moment only. Code that
    // awaits afterwards has to ask again.
    return this.executableRuntime(id) !== null;
  }

  /** Compare it by identity with one that you captured, to notice a replacement. */
  admittedManifest(id: string): PluginManifest | null {
    return this.executableRuntime(id)?.manifest ?? null;
  }

  /** Of the generation that is held. */
  packageDigest(id: string): string | null {
    return this.packagesAvailable ? this.packageRuntimeCache.digest(id) : null;
  }

  /** The same, holding the package first if need be. */
  configPackageDigest(id: string): string | null {
    // The manifest read is there for its effect as well: it gets the package held, so that the
    // digest has a generation to describe. Without a manifest the answer is null and no digest is
    // asked for.
    return this.readManifest(id) && this.packageDigest(id);
  }

  /** Null when there is no such file. */
  async readPackageBytes(id: string, relativePath: string): Promise<Buffer | null> {
    if (!this.packagesAvailable) return null;
    // The given `_id` is ignored in favour of the captured `id`, and the size limit is set here.
    // `approve` is handed on to the cache's read.
    return await readOpenedPluginArtifactAsync(id, relativePath, {
      read: (_id, relative, approve) =>
        this.packageRuntimeCache.readArtifactAsync(id, relative, MAX_PLUGIN_FILE_READ, approve),
      builtin: () => this.isBuiltin(id),
      attestation: this.attestation,
    });
  }

  /** The same without yielding, for admission and codecs. */
  openedArtifact(id: string, relativePath: string): Buffer | null {
    if (!this.packagesAvailable) return null;
    return readOpenedPluginArtifact(id, relativePath, {
      // The cache answers with directory and bytes together; only the bytes are wanted here.
      read: (_id, relative) => this.packageRuntimeCache.readArtifact(id, relative, MAX_PLUGIN_FILE_READ).bytes,
      builtin: () => this.isBuiltin(id),
      attestation: this.attestation,
    });
  }

  /** A file that is code is checked as such; what is wrong with it is thrown. */
  readPackageText(id: string, relativePath: string): Promise<string | null> {
    // Going through `readPackageBytes` keeps its availability check and attestation in force. A
    // plugin that doesn't run has no admission, so its tier counts as "standard" and its text can
    // still be asked for.
    return readPluginPackageText(id, relativePath, {
      read: (_id, relative) => this.readPackageBytes(id, relative),
      manifest: () => this.readManifest(id),
      tier: () => this.executableRuntime(id)?.admission.tier ?? 'standard',
    });
  }

  protected packageDirectory(id: string): string {
    // The held generation wins. The installed or shipped folder is used only while none is held.
    return this.packageRuntimeCache.heldDirectory(id) ?? this.pluginDir(id);
  }

  protected attest(directory: string, { id, main }: PluginManifest, builtin: boolean): PackageAttestation {
    // Only builtin packages are assessed, through the cache's reader. Others get the shared
    // constant without a file being read.
    return builtin
      ? this.attestation.assess(id, directory, main, this.packageRuntimeCache.reader(id))
      : UNATTESTED_PACKAGE;
  }

  protected readManifestBytes(id: string): { readonly directory: string; readonly bytes: Buffer | null } {
    // Directory and bytes come from one read, so they belong together. The manifest has its own
    // size limit, apart from the general one for files.
    return this.packageRuntimeCache.readArtifact(id, 'plugin.json', PLUGIN_MANIFEST_MAX_BYTES);
  }
}
