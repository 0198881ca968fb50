import { readdirSync, readFileSync, realpathSync, statSync } from 'node:fs';

/** All that discovery asks of the disk. Nothing here throws: what can't be read is not there. */
export interface EnvironmentProbeFs {
  /** A regular file, or a link to one. */
  isFile(path: string): boolean;
  realpath(path: string): string | null;
  listDirectories?(path: string): readonly string[];
  /** Null for a file that is larger. */
  readText?(path: string, maxBytes: number): string | null;
}

function attempt<T>(work: () => T, otherwise: T): T {
  try {
    return work();
  } catch {
    return otherwise;
  }
}

export const realEnvironmentProbeFs = {
  isFile: (path) => attempt(() => statSync(path, { throwIfNoEntry: false })?.isFile() ?? false, false),
  realpath: (path) => attempt<string | null>(() => realpathSync.native(path), null),
  listDirectories: (path) =>
    attempt(() => readdirSync(path, { withFileTypes: true }), [])
      .filter((entry) => entry.isDirectory())
      .map((entry) => entry.name),
  readText: (path, maxBytes) =>
    attempt(() => {
      const status = statSync(path);
      return status.isFile() && status.size <= maxBytes ? readFileSync(path, 'utf8') : null;
    }, null),
} satisfies EnvironmentProbeFs;
