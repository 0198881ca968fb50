/** What the workbench may know of a package before any of its code runs. Nothing is copied, leased or admitted. */
import { hash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isPluginId, PLUGIN_MANIFEST_MAX_BYTES } from '#contracts/plugin-api/contracts/identity.ts';
import { PLUGIN_MANIFEST_FILE } from '#contracts/plugin-api/packages/artifacts/references.ts';
import { PLUGIN_LOCALE_LIMITS } from '#contracts/plugin-api/packages/locales/limits.ts';
import { pluginManifestHasTextRefs } from '#contracts/plugin-api/packages/locales/projection.ts';
import { manifestIssueText } from '#contracts/plugin-api/packages/manifest-issue.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { type PluginProductPolicy, workerManifestPolicyIssue } from '#contracts/plugin-api/packages/worker-policy.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { errorCode, isNotFound } from '../../../../filesystem/file-errors.ts';
import { packageFailureMessage, packageRefusalMessage } from '../builtins/refusals.ts';
import { pluginPackageInventoryFromArtifactHashes } from '../cache/content/digest.ts';
import { localeCataloguePaths, localizePluginManifest } from '../manifests/manifest-text.ts';
import { type ManifestValidator, packageManifestOf, pluginReadmePath } from '../manifests/package-manifest.ts';
import { ACTIVATION_FACTS_FENCED, type CapturedPackage, PluginPackageRefusedError } from '../records.ts';
import { PluginDeclarationInvalidations } from './invalidations.ts';
import { DeclarationSourceRead, PluginDeclarationError } from './source-read.ts';

export interface DeclarationObservation {
  /**
   * Null for a refused package; error then holds the sentence to show.
   */
  readonly manifest: PluginManifest | null;
  readonly localized?: PluginManifest;
  readonly hasReadme: boolean;
  /** Equal tags speak of the same declaration. */
  readonly declarationTag: string;
  readonly error?: string;
  /**
   * Present only for a builtin whose inventory was captured. For others the digest has to be
   * worked out from the source when it is needed.
   */
  readonly packageDigest?: string;
  /** Throws when anything that was read has moved. */
  assertCurrent(): void;
  proveCurrentAsync?(): Promise<void>;
  readListedArtifact?(relative: string, maxBytes: number): Promise<Buffer | null>;
}

export interface PackageDeclarationPorts {
  readonly policy?: PluginProductPolicy | undefined;
  directory(builtin: boolean): string;
  captureKey(): string;
  /** Throws once the window has left its project. */
  assertCurrent(): void;
  captureInventory(id: string): CapturedPackage | null;
  captureInventoryAsync?(id: string, current: () => void): Promise<CapturedPackage | null>;
  protectsGeneration(id: string, packageDigest: string | undefined, files: ReadonlyMap<string, string>): boolean;
  readonly validateManifest: ManifestValidator;
}

/**
 * Hashing one JSON array keeps the borders between facts, so 'ab','c' and 'a','bc' give different
 * tags. An undefined digest is written as null.
 */
function tagOf(...facts: unknown[]): string {
  return hash('sha256', JSON.stringify(['vorn-plugin-declaration-v1', ...facts]));
}

/**
 * Source errors that name a path are reduced to two refusals by the end of their code: _unlisted,
 * or _mismatch and _missing together. Everything else gets the general failure message.
 */
function refusalMessage(error: unknown): string {
  if (error instanceof PluginDeclarationError && error.path !== undefined) {
    const { code, path } = error;
    if (code.endsWith('_unlisted')) return packageRefusalMessage({ path, code: 'artifact_unlisted' });
    if (/_(mismatch|missing)$/.test(code)) return packageRefusalMessage({ path, code: 'artifact_digest_mismatch' });
  }
  return packageFailureMessage(error);
}

export class PluginPackageDeclarations {
  readonly #ports: PackageDeclarationPorts;
  #invalidations: PluginDeclarationInvalidations | undefined;
  #disposed = false;

  constructor(ports: PackageDeclarationPorts) {
    this.#ports = ports;
  }

