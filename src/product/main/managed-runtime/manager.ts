/** Installs the agent runtime into a store of its own, and answers where its executable lies. */
import { chmod, readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import {
  MANAGED_OPENCODE_ALIAS,
  type ManagedRuntimeInstallProgress,
  MAX_RUNTIME_DETAIL_CHARS,
} from '#contracts/shared/lsp/managed-runtime.ts';
import type { InstallProgress } from '#contracts/shared/lsp/install-progress.ts';
import { fileError } from '#core/main/filesystem/file-errors.ts';
import type { ManagedRuntimeHost, ManagedRuntimeIdentity } from '#core/main/ipc/plugins/packages/package-contract.ts';
import { lspPackageTargetName } from '#core/main/language-services/packages/catalog/resolution.ts';
import { type Fetch, type Installation, lspPackageError } from '#core/main/language-services/packages/contract.ts';
import { LspPackageInstallationStore } from '#core/main/language-services/packages/installation-store.ts';
import { LspPackageManager, type PackageManagerOptions } from '#core/main/language-services/packages/manager.ts';
import {
  isUnpublishedCatalog,
  MANAGED_RUNTIME_RELEASE,
  type ManagedRuntimeManifest,
  type ManagedRuntimeRelease,
  readBoundedJson,
  resolveManagedRuntimeTarget,
} from './catalog.ts';
import { MAX_CATALOG_BYTES } from './limits.ts';

export interface ManagedRuntimePaths {
  readonly catalogPath: string;
  readonly storeRoot: string;
}

export interface ManagedRuntimeOptions
  extends
    ManagedRuntimePaths,
    Pick<
      PackageManagerOptions,
      'platform' | 'arch' | 'fetch' | 'downloadTimeoutMs' | 'acquisitionLease' | 'archiveWorker'
    > {
  /**
   * When left out, the release built into the catalogue module applies, and a catalogue with
   * another provenance is refused.
   */
  readonly release?: ManagedRuntimeRelease | undefined;
}

/**
 * Only the catalogue's place depends on packaging: the resources folder of a packaged app, or the
 * scripts folder of a source tree. The store lies under the user data in both cases.
 */
export function managedRuntimePaths(places: {
  readonly packaged: boolean;
  readonly appPath: string;
  readonly resourcesPath: string;
  readonly userData: string;
}): ManagedRuntimePaths {
  const catalogPath = places.packaged
    ? path.join(path.resolve(places.resourcesPath), 'managed-runtimes', 'catalog.json')
    : path.join(path.resolve(places.appPath), 'scripts', 'managed-runtimes', 'packages.catalog.json');
  return { catalogPath, storeRoot: path.join(path.resolve(places.userData), 'ManagedRuntimes') };
}

function incomplete(message: string, cause?: unknown): Error {
  return fileError('VORN_MANAGED_RUNTIME_INCOMPLETE', message, cause);
}

/** The absolute path of a file that the manifest names, which must lie in the runtime's own folder. */
export function containedFile(root: string, relative: string): string {
  const base = path.resolve(root);
  // Backslashes count as separators on every platform, so 'bin\opencode' under '/root' gives
  // '/root/bin/opencode'. A leading slash leaves an empty first segment, which resolve ignores, so
  // such a path also stays below the root.
  const file = path.resolve(base, ...relative.replaceAll('\\', '/').split('/'));
  const below = path.relative(base, file);
  // 'a/../../x' comes out as '../x' and is refused. The separator is part of the test so that a
  // file merely named '..x' passes. An absolute result arises on Windows, when the two paths lie
  // on different drives.
  if (below === '..' || below.startsWith(`..${path.sep}`) || path.isAbsolute(below)) {
    throw incomplete('Managed runtime executable escapes its immutable root');
  }
  return file;
}

/** Some archives and disks lose the right to run a file. */
export async function ensureManagedRuntimeExecutableMode(
  executable: string,
  targetName: string,
  options: { readonly stat?: (file: string) => Promise<{ readonly mode: number }>; readonly chmod?: typeof chmod } = {},
): Promise<void> {
  // Windows has no execute bits to check or restore.
  if (targetName.startsWith('win32-')) return;
  const { stat: read = stat, chmod: change = chmod } = options;
  // One execute bit is enough, whether it is the owner's, the group's or that of others.
  const isRunnable = ({ mode }: { readonly mode: number }): boolean => (mode & 0o111) !== 0;
  const status = await read(executable);
  if (isRunnable(status)) return;
  // Adds read and execute for the owner and keeps the rest: 0o644 becomes 0o744.
  await change(executable, status.mode | 0o500).catch((error: unknown) => {
    throw incomplete('Managed runtime executable mode could not be restored', error);
  });
  // Read afresh, because a chmod can report success on a disk that does not keep the bits.
  if (!isRunnable(await read(executable))) throw incomplete('Managed runtime executable is not executable');
}

/** What a window may know of an install. */
export function boundedProgress(
  version: string,
  target: string,
  progress: Pick<InstallProgress, 'state' | 'bytes' | 'total' | 'detail'>,
): ManagedRuntimeInstallProgress {
  // Fields with unusable numbers are left out, not corrected. A count of 0 bytes is kept, but a
  // total of 0 is dropped, since no share can be worked out from it. With bytes -1, total 0 and a
  // detail of 600 characters, only the detail remains, cut to 512.
  const { state, bytes, total, detail } = progress;
  return Object.freeze({
    alias: MANAGED_OPENCODE_ALIAS,
    version,
    target,
    state,
    ...(Number.isSafeInteger(bytes) && bytes! >= 0 && { bytes: bytes! }),
    ...(Number.isSafeInteger(total) && total! > 0 && { total: total! }),
    ...(detail && { detail: String(detail).slice(0, MAX_RUNTIME_DETAIL_CHARS) }),
  });
}

/**
 * Both methods yield the same kind of installation, so the manager derives an identity in one way,
 * whether the runtime was found or has just been installed.
 */
export interface ManagedRuntimeInstaller {
  readonly version: string;
  readonly target: string;
  findInstalled(): Promise<Installation | null>;
  ensureInstalled(onProgress: (progress: InstallProgress) => void): Promise<Installation>;
}

/**
 * Turns an installation into an identity that can be launched. It caches nothing: each call asks
 * the installer again, reads the manifest and checks the executable's mode.
 */
export class ManagedRuntimeManager implements ManagedRuntimeHost {
  readonly #installer: ManagedRuntimeInstaller;

  constructor(installer: ManagedRuntimeInstaller) {
    this.#installer = installer;
  }

  async inspectOpenCode(): Promise<ManagedRuntimeIdentity | null> {
    const installation = await this.#installer.findInstalled();
    // Null, meaning not installed, is passed on. A runtime that is found but whose executable
    // cannot be used rejects instead.
    return installation && (await this.#identityOf(installation));
  }

  async ensureOpenCode(progress?: (progress: ManagedRuntimeInstallProgress) => void): Promise<ManagedRuntimeIdentity> {
    const { version, target } = this.#installer;
    const installation = await this.#installer.ensureInstalled((event) =>
      progress?.(boundedProgress(version, target, event)),
    );
    return await this.#identityOf(installation);
  }

  /**
   * Shared by both public methods, so a mere inspection can also restore a lost execute bit. The
   * path is confined to the root before the file is touched, because the mode change would
   * otherwise reach a file elsewhere.
   */
  async #identityOf({ root, manifestPath }: Installation): Promise<ManagedRuntimeIdentity> {
    const { version, target } = this.#installer;
    const manifest = JSON.parse(await readFile(manifestPath, 'utf8')) as ManagedRuntimeManifest;
    const executable = containedFile(root, manifest.executable);
    await ensureManagedRuntimeExecutableMode(executable, target);
    return Object.freeze({ alias: MANAGED_OPENCODE_ALIAS, version, target, root, manifestPath, executable });
  }
}

