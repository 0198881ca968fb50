/*
 * Turns a verified archive into an installed package version, and finds those already installed.
 * An archive is unpacked into a private staging folder, gets a marker file that records its
 * identity, and is then renamed to its final place, where it is validated again. Reading compares
 * the marker with the catalogue's target and checks the payload, so a changed digest, size or
 * layout makes an installation invalid. An invalid predecessor is set aside during the publication
 * and put back if that fails.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, mkdtemp, readFile, rename, writeFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { isNotFound } from '../../filesystem/file-errors.ts';
import { equalJson } from './catalog/release.ts';
import {
  type Cancellable,
  type Installation,
  lspPackageError,
  type PackageDefinition,
  type PackageTarget,
  throwIfAborted,
} from './contract.ts';
import { exists, removeEntries, removeTree } from './paths.ts';
import { describeLspRuntimeLayout, extractLspPackage, indentedJson, validateLspRuntimePayload } from './payload.ts';

export interface InstallationStoreOptions {
  readonly storeRoot: string;
  /** The target name of this machine. */
  readonly target: string;
  readonly extract?: typeof extractLspPackage;
  readonly rename?: (from: string, to: string) => Promise<void>;
  readonly createId?: () => string;
  readonly now?: () => number;
}

/**
 * The check runs after the slow unpacking, immediately before publication, as the right to publish
 * may have been lost in the meantime.
 */
export interface InstallOptions extends Cancellable {
  /** Throws when the installer has lost its right to publish. */
  readonly beforePublish?: () => Promise<void>;
}

type Versioned = Pick<PackageDefinition, 'version'>;

/**
 * Part of the compared identity, so a marker with another number makes its installation invalid,
 * and the package is installed anew.
 */
const MARKER_SCHEMA_VERSION = 1;
const MARKER_FILE = '.complete.json';
export const PAYLOAD_FOLDER = 'payload';

function flatName(packageId: string): string {
  return packageId.replaceAll('/', '+');
}

/**
 * One directory for each installed version, which appears whole by one rename. It never answers a half-written
 * installation, also without a lease. It takes only archives that were verified.
 */
export class LspPackageInstallationStore {
  readonly #options: Required<InstallationStoreOptions>;
  readonly #stagingRoot: string;

  constructor(options: InstallationStoreOptions) {
    const storeRoot = resolve(options.storeRoot);
    // The resolved root comes last, so that it replaces the path as it was given in the options.
    this.#options = { extract: extractLspPackage, rename, createId: randomUUID, now: Date.now, ...options, storeRoot };
    // Inside the store, so that the final rename normally stays on one volume; between volumes it
    // would fail.
    this.#stagingRoot = join(storeRoot, '.staging');
  }