  /** Rejects only when its context moved. A broken package is an observation with an error. */
  async read(id: string, builtin: boolean): Promise<DeclarationObservation> {
    const key = this.#ports.captureKey();
    // Ties one read to the key at its start. It fails once the window has left its project, the
    // reader is disposed or the key differs.
    const fence = (): void => {
      this.#ports.assertCurrent();
      if (this.#disposed || this.#ports.captureKey() !== key) throw new Error(ACTIVATION_FACTS_FENCED);
    };
    try {
      return await this.#observe(id, builtin, fence);
    } catch (failure) {
      // Comes first, so that a failure that merely followed from a moved context rejects the read
      // and is not recorded as a fault of the package.
      fence();
      const error = refusalMessage(failure);
      // The tag covers the error text, so the same refusal gives the same tag again. The proof of
      // such an observation looks at the context alone and not at the files.
      return {
        manifest: null,
        hasReadme: false,
        declarationTag: tagOf(id, builtin, error),
        error,
        assertCurrent: fence,
      };
    }
  }

  async dispose(): Promise<void> {
    this.#disposed = true;
    await this.#invalidations?.dispose();
  }

  async #observe(id: string, builtin: boolean, fence: () => void): Promise<DeclarationObservation> {
    const ports = this.#ports;
    fence();
    if (!isPluginId(id)) throw new PluginPackageRefusedError(t('pluginErrors.invalidPluginId', { id }));
    const root = ports.directory(builtin);
    // An installed package's inventory takes a hash of all its files, so that waits until its code is asked for.
    const inventory = builtin ? await (ports.captureInventoryAsync?.(id, fence) ?? ports.captureInventory(id)) : null;
    // Undefined for each installed package, and for a builtin without an inventory.
    const packageDigest = inventory ? pluginPackageInventoryFromArtifactHashes(inventory.artifacts).digest : undefined;
    // The context may have moved during the wait. This also stops a disposed reader from creating
    // a watcher below, which dispose would already have missed.
    fence();
    const invalidations = (this.#invalidations ??= new PluginDeclarationInvalidations());
    const source = new DeclarationSourceRead({
      root,
      id,
      inventory,
      fence,
      // A builtin without a digest is not protected and the port is not asked. An installed
      // package is asked about with an undefined digest.
      isProtected: (files) =>
        !(builtin && packageDigest === undefined) && ports.protectsGeneration(id, packageDigest, files),
      captureInvalidation: () => invalidations.capture(root),
    });

    const bytes = await source.record(PLUGIN_MANIFEST_FILE, PLUGIN_MANIFEST_MAX_BYTES);
    // With an inventory, an entry exists if it is listed, whatever lies on disk. Without one the
    // folder decides.
    const manifest = packageManifestOf(id, bytes, ports.validateManifest, (entry) =>
      inventory ? inventory.artifacts.some(({ path }) => path === entry) : existsSync(join(root, id, entry)),
    );
    // The inventory, not the builtin flag, selects the policy: a builtin that has none is judged
    // as a standard package.
    const issue = workerManifestPolicyIssue(manifest, inventory ? 'product' : 'standard', false, ports.policy);
    if (issue) throw new PluginPackageRefusedError(manifestIssueText(issue));
    const localized = pluginManifestHasTextRefs(manifest) ? await localize(manifest, source) : undefined;
    // The digests are copied into the tag here, after the manifest and its catalogues were
    // recorded, so localizing has to stay ahead of it.
    return {
      manifest,
      ...(localized && { localized }),
      hasReadme: pluginReadmePath(manifest) !== undefined,
      declarationTag: tagOf(id, builtin, packageDigest, [...source.digests]),
      ...(packageDigest !== undefined && { packageDigest }),
      assertCurrent: () => source.assertCurrent(),
      proveCurrentAsync: () => source.proveCurrentAsync(),
      ...(inventory && { readListedArtifact: source.readListedArtifact.bind(source) }),
    };
  }
}

/**
 * The catalogues are loaded beforehand because the localizer looks them up synchronously. One that
 * is missing or too large becomes null and does not refuse the package; any other error does, by
 * way of read.
 */
async function localize(manifest: PluginManifest, source: DeclarationSourceRead): Promise<PluginManifest> {
  const catalogues = new Map<string, Buffer | null>();
  for (const path of localeCataloguePaths(manifest)) {
    const bytes = await source.record(path, PLUGIN_LOCALE_LIMITS.maxBytes).catch((error: unknown) => {
      if (isNotFound(error) || errorCode(error) === 'EFBIG') return null;
      throw error;
    });
    catalogues.set(path, bytes);
  }
  return localizePluginManifest(manifest, (path) => catalogues.get(path) ?? null);
}