/**
 * Reads the catalogue once, so a changed catalogue needs a new manager. An unreadable or invalid
 * one rejects here, while an unpublished one still gives a working host that has nothing to offer.
 */
export async function createManagedRuntimeManager(options: ManagedRuntimeOptions): Promise<ManagedRuntimeHost> {
  const { catalogPath, storeRoot, platform, arch, release = MANAGED_RUNTIME_RELEASE } = options;
  const { fetch, downloadTimeoutMs, acquisitionLease, archiveWorker } = options;
  const targetName = lspPackageTargetName(platform, arch);
  const document = await readBoundedJson(catalogPath, MAX_CATALOG_BYTES, 'managed runtime catalog');
  if (isUnpublishedCatalog(document)) return UNPUBLISHED;
  const { catalog, version, target } = resolveManagedRuntimeTarget(document, targetName, release);
  // Absent options are left out entirely rather than passed as undefined. The timeout is compared
  // with undefined, so that a 0 is still handed on.
  const packages = new LspPackageManager({
    catalog,
    storeRoot,
    platform,
    arch,
    ...(fetch && { fetch }),
    ...(downloadTimeoutMs !== undefined && { downloadTimeoutMs }),
    ...(acquisitionLease && { acquisitionLease }),
    archiveWorker,
  });
  // Has the same root and target as the package manager above, so what that one installs is found
  // here, also by a manager created later.
  const store = new LspPackageInstallationStore({ storeRoot, target: targetName });
  const definition = catalog.packages[MANAGED_OPENCODE_ALIAS]!;
  return new ManagedRuntimeManager({
    version,
    target: targetName,
    // Asks the store directly, so looking for the runtime starts no download.
    findInstalled: () => store.readValidInstallation(MANAGED_OPENCODE_ALIAS, definition, target),
    ensureInstalled: (onProgress) => packages.ensureInstalled(MANAGED_OPENCODE_ALIAS, onProgress),
  });
}

/**
 * Inspecting answers "not installed" and only an attempt to install fails, so callers need no
 * special case for such a build.
 */
const UNPUBLISHED: ManagedRuntimeHost = Object.freeze({
  inspectOpenCode: () => Promise.resolve(null),
  ensureOpenCode: () =>
    Promise.reject(lspPackageError('VORN_LSP_PACKAGE_UNPUBLISHED', 'This build publishes no managed agent runtime')),
});

/** The switch with which an automated run forbids the runtime's download. */
const OFFLINE_VARIABLE = 'VORN_E2E_MANAGED_RUNTIME_OFFLINE';

/**
 * Both variables must be exactly '1'. Otherwise undefined leaves the usual fetch in place. The
 * replacement rejects whatever it is asked for and makes no request.
 */
export function managedRuntimeFetchForEnvironment(environment: NodeJS.ProcessEnv): Fetch | undefined {
  if (environment['VORN_E2E'] !== '1' || environment[OFFLINE_VARIABLE] !== '1') return undefined;
  const message = 'Managed runtime network is disabled by packaged smoke automation';
  return () => Promise.reject(lspPackageError('VORN_LSP_DOWNLOAD_UNAVAILABLE', message));
}
