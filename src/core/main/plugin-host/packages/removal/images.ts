/** What secrets and unsaved texts share on their way out: where they are found, and how their images are kept. */
import { createHash } from 'node:crypto';
import { lstatSync, mkdirSync, readdirSync, type Stats } from 'node:fs';
import path from 'node:path';
import { atomicWriteTextFileSync } from '../../../filesystem/durable/atomic-write.ts';
import { isNotFound } from '../../../filesystem/file-errors.ts';
import { readRegularFileBoundedSync } from '../../../filesystem/reads/bounded-read.ts';
import { MAX_WORKSPACE_ENTRIES } from './limits.ts';

export function digestOf(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex');
}

export function unknownEvidence(cause?: unknown): Error {
  return new Error('plugin_uninstall_retention_evidence_unknown', { cause });
}

/** A step that is repeated until it has succeeded. Its failure is logged, and leaves the rest for the next attempt. */
export function succeeds(step: () => boolean): boolean {
  try {
    return step();
  } catch (error) {
    // A parser's message quotes what it read.
    console.error('[plugins] a step of a removal failed:', error instanceof SyntaxError ? error.name : error);
    return false;
  }
}

/** Without following a link. */
export function look(target: string): Stats | undefined {
  return lstatSync(target, { throwIfNoEntry: false });
}

/** Null when there is no such file. */
export function readIfPresent(file: string, maxBytes: number): Buffer | null {
  try {
    return readRegularFileBoundedSync(file, maxBytes);
  } catch (error) {
    if (isNotFound(error)) return null;
    throw error;
  }
}

/** The file of that name of every project, there or not. Throws when the list could be incomplete. */
export function workspaceFiles(userDataDir: string, name: string): string[] {
  const root = path.resolve(userDataDir, 'workspaces');
  const found = look(root);
  if (!found) return [];
  if (!found.isDirectory()) throw unknownEvidence();
  const entries = readdirSync(root, { withFileTypes: true });
  if (entries.length > MAX_WORKSPACE_ENTRIES) throw unknownEvidence();
  return entries
    .filter((entry) => !entry.isFile())
    .map((entry) => {
      if (!entry.isDirectory() || !look(path.join(root, entry.name))?.isDirectory()) throw unknownEvidence();
      return path.join(root, entry.name, name);
    })
    .sort();
}

/** Neither an installation's tombstone directory, which holds the file, nor the root above it leads elsewhere. */
export function hasSafeParents(file: string): boolean {
  const directory = path.dirname(file);
  return [path.dirname(directory), directory].every((parent) => look(parent)?.isDirectory() ?? true);
}

export function createTombstoneDirectory(file: string): void {
  assertSafeParents(file);
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
  assertSafeParents(file);
}

export function writeTombstoneFile(file: string, content: string): void {
  createTombstoneDirectory(file);
  writeExactly(file, content, () => assertSafeParents(file));
}

/** Writes that very file, privately, and never through a link. */
export function writeExactly(file: string, content: string | Uint8Array, assertAllowed?: () => void): void {
  const authorize = (target: string): string => {
    if (path.resolve(target) !== file) throw new Error('plugin_uninstall_retention_path_refused');
    assertAllowed?.();
    return file;
  };
  atomicWriteTextFileSync(file, content, { mode: 0o600, authorize });
}

function assertSafeParents(file: string): void {
  if (!hasSafeParents(file)) throw new Error('plugin_uninstall_retention_path_refused');
}
