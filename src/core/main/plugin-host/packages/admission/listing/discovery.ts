/** Which packages there are, and which of them are builtin. */
import { type Dirent, existsSync, readdirSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isPluginId } from '#contracts/plugin-api/contracts/identity.ts';
import { PLUGIN_MANIFEST_FILE } from '#contracts/plugin-api/packages/artifacts/references.ts';
import { noneIfMissing } from '../../../../filesystem/file-errors.ts';

/**
 * A symbolic link to a folder is left out, since a directory entry describes the link and not its
 * target.
 */
function idsAmong(entries: readonly Dirent[]): string[] {
  // Working folders begin with a point, which no id does.
  return entries.filter((entry) => entry.isDirectory() && isPluginId(entry.name)).map(({ name }) => name);
}

export function pluginDirectoryIds(directory: string): string[] {
  try {
    return idsAmong(readdirSync(directory, { withFileTypes: true }));
  } catch (error) {
    return noneIfMissing(error);
  }
}

export function pluginDirectoryIdsAsync(directory: string): Promise<string[]> {
  // The handler sits beside `idsAmong`, so it sees only failures of reading the folder.
  return readdir(directory, { withFileTypes: true }).then(idsAmong, noneIfMissing);
}

export class PluginPackageDiscovery {
  readonly #available: () => boolean;
  readonly #builtinDirectory: () => string;
  readonly #installedDirectory: () => string;
  readonly #dataPackageIds: () => readonly string[];
  /** An id stays builtin while the program runs, also when its folder goes. */
  readonly #proven = new Set<string>();

  /**
   * The folders and ids come as functions and are asked on each call, so a later change of them
   * takes effect without a new object.
   */
  constructor(
    available: () => boolean,
    builtinDirectory: () => string,
    installedDirectory: () => string,
    dataPackageIds: () => readonly string[] = () => [],
  ) {
    this.#available = available;
    this.#builtinDirectory = builtinDirectory;
    this.#installedDirectory = installedDirectory;
    this.#dataPackageIds = dataPackageIds;
  }

  assertAvailable(): void {
    if (!this.#available()) throw new Error('plugin_packages_unavailable');
  }

  isBuiltin(id: string): boolean {
    // Asked before the remembered ids, so a proven id stops being builtin while it is among the
    // data packages.
    if (!this.#available() || this.#dataPackageIds().includes(id)) return false;
    if (this.#proven.has(id)) return true;
    // The id is checked before it becomes part of a path, so a malformed one never reaches the
    // disk.
    if (!isPluginId(id) || !existsSync(join(this.#builtinDirectory(), id, PLUGIN_MANIFEST_FILE))) return false;
    // Only a yes is remembered. After a no the disk is asked again, so a folder that appears later
    // still counts.
    this.#proven.add(id);
    return true;
  }

  /**
   * Goes by folder names alone. Unlike `isBuiltin` it doesn't look for a manifest, so a folder
   * without one is listed too.
   */
  builtinIds(): string[] {
    return this.#available() ? this.#plugins(pluginDirectoryIds(this.#builtinDirectory())) : [];
  }

  async builtinIdsAsync(): Promise<string[]> {
    return this.#available() ? this.#plugins(await pluginDirectoryIdsAsync(this.#builtinDirectory())) : [];
  }

  userIds(): string[] {
    return this.#available() ? pluginDirectoryIds(this.#installedDirectory()).filter((id) => !this.isBuiltin(id)) : [];
  }

  /** Unlike `userIds`, with folders that have a builtin's id. */
  async userIdsAsync(): Promise<string[]> {
    return this.#available() ? await pluginDirectoryIdsAsync(this.#installedDirectory()) : [];
  }

  #plugins(ids: readonly string[]): string[] {
    // Read once per call, and in the async variant only after the folder was read, so the filter
    // uses the ids of that later moment.
    const data = this.#dataPackageIds();
    return ids.filter((id) => !data.includes(id));
  }
}
