/** Where plugins keep their own data. */
import { existsSync, readdirSync } from 'node:fs';
import path from 'node:path';
import { noneIfMissing } from '../../filesystem/file-errors.ts';

const DATA_FOLDER = 'plugin-data';

/** `projectKey` is null for a package whose data belongs to the machine. No id begins with "@", so the two never meet. */
export function dataDirectory(userData: string, id: string, projectKey: string | null): string {
  return path.join(userData, DATA_FOLDER, ...(projectKey === null ? [] : [`@${projectKey}`]), id);
}

export class PluginDataLocations {
  readonly #userData: string;
  /** The key of the asking window's project. */
  readonly projectKey: () => string;

  constructor(userData: string, projectKey: () => string) {
    this.#userData = userData;
    this.projectKey = projectKey;
  }

  dataDirectory(id: string, machine: boolean): string {
    return dataDirectory(this.#userData, id, machine ? null : this.projectKey());
  }

  /** Those that exist, of the machine and of every project. */
  allDataDirectories(id: string): string[] {
    const keys = [null, ...this.#projectKeys()];
    return keys.map((key) => dataDirectory(this.#userData, id, key)).filter((directory) => existsSync(directory));
  }

  #projectKeys(): string[] {
    try {
      const entries = readdirSync(path.join(this.#userData, DATA_FOLDER), { withFileTypes: true });
      return entries
        .filter((entry) => entry.isDirectory() && entry.name.startsWith('@'))
        .map(({ name }) => name.slice(1));
    } catch (error) {
      return noneIfMissing(error);
    }
  }
}

/** A declared home path below `home`; null when either is not plain. */
export function productHomeLocation(home: unknown, declared: unknown): string | null {
  if (typeof home !== 'string' || !path.isAbsolute(home) || typeof declared !== 'string') return null;
  const segments = declared.split('/');
  return segments.some((segment) => ['', '.', '..'].includes(segment)) ? null : path.join(home, ...segments);
}
