/*
 * Puts a plugin package from a picked archive or folder into the installed set, either as a new
 * plugin or in place of the installed one with the same id. Both routes run within the
 * coordinator's turn and hand #install a step that fills the staging folder. #install opens an
 * operation with the coordinator, runs that step, lets #place move the folders, and commits only
 * once the package is in place. A failure while staging or placing leads to the coordinator's
 * abort. Errors of the cleanup itself go to the report port, so the caller still sees the first
 * error.
 */
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { OpenDialogOptions, Shell, ShellWindow } from '#contracts/shared/shell/index.ts';
import { PRIVATE_DIRECTORY_MODE } from '../../../filesystem/durable/limits.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { publishAtomically } from '../../../filesystem/durable/publish-files.ts';
import type { PluginInstallReview } from '../../permissions/install-review.ts';
import { PLUGIN_ARCHIVE_TEXTS } from '../admission/cache/content/archive-texts.ts';
import { copyPluginFolderBounded } from '../admission/cache/content/folder-reads.ts';
import { learnPackageHashes } from '../admission/cache/content/known-hashes.ts';
import type { PluginUpdateCandidate } from '../updates/rules/candidates.ts';
import type { PluginInstallCoordinator } from './coordinator.ts';
import { isPresent, moveFolder } from './journal/working-directories.ts';
import type { CacheCandidate, CachePreflight } from './sources/cache-mutations.ts';
import {
  installedPackageBytes,
  type PluginCandidatePorts,
  type PluginPackageCandidate,
  readPickedManifest,
  readPluginZipCandidate,
  readStagedCandidate,
} from './sources/candidates.ts';
import { askPluginUpdateImpact, updateRefused } from './update-questions.ts';

/** The window that asked; it is called before each dialog. */
export type AskingWindow = () => ShellWindow | null;

export interface PluginInstallMigrations {
  /** Runs behind the barrier, before anything moves. Answers the code of a refusal, or null. */
  prepare(opId: string, manifest: PluginManifest, staging: string): Promise<string | null> | string | null;
  /**
   * Called after the coordinator has committed the operation, for new plugins as well as updates.
   */
  commit(manifest: PluginManifest): unknown;
  /**
   * Called after any failed placement, even when prepare never ran, for example because the
   * permission review threw or the plugin is new.
   */
  discard(pluginId: string): unknown;
}

export interface PluginInstallerPorts extends PluginCandidatePorts {
  readonly dir: string;
  readonly installs: PluginInstallCoordinator;
  readonly shell: Pick<Shell, 'openDialog' | 'messageBox'>;
  preflightCache?(candidate: CacheCandidate, pluginId: string): Promise<CachePreflight>;
  /** For an update. Answers what releases the hold. */
  holdRemoteStagingMutation?(pluginId: string): () => void;
  updateCandidate(manifest: PluginManifest): PluginUpdateCandidate;
  reviewPermissions?(manifest: PluginManifest, staging: string, window: AskingWindow): Promise<PluginInstallReview>;
  /** `packageDigest` is that of the package in place, when it is known. */
  forgetCachedPackage(pluginId: string, packageDigest?: string): void;
  /** Gets the new package ready before anybody hears of it: who then asks for it would hold the host. */
  preparePackage?(pluginId: string): Promise<void>;
  readonly migrations?: PluginInstallMigrations;
  entry(pluginId: string): Promise<PluginPackageEntry>;
  /** Of a step that tidies up, whose failure must not hide the outcome. */
  report(line: string): void;
}

interface Operation {
  readonly opId: string;
  readonly staging: string;
  readonly destination: string;
  /** Null for a plugin that is new. */
  readonly retired: string | null;
}

/** Fills the staging folder and the cache. Answers the manifest of what it staged. */
type Stage = (operation: Operation) => Promise<PluginManifest>;

/**
 * Error codes that #inTurn turns into the one message about missing room: a full disk, an
 * exhausted quota, or a package cache at its capacity.
 */
const NO_ROOM: readonly unknown[] = ['ENOSPC', 'EDQUOT', 'package_cache_capacity'];

/** Installs a picked archive or folder, or updates the installed plugin of that id. */
export class PluginPackageInstaller {
  readonly #ports: PluginInstallerPorts;

  constructor(ports: PluginInstallerPorts) {
    this.#ports = ports;
  }

  /** Null when nothing was picked. */
  async installZip(window: AskingWindow, archive?: string): Promise<PluginPackageEntry | null> {
    // The dialog comes before the turn is taken, so a dialog left open does not occupy the turn.
    const file = archive ?? (await this.pickZip(window));
    return file === null ? null : await this.#inTurn(() => this.installZipFile(window, file));
  }

  pickZip(window: AskingWindow): Promise<string | null> {
    const filters = [{ name: t('dialogs.pluginPackage'), extensions: ['zip'] }];
    return this.#pick(window, { title: t('dialogs.installPluginZipTitle'), filters });
  }

