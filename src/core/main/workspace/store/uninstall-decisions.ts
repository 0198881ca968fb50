/** What was decided about the unsaved texts of a removed plugin. The removal writes the marker, and sessions obey it. */
import { createHash } from 'node:crypto';
import path from 'node:path';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { isNotFound } from '../../filesystem/file-errors.ts';
import { readRegularFileBoundedSync } from '../../filesystem/reads/bounded-read.ts';
import { MAX_UNINSTALL_MARKER_BYTES } from './limits.ts';

export const PLUGIN_TOMBSTONES_DIRECTORY = 'plugin-tombstones';
const IMAGE_DIGEST = /^[0-9a-f]{64}$/;

export interface UninstallMarker {
  readonly installationId: string;
  readonly imageDigest: string;
  /** Absent when the texts were removed. */
  readonly choice?: 'retain';
}

/** Whatever an id holds, this is one plain folder name. */
export function uninstallTombstoneSegment(installationId: string): string {
  return createHash('sha256').update(installationId).digest('hex');
}

export function uninstallTombstoneDirectory(userDataDirectory: string, installationId: string): string {
  return path.join(userDataDirectory, PLUGIN_TOMBSTONES_DIRECTORY, uninstallTombstoneSegment(installationId));
}

export function uninstallMarkerPath(userDataDirectory: string, installationId: string): string {
  return path.join(uninstallTombstoneDirectory(userDataDirectory, installationId), '.buffer-recovery-finished.json');
}

export function isImageDigest(value: unknown): value is string {
  return typeof value === 'string' && IMAGE_DIGEST.test(value);
}

/** Null while nothing is decided. Throws for a marker that can't be trusted. */
export function readUninstallMarker(userDataDirectory: string, installationId: string): UninstallMarker | null {
  let bytes: Buffer;
  try {
    const file = uninstallMarkerPath(userDataDirectory, installationId);
    bytes = readRegularFileBoundedSync(file, MAX_UNINSTALL_MARKER_BYTES);
  } catch (error) {
    if (isNotFound(error)) return null;
    throw error;
  }
  const { installationId: named, imageDigest, choice } = membersOf(JSON.parse(bytes.toString('utf8')));
  if (named !== installationId || !isImageDigest(imageDigest) || (choice !== undefined && choice !== 'retain')) {
    throw new Error('document_recovery_fence_invalid');
  }
  return { installationId, imageDigest, ...(choice === 'retain' && { choice }) };
}
