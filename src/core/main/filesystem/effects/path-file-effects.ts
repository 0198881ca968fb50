import { type BigIntStats, constants, existsSync, lstatSync, renameSync } from 'node:fs';
import { chmod, lstat, mkdir, open, rm } from 'node:fs/promises';
import { dirname } from 'node:path';

import type { LongText } from '#contracts/shared/channels/long-text.ts';
import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import type { DirectoryEntry, WrittenFile } from '#contracts/shared/files/file-records.ts';
import { MAX_TEXT_FILE_BYTES } from '#contracts/shared/files/limits.ts';
import { t } from '#contracts/shared/i18n/translation.ts';

import { isSameFsPath } from '../../platform/paths/comparable-path.ts';
import type { FileAccess } from '../access/file-access.ts';
import { type FoundText, foundString, readDecodedFile } from '../codec/read-text.ts';
import { type TextWriteOptions, writeTextFile } from '../codec/write-text.ts';
import { PRIVATE_DIRECTORY_MODE } from '../durable/limits.ts';
import { changedFileError, fileError, isNotFound } from '../file-errors.ts';
import { readDirectoryEntries } from '../listing/directory-entries.ts';
import { type DirectoryPage, readDirectoryEntriesPage } from '../listing/directory-page.ts';
import { type OpenedFile, openAuthorizedReadFile } from '../reads/authorized-open.ts';
import { isSameObject } from '../reads/file-status.ts';
import type { Authorize } from '../reads/read-control.ts';
import { undecodedEntry } from '../undecoded-names.ts';
import {
  type PathFileActor,
  assertPathFileCurrent,
  authorizeEntryFor,
  authorizeFor,
  beforePluginFileWrite,
  controlOf,
} from './actor.ts';
import { conditionedTextPublication, readFileTextSnapshot } from './revisions.ts';
import { assertUnprotected } from './write-protection.ts';

export interface PathFileEffectPorts {
  readonly access: FileAccess;
  /** Told before a plugin changes anything on disk. */
  readonly onDispatchedEffect?: (pluginId: string) => void;
  /** Moves a path to the system's trash. */
  readonly trash: (path: string) => Promise<void>;
}

export interface PathWriteOptions extends TextWriteOptions {
  /** The content that the file must still have; without it whatever is there is replaced. */
  readonly expectedRevision?: string | undefined;
  /** Publish only where no file exists. */
  readonly noClobber?: boolean | undefined;
  /** Only this user may read the file. */
  readonly secret?: boolean | undefined;
}

export interface CreateDirectoryOptions {
  readonly secret?: boolean;
  /** Makes missing parents too, and takes a directory that exists. */
  readonly ignoreExisting?: boolean;
}

const NEW_FILE_FLAGS = constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | (constants.O_NOFOLLOW ?? 0);
const PRIVATE_FILE_MODE = 0o600;

/**
 * File effects that name a file by its path, for windows and for plugins. Each asks the access policy before it touches
 * the disk and again once the disk has answered.
 */
class PathFileEffects {
  readonly #ports: PathFileEffectPorts;

  constructor(ports: PathFileEffectPorts) {
    this.#ports = ports;
  }