  /** Within the coordinator's turn. */
  async installZipFile(window: AskingWindow, file: string): Promise<PluginPackageEntry> {
    const candidate = await readPluginZipCandidate(file, this.#ports);
    // Reserved before the operation begins, because an archive's files are already read and
    // measured here. The reservation is released when this method exits, on success or failure.
    await using room = await this.#reserve(candidate, false);
    // The await matters: returning the bare promise would dispose the reservation while the
    // installation is still running.
    return await this.#install(window, candidate.manifest, async ({ staging }) => {
      await publishAtomically(candidate.files, staging, PLUGIN_ARCHIVE_TEXTS, path.basename(staging));
      await learnPackageHashes(staging);
      await room.materialize(staging);
      return candidate.manifest;
    });
  }

  /** Null when nothing was picked. `checkCopy` may refuse the copied folder by throwing. */
  async installFolder(
    window: AskingWindow,
    picked?: string,
    checkCopy?: (staging: string) => unknown,
  ): Promise<PluginPackageEntry | null> {
    const folder = picked ?? (await this.#pick(window, { title: t('dialogs.installPluginFolderTitle'), folder: true }));
    if (folder === null) return null;
    const { installs } = this.#ports;
    return await this.#inTurn(async () => {
      // Read before copying because the id decides the staging, retired and destination paths.
      const announced = await readPickedManifest(folder, this.#ports);
      // Declared outside the staging step, so that a reservation made inside it lasts until
      // #install has placed and committed the package, or failed.
      await using held = new AsyncDisposableStack();
      return await this.#install(window, announced, async ({ opId, staging, retired }) => {
        await copyPluginFolderBounded(folder, staging);
        await checkCopy?.(staging);
        await learnPackageHashes(staging);
        // Read again from the copy, since the picked folder can change between the first read and
        // the end of the copying. From here on the staged manifest counts, not the announced one.
        const candidate = await readStagedCandidate(staging, this.#ports);
        const { manifest } = candidate;
        // The operation's paths were built from the announced id. If the folder said "a" at first
        // and the copy says "b", going on would put plugin "b" into the folder of "a".
        if (manifest.id !== announced.id) throw new Error(PLUGIN_ARCHIVE_TEXTS.changed());
        // The operation began with a candidate made from the announced manifest. The copy may
        // differ from it while keeping its id, so the update has to be admitted once more with
        // what was really staged.
        const refusal = retired === null ? null : installs.admitUpdate(opId, this.#ports.updateCandidate(manifest));
        if (refusal) throw updateRefused(refusal);
        await held.use(await this.#reserve(candidate, true)).materialize(staging);
        return manifest;
      });
    });
  }

  /** The old package moves aside first. After a failure the coordinator's `abort` brings it back. */
  async swapInstalled(opId: string, staging: string, destination: string, manifest: PluginManifest): Promise<void> {
    const { installs, migrations } = this.#ports;
    // Null means that the update may not go ahead, and refusalOf then supplies the reason. Nothing
    // has moved yet at this point.
    const retired = await installs.retiredOf(opId);
    if (retired === null) throw updateRefused(installs.refusalOf(opId));
    const code = (await migrations?.prepare(opId, manifest, staging)) ?? null;
    if (code !== null) throw new Error(t('pluginErrors.updateMigrationRefused', { code }));
    // The destination has to be vacated before the staged folder can take its name. Between the
    // two moves no package stands there, and the old one exists only under its retired path.
    moveFolder(destination, retired);
    try {
      moveFolder(staging, destination);
    } catch (error) {
      // Puts the old package back at once. If this fails too, it is only reported, and the error
      // of the second move is still the one thrown.
      await this.#tidy(() => moveFolder(retired, destination));
      throw error;
    }
  }

  async #pick(window: AskingWindow, options: OpenDialogOptions): Promise<string | null> {
    const asking = window();
    // Answers null when there is no window to ask from, when the dialog answers nothing, and when
    // its list is empty. Only the first path is used.
    return asking && ((await this.#ports.shell.openDialog(options, asking))?.[0] ?? null);
  }

  async #inTurn(install: () => Promise<PluginPackageEntry>): Promise<PluginPackageEntry> {
    try {
      return await this.#ports.installs.exclusive(install);
    } catch (error) {
      // The original error stays reachable as the cause. Errors with other codes pass through
      // unchanged.
      throw NO_ROOM.includes(errorCode(error)) ? new Error(t('pluginErrors.installNoRoom'), { cause: error }) : error;
    }
  }

  /**
   * Without a preflightCache port both returned methods do nothing, so callers need no check of
   * their own. A failing release is reported and cannot turn a finished installation into a failed
   * one.
   */
  async #reserve({ manifest, digest, artifacts, bytes }: PluginPackageCandidate, stagedOnDisk: boolean) {
    const retiringBytes = await installedPackageBytes(path.join(this.#ports.dir, manifest.id));
    const candidate = { candidateDigest: digest, artifacts, candidateBytes: bytes, retiringBytes, stagedOnDisk };
    const preflight = await this.#ports.preflightCache?.(candidate, manifest.id);
    return {
      materialize: async (staging: string) => await preflight?.materialize(staging),
      [Symbol.asyncDispose]: () => this.#tidy(() => preflight?.release()),
    };
  }

  async #install(window: AskingWindow, announced: PluginManifest, stage: Stage): Promise<PluginPackageEntry> {
    const { dir, installs, migrations } = this.#ports;
    const { id } = announced;
    // The folder on disk decides between update and install, so this has to be read before
    // anything moves.
    const isUpdate = isPresent(path.join(dir, id));
    // Taken before the operation begins and released in the outer finally, so it covers staging,
    // placing and the commit, and is let go even when #begin throws.
    const releaseRemoteStaging = isUpdate ? this.#ports.holdRemoteStagingMutation?.(id) : undefined;
    try {
      const operation = this.#begin(window, announced, isUpdate);
      let manifest: PluginManifest;
      try {
        // An update can already be refused once it has begun. Asking here avoids staging a package
        // that could not be placed, and the throw lands in the catch below, which aborts the
        // operation.
        const refusal = isUpdate ? installs.refusalOf(operation.opId) : null;
        if (refusal) throw updateRefused(refusal);
        mkdirSync(dir, { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
        manifest = await stage(operation);
      } catch (error) {
        await this.#tidy(() => installs.abort(operation.opId));
        throw error;
      }
      // Outside the inner try, because #place aborts the operation itself when it fails.
      await this.#place(window, operation, manifest);
      await installs.commit(operation.opId);
      await migrations?.commit(manifest);
      return await this.#ports.entry(id);
    } finally {
      releaseRemoteStaging?.();
    }
  }

  #begin(window: AskingWindow, manifest: PluginManifest, isUpdate: boolean): Operation {
    const { dir, installs, shell } = this.#ports;
    const { id: pluginId } = manifest;
    const destination = path.join(dir, pluginId);
    const staging = installs.staging(pluginId);
    const retired = isUpdate ? installs.retiring(pluginId) : null;
    const opId = installs.begin({
      kind: isUpdate ? 'update' : 'install',
      pluginId,
      target: destination,
      staging,
      retired,
      ...(isUpdate && {
        candidate: this.#ports.updateCandidate(manifest),
        // The window is asked for when the question is shown, not when the operation begins, as it
        // may have changed by then.
        disclose: (impact) => askPluginUpdateImpact((...box) => shell.messageBox(...box), window(), pluginId, impact),
      }),
    });
    return { opId, staging, destination, retired };
  }

  /** Ends with the reviewed package in place and its permissions recorded, or with the installed set as it was. */
  async #place(window: AskingWindow, operation: Operation, manifest: PluginManifest): Promise<void> {
    const ports = this.#ports;
    const { opId, staging, destination, retired } = operation;
    try {
      // The review works on the staged copy, so a refusal leaves the installed package untouched.
      const review = await ports.reviewPermissions?.(manifest, staging, window);
      if (retired === null) moveFolder(staging, destination);
      else await this.swapInstalled(opId, staging, destination, manifest);
      // The argument is evaluated first: validate runs after the move and before the review is
      // committed. If it throws, no permissions are committed and the catch moves the package
      // back.
      ports.forgetCachedPackage(manifest.id, await review?.validate());
      review?.commit();
      await ports.preparePackage?.(manifest.id);
    } catch (error) {
      // True when staging is gone and the new package took its place. If an update fails at its
      // first move, staging still exists and this is false. For a new plugin the destination
      // stands in for the retired folder.
      const hasMoved = !isPresent(staging) && isPresent(retired ?? destination);
      // Must come before abort: the journal's abort removes staging and restores the retired
      // folder only where the target is free.
      if (hasMoved) await this.#tidy(() => moveFolder(destination, staging));
      await this.#tidy(() => ports.migrations?.discard(manifest.id));
      await this.#tidy(() => ports.installs.abort(opId));
      // Drops what may have been cached from the new package while it was in place. No digest is
      // passed.
      if (hasMoved) await this.#tidy(() => ports.forgetCachedPackage(manifest.id));
      throw error;
    }
  }

  /**
   * The step is called inside the try, so a synchronous throw is caught just like a rejected
   * promise.
   */
  async #tidy(step: () => unknown): Promise<void> {
    try {
      await step();
    } catch (error) {
      this.#ports.report(`a plugin installation was not tidied up: ${String(error)}`);
    }
  }
}
