/*
 * Turns a package definition and its target into an installation in the store and reports progress
 * on the way. A valid installation that is already there is returned without a lease. Otherwise a
 * lease on package, version and target name is taken, the store is read a second time, and only
 * then is the archive downloaded and installed. Any failure is reported as the last progress
 * record and then thrown on to the caller.
 */
import { MAX_PROGRESS_DETAIL_CHARS } from '#contracts/shared/lsp/limits.ts';
import type { InstallProgress } from '#contracts/shared/lsp/install-progress.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { errorCode } from '../../filesystem/file-errors.ts';
import { isPackageId, isVersion, validateTarget } from './catalog/validation.ts';
import {
  type Cancellable,
  catalogInvalid,
  type Installation,
  type PackageDefinition,
  type PackageTarget,
  type ReportProgress,
  tellQuietly,
  throwIfAborted,
} from './contract.ts';
import { type DownloaderOptions, LspPackageDownloader } from './downloader.ts';
import { LspPackageInstallationStore } from './installation-store.ts';
import { type LeaseSettings, PackageAcquisitionLeaseStore } from './leases.ts';
import { extractLspPackage } from './payload.ts';

export interface AcquirerOptions extends DownloaderOptions {
  /** The target name of this machine. */
  readonly target: string;
  readonly acquisitionLease?: LeaseSettings | undefined;
}

interface Acquisition extends Cancellable {
  readonly packageId: string;
  readonly definition: PackageDefinition;
  readonly target: PackageTarget;
  readonly report: (progress: Omit<InstallProgress, 'serverId' | 'packageId'>) => void;
}

function describeFailure(error: unknown): string {
  const parts = [errorCode(error), failureText(error)];
  // An empty part is dropped, so without a code the detail starts with the text and has no stray
  // colon.
  return parts.filter(Boolean).join(': ').slice(0, MAX_PROGRESS_DETAIL_CHARS);
}

/** Installs single packages into one store, once for all processes that share it. */
export class LspPackageAcquirer {
  readonly store: LspPackageInstallationStore;
  readonly #targetName: string;
  readonly #downloader: LspPackageDownloader;
  readonly #leases: PackageAcquisitionLeaseStore;

  constructor(options: AcquirerOptions) {
    const { storeRoot, target, archiveWorker, acquisitionLease } = options;
    this.#targetName = target;
    this.#downloader = new LspPackageDownloader(options);
    this.#leases = new PackageAcquisitionLeaseStore({ ...acquisitionLease, storeRoot });
    this.store = new LspPackageInstallationStore({
      storeRoot,
      target,
      extract: (archive, payload, policy, signal) => extractLspPackage(archive, payload, policy, signal, archiveWorker),
    });
  }

  async install(
    packageId: string,
    definition: PackageDefinition,
    target: PackageTarget,
    onProgress?: ReportProgress,
    { signal }: Cancellable = {},
  ): Promise<Installation> {
    // The package's id also serves as serverId, so the steps below pass only the state and its
    // details.
    const report: Acquisition['report'] = (progress) =>
      tellQuietly(onProgress, { serverId: packageId, packageId, ...progress });
    report({ state: 'checking' });
    try {
      throwIfAborted(signal);
      if (!isPackageId(packageId) || !isVersion(definition.version))
        throw catalogInvalid(`Invalid LSP package definition: ${packageId}`);
      validateTarget(target, `packages.${packageId}.targets.${this.#targetName}`);
      // This read needs no lease, so a package that is already installed never waits for another
      // process.
      const present = await this.store.readValidInstallation(packageId, definition, target);
      const { installation, isCached } = present
        ? { installation: present, isCached: true }
        : await this.#underLease({ packageId, definition, target, report, signal });
      report({ state: 'ready', ...(isCached && { detail: 'cached' }) });
      return installation;
    } catch (error) {
      report({ state: 'error', detail: describeFailure(error) });
      throw error;
    }
  }

  async #underLease(acquisition: Acquisition): Promise<{ installation: Installation; isCached: boolean }> {
    const { packageId, definition, target, report, signal } = acquisition;
    const { version } = definition;
    let hasWaited = false;
    const onWait = (): void => {
      // Another instance is at it, and this one's person waits all the same.
      if (!hasWaited) report({ state: 'installing' });
      hasWaited = true;
    };
    const lease = await this.#leases.acquire({ packageId, version, target: this.#targetName }, { signal, onWait });
    try {
      // A recovered lease can leave half-done downloads and staging behind. They are cleared only
      // while the lease is held, as they could otherwise belong to an installation in progress.
      if (lease.recoveredStale) {
        await this.#downloader.cleanupPartialArtifacts(target);
        await this.store.cleanupAbandonedStaging(packageId, version);
      }
      // Another holder may have finished between the first read and the moment this lease was
      // granted. Its installation is then used and counts as cached.
      const present = await this.store.readValidInstallation(packageId, definition, target);
      if (present) return { installation: present, isCached: true };
      const installation = await this.#downloader.keeping(target, async () => {
        const archive = await this.#download(acquisition);
        report({ state: 'installing' });
        // Ownership is handed over as a callback, so it is checked when the store calls it and not
        // now, before a possibly long unpacking.
        const options = { signal, beforePublish: () => lease.assertOwned() };
        return await this.store.install(packageId, definition, target, archive, options);
      });
      return { installation, isCached: false };
    } finally {
      // What was published is valid whoever has the lease by now, and a lease that stays behind goes stale.
      await lease.release().catch((error: unknown) => console.warn(`[lsp] The lease of ${packageId} was left`, error));
    }
  }

  /** A record for each whole percent: one for each chunk would flood the window. */
  #download({ target, report, signal }: Acquisition): Promise<string> {
    // Starts below zero so that 0 percent is reported too.
    let reported = -1;
    const onBytes = (bytes: number): void => {
      // With a size of 2,000 bytes, 19 bytes give 0 and are reported, 25 give 1 and are reported,
      // and 39 give 1 again and are not.
      const percent = Math.floor((100 * bytes) / target.size);
      if (percent > reported) report({ state: 'downloading', bytes, total: target.size });
      // Set even when nothing was reported. If the byte count falls from 50 percent back to 0, the
      // 0 goes unreported, but the 1 after it is reported again.
      reported = percent;
    };
    return this.#downloader.artifact(target, onBytes, signal);
  }
}