  /**
   * The id isn't flattened here, so a scoped package lies one folder deeper than others.
   */
  installationRoot(packageId: string, version: string): string {
    return join(this.#options.storeRoot, 'packages', packageId, version, this.#options.target);
  }

  /** Null for a marker that is missing or can't be parsed. */
  async readMarker(packageId: string, version: string): Promise<Readonly<Record<string, unknown>> | null> {
    try {
      const file = join(this.installationRoot(packageId, version), MARKER_FILE);
      const marker: unknown = JSON.parse(await readFile(file, 'utf8'));
      // JSON that is valid but no object, such as a list or a number, counts as no marker too.
      return isPlainRecord(marker) ? marker : null;
    } catch (error) {
      if (isNotFound(error) || error instanceof SyntaxError) return null;
      throw error;
    }
  }

  /** Null unless the marker agrees with the catalogue and the payload is still complete. */
  async readValidInstallation(
    packageId: string,
    { version }: Versioned,
    target: PackageTarget,
  ): Promise<Installation | null> {
    const marker = await this.readMarker(packageId, version);
    if (marker === null) return null;
    // Listed as undefined first, so that a marker which names a manifest template is rejected when
    // the target has none. If the target's layout brings a value, the spread overrides this one.
    const expected = { runtimeManifestTemplateSha256: undefined, ...this.#identity(packageId, version, target) };
    const isAgreed = ([member, value]: [string, unknown]): boolean =>
      value === undefined ? marker[member] === undefined : equalJson(marker[member], value);
    // Only expected members are compared. Others, such as installedAt, may differ freely.
    if (!Object.entries(expected).every(isAgreed)) return null;
    const payloadRoot = join(this.installationRoot(packageId, version), PAYLOAD_FOLDER);
    // Any failure of the validation means that there is no usable installation, and not an error
    // for the caller.
    return await validateLspRuntimePayload(payloadRoot, target).then(
      ({ root, manifestPath }) => ({ packageId, version, target: this.#options.target, root, manifestPath }),
      () => null,
    );
  }

  async install(
    packageId: string,
    definition: Versioned,
    target: PackageTarget,
    archivePath: string,
    { signal, beforePublish }: InstallOptions = {},
  ): Promise<Installation> {
    throwIfAborted(signal);
    const { version } = definition;
    await mkdir(this.#stagingRoot, { recursive: true });
    // The random suffix gives each attempt its own folder, and the prefix lets an heir find the
    // leftovers of this package version.
    const staging = await mkdtemp(join(this.#stagingRoot, this.#stagingPrefix(packageId, version)));
    try {
      await this.#options.extract(archivePath, join(staging, PAYLOAD_FOLDER), target, signal);
      throwIfAborted(signal);
      const installedAt = new Date(this.#options.now()).toISOString();
      const marker = { ...this.#identity(packageId, version, target), installedAt };
      // Written after the unpacking, so a staging folder with a marker has a payload that was
      // extracted to the end.
      await writeFile(join(staging, MARKER_FILE), indentedJson(marker), { flag: 'wx' });
      await beforePublish?.();
      const destination = this.installationRoot(packageId, version);
      return await this.publish(staging, destination, packageId, definition, target, signal);
    } finally {
      // Runs after success too: if a valid installation was already there, the staged copy is
      // still here and has to go.
      await removeTree(staging);
    }
  }

  /** A valid installation that is there, before the rename or after it, wins over the staged one. */
  async publish(
    staging: string,
    destination: string,
    packageId: string,
    definition: Versioned,
    target: PackageTarget,
    signal?: AbortSignal,
  ): Promise<Installation> {
    const { rename, createId } = this.#options;
    const read = (): Promise<Installation | null> => this.readValidInstallation(packageId, definition, target);
    // Built with the first failure, and called with that of the restoration. The error thrown
    // carries both as its cause, so neither is lost.
    const rollbackFailed = (step: string, failure: unknown) => (rollbackFailure: unknown) => {
      const message = `Could not restore the previous LSP package after ${step} failed: ${packageId}`;
      throw lspPackageError(
        'VORN_LSP_INSTALL_ROLLBACK_FAILED',
        message,
        new AggregateError([failure, rollbackFailure]),
      );
    };
    throwIfAborted(signal);
    await mkdir(dirname(destination), { recursive: true });
    let backup: string | null = null;
    if (await exists(destination)) {
      const present = await read();
      if (present) return present;
      // A sibling of the destination, so moving it away and back are renames within one folder.
      // The id keeps backups of several attempts apart.
      backup = `${destination}.rollback-${createId()}`;
      await rename(destination, backup);
    }
    // The backup is given up only once a valid installation stands at the destination.
    const keep = async (installation: Installation): Promise<Installation> => {
      if (backup !== null) await removeTree(backup);
      return installation;
    };

    try {
      throwIfAborted(signal);
      await rename(staging, destination);
    } catch (error) {
      // The rename may have failed because another installer was quicker. Its result is just as
      // good if it is valid.
      const winner = await read();
      if (winner) return await keep(winner);
      // Restores only into a free place, so that whatever another process has put there is not
      // replaced.
      if (backup !== null && !(await exists(destination)))
        await rename(backup, destination).catch(rollbackFailed('publish', error));
      throw error;
    }

    let published: Installation | null;
    try {
      // A cancellation up to the end of this block withdraws the new installation, even a valid
      // one, and brings the old one back.
      throwIfAborted(signal);
      published = await read();
      throwIfAborted(signal);
      if (!published)
        throw lspPackageError('VORN_LSP_PACKAGE_INCOMPLETE', `Published LSP package failed validation: ${packageId}`);
    } catch (error) {
      await this.#withdraw(destination, staging, backup).catch(rollbackFailed('validation', error));
      throw error;
    }
    return await keep(published);
  }

  /** Only for the heir of a stale lease: a living installer has such a directory too. */
  cleanupAbandonedStaging(packageId: string, version: string): Promise<void> {
    const prefix = this.#stagingPrefix(packageId, version);
    return removeEntries(this.#stagingRoot, (name) => name.startsWith(prefix));
  }

  /** It leaves by a rename too: a removal in place that is cut short could leave a marker over half a payload. */
  async #withdraw(destination: string, staging: string, backup: string | null): Promise<void> {
    // The staging name is free again, since publishing has moved that folder away.
    await rename(destination, staging);
    if (backup !== null) await this.#options.rename(backup, destination);
    await removeTree(staging);
  }

  #stagingPrefix(packageId: string, version: string): string {
    return `${flatName(packageId)}-${version}-${this.#options.target}-`;
  }

  /**
   * What the marker must record for an installation to be accepted later. Writing and checking
   * both use it, so they can't drift apart.
   */
  #identity(packageId: string, version: string, target: PackageTarget): object {
    return {
      schemaVersion: MARKER_SCHEMA_VERSION,
      packageId,
      version,
      target: this.#options.target,
      sha256: target.sha256,
      size: target.size,
      ...describeLspRuntimeLayout(target),
    };
  }
}
