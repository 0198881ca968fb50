/** Where a runtime keeps its state on disk, and how such a tree goes for good, also over a crash. */
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import type { ManagedRuntimeScope } from '#contracts/shared/product/managed-runtime.ts';

export const STALE_MARK = '.stale';
const STALE_PREFIX = '.stale-';
const LEGACY_KEY = /^opencode-.+\.key$/s;

export interface ManagedRuntimeLayout {
  readonly scopeRoot: string;
  readonly instanceRoot: string;
}

/** An id may hold anything, such as "../..", so the folders are named by digests. */
function folderOf(...ids: readonly (string | number)[]): string {
  return createHash('sha256').update(JSON.stringify(ids)).digest('hex').slice(0, 24);
}

export function managedOpencodeLayout(
  root: string,
  profileId: string,
  { scope, attempt, instanceId }: ManagedRuntimeScope,
  platform: NodeJS.Platform = process.platform,
): ManagedRuntimeLayout {
  const { join } = platform === 'win32' ? path.win32 : path.posix;
  const name = attempt ? folderOf(scope, attempt.taskId, attempt.attemptId, attempt.generation) : scope;
  const scopeRoot = join(root, folderOf(profileId), name);
  return { scopeRoot, instanceRoot: join(scopeRoot, folderOf(instanceId)) };
}

/** Beside the tree, where the recovery at the next start looks. */
export function staleRecoveryRoot(root: string): string {
  return path.join(path.dirname(root), STALE_PREFIX + path.basename(root));
}

async function foldersIn(parent: string): Promise<string[]> {
  const entries = await readdir(parent, { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
}

/** Removes what was retired and is still there. */
export async function recoverManagedOpencodeStale(parent: string, retained = ''): Promise<void> {
  for (const name of await foldersIn(parent)) {
    const folder = path.join(parent, name);
    if (folder.replaceAll('\\', '/') === retained) continue;
    if (!name.startsWith(STALE_PREFIX) && !existsSync(path.join(folder, STALE_MARK))) continue;
    await rm(folder, { recursive: true, force: true }).catch(() => undefined);
  }
}

/** Every place in a plugin's runtime folder at which a tree is retired: its profiles, and their scopes. */
export async function recoverRuntimeRoot(root: string): Promise<void> {
  for (const profile of await foldersIn(root)) {
    const folder = path.join(root, profile);
    await recoverManagedOpencodeStale(folder);
    for (const scope of await foldersIn(folder)) await recoverManagedOpencodeStale(path.join(folder, scope));
  }
}

/** Earlier versions wrote model keys to files. */
export async function sweepManagedRuntimeLegacyKeys(root: string): Promise<void> {
  const folder = path.join(root, 'secrets');
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  for (const entry of entries) {
    if (entry.isFile() && LEGACY_KEY.test(entry.name)) await rm(path.join(folder, entry.name));
  }
}
