import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { isInsideFsPath } from '../../platform/paths/comparable-path.ts';
import { realEnvironmentProbeFs as disk } from '../environment/probe-fs.ts';

/** The real path of a regular file that really lies inside the root, or null. */
export function existingRealFile(file: string, realRoot: string): string | null {
  const real = disk.realpath(file);
  return real !== null && isInsideFsPath(real, realRoot) && disk.isFile(real) ? real : null;
}

export function existingRealDirectory(folder: string): string | null {
  const real = disk.realpath(folder);
  return real === null || disk.isFile(real) ? null : real;
}

/** The members of a package's manifest; none for one that is too large, unreadable or no record. */
export function readManifest(file: string, maxBytes: number): Readonly<Record<string, unknown>> {
  try {
    const manifest: unknown = JSON.parse(disk.readText(file, maxBytes)?.trim() ?? '');
    return isPlainRecord(manifest) ? manifest : {};
  } catch {
    return {};
  }
}
