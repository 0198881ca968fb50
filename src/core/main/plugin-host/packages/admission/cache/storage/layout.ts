/** Every name that may stand in the cache root, and the working names beside installed packages. */
import { randomBytes } from 'node:crypto';
import path from 'node:path';

import { isPluginId } from '#contracts/plugin-api/contracts/identity.ts';

/** The cache root's name in the user-data directory. */
export const PLUGIN_PACKAGE_CACHE_DIRECTORY = 'plugin-package-cache';

/** A staging or retired directory: a dot, the plugin's id, a hyphen, a unique part, and ".tmp" or ".old". */
export const PLUGIN_STAGING_RE = /^\.[a-z0-9][a-z0-9._-]*-[a-z0-9]+\.(?:tmp|old)$/;

export const QUOTA_LOCK = '.quota.lock';
export const QUOTA_RECOVERY_LOCK = '.quota.recovery';
/** It lies in the root, so that every process and thread that shares the root finds the same one. */
export const QUOTA_LEASE = '.quota.lease';

export const GENERATION_NAME = /^[0-9a-f]{64}$/;
/** The group is the generation's name. */
export const STAGING_NAME = /^\.([0-9a-f]{64})\.[0-9a-f]{24}\.tmp$/;
/** A gate, or the tombstone of a stale one. */
export const GATE_NAME = /^\.[0-9a-f]{64}\.lock(?:\.\d+\.[0-9a-f]{16}\.dead)?$/;
/** The group is the holder's process id. */
export const MARKER_NAME = /^\.[0-9a-f]{64}\.([1-9]\d*)\.[0-9a-f]{24}\.lease$/;
/** The group is the holder's process id. */
export const RESERVATION_NAME = /^\.quota\.([1-9]\d*)\.[0-9a-f]{24}\.reserve$/;

export const PRIVATE_FILE_MODE = 0o600;
export const SEALED_FILE_MODE = 0o400;
export const SEALED_DIRECTORY_MODE = 0o500;

const DIGEST_PREFIX = 'sha256:';

export function generationName(digest: string): string {
  return digest.slice(DIGEST_PREFIX.length);
}

export function generationDigest(name: string): string {
  return DIGEST_PREFIX + name;
}

export function generationDirectory(root: string, digest: string): string {
  return path.join(root, generationName(digest));
}

export function nonce(bytes = 12): string {
  return randomBytes(bytes).toString('hex');
}

export function freshStagingPath(root: string, digest: string): string {
  return path.join(root, `.${generationName(digest)}.${nonce()}.tmp`);
}

export function gatePath(root: string, digest: string): string {
  return path.join(root, `.${generationName(digest)}.lock`);
}

export function freshMarkerPath(root: string, digest: string): string {
  return path.join(root, `.${generationName(digest)}.${process.pid}.${nonce()}.lease`);
}

export function freshReservationPath(root: string): string {
  return path.join(root, `.quota.${process.pid}.${nonce()}.reserve`);
}

export function installedInventoryPath(root: string, id: string): string {
  return path.join(root, `.installed-inventory.${id}.json`);
}

export function isInstalledInventoryName(name: string): boolean {
  return isPluginId(/^\.installed-inventory\.(.+)\.json$/.exec(name)?.[1]);
}

export function isRetiredPluginName(name: string): boolean {
  return name.endsWith('.old') && PLUGIN_STAGING_RE.test(name);
}
