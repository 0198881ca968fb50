/*
 * Carries out file operations for plugins, which name a file by a root ref and a location. An
 * operation on a root starts a `RootCall`, binds the location to a host path, hands the work to
 * the filesystem helpers and checks again after waiting. Before a change reaches the disk,
 * `#dispatched` tells the host which plugin is making it. When the root's directory is missing,
 * reads answer null or nothing found instead of failing. `productRoot` works the other way round:
 * it takes a host directory and admits it to the registry as a new root.
 */
import { existsSync } from 'node:fs';
import { chmod, lstat, mkdir, rm, stat } from 'node:fs/promises';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginRootLocation, PluginRootTextWriteOptions } from '#contracts/plugin-api/resources/records.ts';
import { pluginRootHostSpelling } from '#contracts/plugin-api/resources/root-facts.ts';
import { wholeText, type LongText } from '#contracts/shared/channels/long-text.ts';
import type { DirectoryEntry, FileStatus } from '#contracts/shared/files/file-records.ts';
import { MAX_TEXT_FILE_BYTES } from '#contracts/shared/files/limits.ts';
import type { FileAccessMode } from '../../../filesystem/access/access-contract.ts';
import type { FileAccess } from '../../../filesystem/access/file-access.ts';
import { foundString, readDecodedFile } from '../../../filesystem/codec/read-text.ts';
import { expandedText, foldedText } from '../../../filesystem/codec/root-facts.ts';
import { writeTextFile } from '../../../filesystem/codec/write-text.ts';
import { PRIVATE_DIRECTORY_MODE } from '../../../filesystem/durable/limits.ts';
import { fileStatusOf, readOneOfBatch, type BatchRead } from '../../../filesystem/effects/bulk-file-effects.ts';
import { MAX_BATCH_BYTES } from '../../../filesystem/effects/bulk-limits.ts';
import { assertNoRoot, type CreateDirectoryOptions } from '../../../filesystem/effects/path-file-effects.ts';
import { assertUnprotected } from '../../../filesystem/effects/write-protection.ts';
import { errorCode, fileError, isNotFound, nullIfAbsent } from '../../../filesystem/file-errors.ts';
import { readDirectoryEntries } from '../../../filesystem/listing/directory-entries.ts';
import { readDirectoryEntriesPage, type DirectoryPage } from '../../../filesystem/listing/directory-page.ts';
import { readAuthorizedFileValue } from '../../../filesystem/reads/authorized-read.ts';
import { assertPluginCallCurrent } from '../../runtime/broker/contract.ts';
import type { CallControl, PluginFileActor } from '../contract.ts';
import type { PluginRootRegistry } from './registry.ts';
import { RootCall, type BoundLocation } from './root-call.ts';

/**
 * Read and write for the owner, nothing for anyone else.
 */
const PRIVATE_FILE_MODE = 0o600;

export interface PluginRootFilePorts {
  readonly access: FileAccess;
  readonly roots: PluginRootRegistry;
  readonly privateDataDirectory: (pluginId: string) => string;
  /** Told before a plugin changes anything on disk. */
  readonly onDispatchedEffect?: (pluginId: string) => void;
  readonly trashItem: (path: string) => Promise<void>;
}

export interface ResourceLocation extends BoundLocation {
  readonly control: CallControl;
  readonly beforeMutation: () => void;
}

/**
 * Files as plugins name them: by a root and a location inside it. Root and location are checked again after every wait.
 * Only the methods marked "host-only" answer a host path.
 */
class PluginRootFiles {
  readonly #ports: PluginRootFilePorts;

  constructor(ports: PluginRootFilePorts) {
    this.#ports = ports;
  }

  /** Host-only. */
  rootLocation(actor: PluginFileActor, root: PluginRef): { path: string; control: CallControl } {
    const call = this.#start(actor, root);
    return {
      path: call.authorizeBase(),
      control: { signal: call.signal, assertCurrent: () => void call.authorizeBase() },
    };
  }

  /** Host-only. */
  resourceLocation(actor: PluginFileActor, root: PluginRef, location: string, mode: FileAccessMode): ResourceLocation {
    const call = this.#start(actor, root);
    const { path, authorize } = call.bind(location, mode);
    return {
      path,
      authorize,
      control: { signal: call.signal, assertCurrent: () => void authorize(path) },
      // To be called right before the change: a call that has ended throws before the host is told
      // of an effect.
      beforeMutation: () => {
        call.assertCurrent();
        this.#dispatched(actor);
      },
    };
  }

  /** Host-only. */
  openLocation(actor: PluginFileActor, root: PluginRef, location: string): string {
    return this.#start(actor, root).bind(location, 'read').path;
  }

