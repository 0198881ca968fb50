import { join } from 'node:path';
import { type AcquirerOptions, LspPackageAcquirer } from './acquirer.ts';
import {
  dependencyClosure,
  lspPackageTargetName,
  resolveLspPackageTarget,
  resolveLspServerPackageId,
} from './catalog/resolution.ts';
import type { Cancellable, Installation, PackageCatalog, ReportProgress } from './contract.ts';
import { PAYLOAD_FOLDER } from './installation-store.ts';

export interface PackageManagerOptions extends Omit<AcquirerOptions, 'target'> {
  /** One that was validated. */
  readonly catalog: PackageCatalog;
  readonly platform?: string | undefined;
  readonly arch?: string | undefined;
}

/** Installs the packages of one catalogue into one store. */
export class LspPackageManager {
  readonly catalog: PackageCatalog;
  /** The target name of this machine. */
  readonly target: string;
  readonly #acquirer: LspPackageAcquirer;

  constructor(options: PackageManagerOptions) {
    this.catalog = options.catalog;
    this.target = lspPackageTargetName(options.platform, options.arch);
    this.#acquirer = new LspPackageAcquirer({ ...options, target: this.target });
  }

  /** The id is a server's or a package's. Nothing is fetched unless all of its dependencies exist for this machine. */
  async ensureInstalled(id: string, onProgress?: ReportProgress, options?: Cancellable): Promise<Installation> {
    const closure = dependencyClosure(this.catalog, resolveLspServerPackageId(this.catalog, id)).map((packageId) => ({
      packageId,
      ...resolveLspPackageTarget(this.catalog, packageId, this.target),
    }));
    const report: ReportProgress = (progress) => onProgress?.({ ...progress, serverId: id });
    let installation: Installation | undefined;
    for (const { packageId, definition, target } of closure)
      installation = await this.#acquirer.install(packageId, definition, target, report, options);
    return installation!;
  }

  /** Where a package is unpacked once it is installed. */
  payloadRoot(packageId: string): string {
    const { definition } = resolveLspPackageTarget(this.catalog, packageId, this.target);
    return join(this.#acquirer.store.installationRoot(packageId, definition.version), PAYLOAD_FOLDER);
  }
}