  /** The text with its revision and form, or null where there is no file. */
  async readTextSnapshot(actor: PathFileActor, target: string): Promise<FoundText | null> {
    return readFileTextSnapshot(target, authorizeFor(this.#ports.access, actor, 'read'), controlOf(actor));
  }

  /** The text in the encoding that it seems to have. Fails where there is no file, with "EISDIR" for a folder. */
  async readText(actor: PathFileActor, target: string): Promise<string> {
    const authorize = authorizeFor(this.#ports.access, actor, 'read');
    const found = await readOpenedPathText(actor, await openAuthorizedReadFile(target, authorize));
    const text = await foundString(found, controlOf(actor));
    authorize(target);
    return text;
  }

  /** The text as UTF-8, or null where there is no file. */
  async readTextIfExists(actor: PathFileActor, target: string): Promise<string | null> {
    const control = controlOf(actor);
    const found = await readFileTextSnapshot(target, authorizeFor(this.#ports.access, actor, 'read'), control, 'utf8');
    return found === null ? null : foundString(found, control);
  }

  /** Throws what `writeText` would refuse this actor with. */
  assertWritable(actor: PathFileActor, target: string): void {
    assertUnprotected(authorizeFor(this.#ports.access, actor, 'write')(target), target);
  }

  async writeText(
    actor: PathFileActor,
    target: string,
    content: LongText,
    options: PathWriteOptions = {},
  ): Promise<WrittenFile> {
    const { expectedRevision, noClobber, secret, ...textOptions } = options;
    const authorize = this.#announced(actor, authorizeFor(this.#ports.access, actor, 'write'));
    const control = controlOf(actor);
    assertUnprotected(authorize(target), target);
    return writeTextFile(target, content, textOptions, {
      maxBytes: MAX_TEXT_FILE_BYTES,
      control,
      authorize,
      noClobber,
      mode: secret === true ? PRIVATE_FILE_MODE : undefined,
      ...(expectedRevision === undefined
        ? {}
        : conditionedTextPublication(target, expectedRevision, authorize, control)),
    });
  }

  /** Creates an empty file; fails where anything exists, a link included. */
  async createFile(actor: PathFileActor, target: string): Promise<void> {
    const authorize = authorizeEntryFor(this.#ports.access, actor);
    const entry = this.#announced(actor, authorize)(target);
    const handle = await open(entry, NEW_FILE_FLAGS);
    await handle.close();
    if (!isSameFsPath(authorize(target), entry)) throw changedFileError(target);
  }

  async createDir(actor: PathFileActor, target: string, options: CreateDirectoryOptions = {}): Promise<void> {
    const { secret = false, ignoreExisting = false } = options;
    const authorize = authorizeEntryFor(this.#ports.access, actor);
    const entry = this.#announced(actor, authorize)(target);
    await mkdir(entry, { recursive: ignoreExisting, ...(secret ? { mode: PRIVATE_DIRECTORY_MODE } : {}) });
    authorize(target);
    if (!secret) return;
    const status = await lstat(entry);
    authorize(target);
    if (!status.isDirectory()) throw fileError('ENOTDIR', `Not a directory: ${target}`);
    await chmod(entry, PRIVATE_DIRECTORY_MODE);
    assertPathFileCurrent(actor);
  }

  /** Makes the folders that a new entry is to stand in, where they are missing. */
  async createFolderOf(actor: PathFileActor, target: string): Promise<void> {
    const folder = dirname(target);
    if (!existsSync(folder)) await this.createDir(actor, folder, { ignoreExisting: true });
  }

  /** Moves an entry to a free path. Only a change of letter case may name the entry itself. */
  async rename(actor: PathFileActor, from: string, to: string): Promise<void> {
    const authorize = authorizeEntryFor(this.#ports.access, actor);
    const source = authorize(from);
    assertNoRoot(this.#ports.access, source);
    if (existsSync(source)) await this.createFolderOf(actor, to);
    const destination = this.#announced(actor, authorize)(to);
    renameToFreePath(undecodedEntry(source) ?? source, destination, to);
    assertPathFileCurrent(actor);
  }

  async trash(actor: PathFileActor, target: string): Promise<void> {
    const entry = this.#announced(actor, authorizeEntryFor(this.#ports.access, actor))(target);
    assertNoRoot(this.#ports.access, entry);
    await this.#ports.trash(entry);
    assertPathFileCurrent(actor);
  }

  /** Removes a file or link for good; one that is missing is no failure. A directory is refused. */
  async deleteFile(actor: PathFileActor, target: string): Promise<void> {
    const entry = this.#announced(actor, authorizeEntryFor(this.#ports.access, actor))(target);
    await rm(entry, { force: true });
    assertPathFileCurrent(actor);
  }

  async readDir(actor: PathFileActor, target: string): Promise<DirectoryEntry[]> {
    return this.#listed(actor, target, (directory) => readDirectoryEntries(directory, controlOf(actor)));
  }

  async readDirPage(actor: PathFileActor, target: string, cursor: string | null = null): Promise<DirectoryPage> {
    return this.#listed(actor, target, (directory) => readDirectoryEntriesPage(directory, cursor, controlOf(actor)));
  }

  async #listed<Listing>(
    actor: PathFileActor,
    target: string,
    list: (directory: string) => Promise<Listing>,
  ): Promise<Listing> {
    const authorize = authorizeFor(this.#ports.access, actor, 'read');
    const listing = await list(authorize(target));
    authorize(target);
    return listing;
  }

  #announced(actor: PathFileActor, authorize: Authorize): Authorize {
    return beforePluginFileWrite(actor, this.#ports.onDispatchedEffect, authorize);
  }
}

/** Reads the whole text of an opened file, and closes it whatever happens. */
export async function readOpenedPathText(
  actor: PathFileActor,
  opened: OpenedFile<unknown>,
  encoding?: FileEncoding,
): Promise<FoundText> {
  await using handle = opened.handle;
  assertPathFileCurrent(actor);
  const found = await readDecodedFile(handle, MAX_TEXT_FILE_BYTES, controlOf(actor), encoding);
  assertPathFileCurrent(actor);
  return found;
}

export type { PathFileEffects };

export function createPathFileEffects(ports: PathFileEffectPorts): PathFileEffects {
  return new PathFileEffects(ports);
}

/** A window's own folder is closed, never moved or removed. */
export function assertNoRoot(access: FileAccess, path: string): void {
  if (access.workspaceRoot(path) !== null) throw fileError('EPERM', t('ipcErrors.projectFolder', { path }));
}

/** The system's own rename replaces a file without a word. The look and the rename run in one turn. */
export function renameToFreePath(source: string | Buffer, destination: string, requestedDestination: string): void {
  const standing = statusIfPresent(destination);
  const moved = lstatSync(source, { bigint: true });
  const isCaseChange =
    standing !== undefined &&
    isSameObject(standing, moved) &&
    source !== destination &&
    source.toString().toLowerCase() === destination.toLowerCase();
  if (standing !== undefined && !isCaseChange) {
    throw fileError('EEXIST', t('ipcErrors.fileExists', { path: requestedDestination }));
  }
  renameSync(source, destination);
}

function statusIfPresent(path: string): BigIntStats | undefined {
  try {
    return lstatSync(path, { bigint: true });
  } catch (error) {
    if (isNotFound(error)) return undefined;
    throw error;
  }
}