  /** The plugin's private data directory, which is created when it is missing. */
  async dataRoot(actor: PluginFileActor): Promise<PluginRef> {
    assertPluginCallCurrent(actor);
    return this.productRoot(actor, this.#ports.privateDataDirectory(actor.pluginId), 'write');
  }

  /** A directory of the plugin's own, as the host names it. One that it may write is created. */
  async productRoot(actor: PluginFileActor, directory: string, mode: FileAccessMode): Promise<PluginRef> {
    const { ownerId, pluginId, installationId, generation } = actor;
    // Runs twice, before the directory is created and again after that wait, so a call that ended
    // meanwhile admits no root.
    const authorize = (): string => {
      assertPluginCallCurrent(actor);
      return this.#ports.access.assert(directory, mode, pluginId);
    };
    const allowed = authorize();
    // A missing directory asked for with `read` is not created but is still admitted as a root;
    // calls on it then find `present` false.
    if (mode === 'write' && !existsSync(allowed)) {
      this.#dispatched(actor);
      await mkdir(allowed, { recursive: true });
    }
    // Derived from the directory as the host named it, not from the path that `authorize`
    // returned.
    const spelling = pluginRootHostSpelling(directory);
    return this.#ports.roots.admitProduct(ownerId, pluginId, installationId, authorize(), spelling, generation);
  }

  locate(actor: PluginFileActor, path: string): PluginRootLocation | null {
    assertPluginCallCurrent(actor);
    return this.#ports.roots.locate(actor.ownerId, path, actor.pluginId, actor.installationId);
  }

  /** Null where there is no file. */
  async readText(
    actor: PluginFileActor,
    root: PluginRef,
    location: string,
    options: Pick<PluginRootTextWriteOptions, 'facts'> = {},
  ): Promise<string | null> {
    const call = this.#start(actor, root);
    // Bound before the `present` check, so an unknown fact root throws even when there is no file
    // to read.
    const facts = options.facts && call.bindFacts(options.facts);
    if (!call.present) return null;
    const { path, authorize } = call.bind(location, 'read');
    const assertCurrent = (): void => {
      call.assertCurrent();
      facts?.assertUnchanged();
    };
    const control = { signal: call.signal, assertCurrent };
    try {
      const found = await readAuthorizedFileValue(path, authorize, MAX_TEXT_FILE_BYTES, control, (file) =>
        readDecodedFile(file, MAX_TEXT_FILE_BYTES, control),
      );
      const decoded = await foundString(found.value, control);
      const text = facts ? await foldedText(decoded, facts.spellings, control) : decoded;
      // Decoding and folding may wait, so the call, the root and the fact spellings are checked
      // once more before the text leaves.
      assertCurrent();
      return text;
    } catch (error) {
      // Comes first, so that a call which ended during the read fails as such instead of reporting
      // a missing file.
      call.assertCurrent();
      // A directory at this location also counts as no file.
      if (isNotFound(error) || errorCode(error) === 'EISDIR') return null;
      throw error;
    }
  }

  async writeText(
    actor: PluginFileActor,
    root: PluginRef,
    location: string,
    content: LongText,
    { facts: bindings, secret, ...options }: PluginRootTextWriteOptions = {},
  ): Promise<void> {
    // `present` is not consulted here, unlike in the reads: a missing root directory does not end
    // the write early.
    const call = this.#start(actor, root);
    const facts = bindings && call.bindFacts(bindings);
    const bound = call.bind(location, 'write');
    assertUnprotected(bound.path, location);
    // Adds the fact check to each authorization, because the text was expanded with spellings that
    // must still hold when it is written.
    const authorize = (candidate: string): string => {
      const allowed = bound.authorize(candidate);
      facts?.assertUnchanged();
      return allowed;
    };
    // Only text with facts is joined into one string; otherwise the content is passed on as it
    // came.
    const text = facts ? await expandedText(wholeText(content), facts.spellings, call) : content;
    await writeTextFile(bound.path, text, options, {
      maxBytes: MAX_TEXT_FILE_BYTES,
      control: call,
      authorize,
      mode: secret === true ? PRIVATE_FILE_MODE : undefined,
      beforePublish: () => {
        // The last check before the file appears. It stands ahead of `#dispatched`, so a refused
        // write is not reported as an effect.
        authorize(bound.path);
        this.#dispatched(actor);
      },
    });
  }

  async createDir(
    actor: PluginFileActor,
    root: PluginRef,
    location: string,
    options: CreateDirectoryOptions = {},
  ): Promise<void> {
    const { secret = false, ignoreExisting = false } = options;
    const { path, authorize } = this.#start(actor, root).bind(location, 'write');
    const existed = existsSync(path);
    // An existing directory is not reported here, since `mkdir` will not change it.
    if (!existed) this.#dispatched(actor);
    // `ignoreExisting` becomes Node's `recursive`: an existing directory is accepted and missing
    // parents are created. Without it, either case fails.
    await mkdir(path, { recursive: ignoreExisting, ...(secret ? { mode: PRIVATE_DIRECTORY_MODE } : {}) });
    authorize(path);
    if (!secret) return;
    const status = await lstat(path);
    authorize(path);
    // `lstat` does not follow links, so a link that took the directory's place is refused here,
    // before `chmod` would change its target.
    if (!status.isDirectory()) throw fileError('ENOTDIR', 'Not a directory');
    // For a directory that already existed, the `chmod` is the first change, so it is reported
    // now.
    if (existed) this.#dispatched(actor);
    // Needed even after `mkdir` was given the mode, because `mkdir` leaves the mode of an existing
    // directory alone.
    await chmod(path, PRIVATE_DIRECTORY_MODE);
  }

  /** The empty location lists the root. The `path` of an entry is its location in the root. */
  async readDir(actor: PluginFileActor, root: PluginRef, location: string): Promise<DirectoryEntry[]> {
    const call = this.#start(actor, root);
    const entries = call.present ? await readDirectoryEntries(listed(call, location), call) : [];
    call.assertCurrent();
    // The listing carries host paths, which are replaced by locations before they reach the
    // plugin.
    return entries.map((entry) => ({ ...entry, path: call.locationOf(entry.path) }));
  }

  async readDirPage(
    actor: PluginFileActor,
    root: PluginRef,
    location: string,
    cursor: string | null = null,
  ): Promise<DirectoryPage> {
    const call = this.#start(actor, root);
    if (!call.present) return { entries: [], cursor: null };
    const page = await readDirectoryEntriesPage(listed(call, location), cursor, call);
    call.assertCurrent();
    return page;
  }

  async stat(actor: PluginFileActor, root: PluginRef, location: string): Promise<FileStatus | null> {
    const call = this.#start(actor, root);
    // Absence becomes null, while other failures still reject.
    const status = call.present ? await stat(call.bind(location, 'read').path).catch(nullIfAbsent) : null;
    call.assertCurrent();
    return status && fileStatusOf(status);
  }

  /** A file or a link; what is missing is no failure. */
  async delete(actor: PluginFileActor, root: PluginRef, location: string): Promise<void> {
    const call = this.#start(actor, root);
    // `lstat` looks at the link itself, so a link whose target is gone is still found and removed.
    const status = call.present ? await lstat(call.bindEntry(location)).catch(nullIfAbsent) : null;
    call.assertCurrent();
    // The location is bound again, because the directories above it may have changed during the
    // wait. `force` accepts an entry that vanished in between; without `recursive`, a directory
    // makes `rm` fail.
    if (status) await rm(this.#removed(actor, call, location), { force: true });
  }

  async trash(actor: PluginFileActor, root: PluginRef, location: string): Promise<void> {
    const call = this.#start(actor, root);
    if (!call.present) return;
    // Unlike `delete`, a missing entry fails here, since nothing catches the `ENOENT`. Only a
    // missing root directory ends quietly.
    await lstat(call.bindEntry(location));
    await this.#ports.trashItem(this.#removed(actor, call, location));
  }

  /** One location that is refused refuses all; a file that can't be read is an entry with an `error`. */
  async readFiles(actor: PluginFileActor, root: PluginRef, locations: readonly string[]): Promise<BatchRead[]> {
    const call = this.#start(actor, root);
    if (!call.present) return locations.map((path) => ({ path, error: 'ENOENT' }));
    // All locations are bound before the first read, so a refused one throws while nothing has
    // been read yet.
    const files = locations.map((location) => ({ location, ...call.bind(location, 'read') }));
    const batch: BatchRead[] = [];
    let left = MAX_BATCH_BYTES;
    for (const { location, path, authorize } of files) {
      call.assertCurrent();
      // The files share one budget and are therefore read one after another: with 100 bytes left,
      // a file of size 30 leaves 70 for the next. A location given twice is read and counted
      // twice.
      const { read, size } = await readOneOfBatch(path, authorize, call, left);
      left -= size;
      // `path` comes after the spread, so the entry carries the plugin's location.
      batch.push({ ...read, path: location });
    }
    call.assertCurrent();
    return batch;
  }

  #start(actor: PluginFileActor, root: PluginRef): RootCall {
    return new RootCall(this.#ports, actor, root);
  }

  /**
   * Nothing waits between binding the entry and returning it, so the caller receives a path
   * checked just now. The host is told last, after every check here has passed.
   */
  #removed(actor: PluginFileActor, call: RootCall, location: string): string {
    const entry = call.bindEntry(location);
    assertNoRoot(this.#ports.access, entry);
    this.#dispatched(actor);
    return entry;
  }

  #dispatched({ pluginId }: PluginFileActor): void {
    this.#ports.onDispatchedEffect?.(pluginId);
  }
}

/**
 * Exported as a type only, so other modules get an instance through `createPluginRootFiles`.
 */
export type { PluginRootFiles };

export function createPluginRootFiles(ports: PluginRootFilePorts): PluginRootFiles {
  return new PluginRootFiles(ports);
}

/**
 * The empty location means the root itself, which `authorizeBase` answers; `bind` is for locations
 * inside it.
 */
function listed(call: RootCall, location: string): string {
  return location === '' ? call.authorizeBase() : call.bind(location, 'read').path;
}
