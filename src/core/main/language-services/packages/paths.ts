/** Paths that come from a catalogue or an archive, and may never lead out of their root. */
import { lstat, readdir, realpath, rm } from 'node:fs/promises';
import path from 'node:path';
import { errorCode, isNotFound } from '../../filesystem/file-errors.ts';
import { catalogInvalid, lspPackageError } from './contract.ts';

export const withSlashes = (value: string): string => value.replaceAll('\\', '/');

/** Absolute on any platform. */
export function isRooted(value: string): boolean {
  return /^(?:\/|[a-z]:(?:\/|$))/i.test(withSlashes(value));
}

/** The normal form of a relative path. The label names the field in failures. */
export function safeRelativePath(value: string, label: string, allowRoot = false): string {
  if (value === '' || value.includes('\0')) throw catalogInvalid(`${label} must be a non-empty relative path`);
  if (isRooted(value)) throw catalogInvalid(`${label} must be relative: ${value}`);
  const segments = withSlashes(value).split('/');
  if (segments.includes('..')) throw catalogInvalid(`${label} contains traversal: ${value}`);
  const normal = segments.filter((segment) => segment !== '' && segment !== '.').join('/') || '.';
  if (normal === '.' && !allowRoot) throw catalogInvalid(`${label} must name a file or directory`);
  if (isRooted(normal)) throw catalogInvalid(`${label} is unsafe: ${value}`);
  return normal;
}

function leaves(root: string, candidate: string): boolean {
  const relative = path.relative(root, candidate);
  return relative === '..' || relative.startsWith(`..${path.sep}`) || path.isAbsolute(relative);
}

/** Judges by the names alone; `assertRealPathContained` follows links. */
export function containedPath(root: string, relative: string): string {
  const resolved = path.resolve(root, ...relative.split('/'));
  if (leaves(path.resolve(root), resolved))
    throw lspPackageError('VORN_LSP_ARCHIVE_UNSAFE', `Archive path escapes its destination: ${relative}`);
  return resolved;
}

export async function assertRealPathContained(root: string, candidate: string, label: string): Promise<void> {
  if (leaves(await realpath(root), await realpath(candidate)))
    throw lspPackageError('VORN_LSP_ARCHIVE_UNSAFE', `${label} resolves outside the installed package`);
}

export function removeTree(target: string): Promise<void> {
  return rm(target, { recursive: true, force: true, maxRetries: 20, retryDelay: 10 });
}

/** A directory that is not there has nothing to remove. */
export async function removeEntries(directory: string, isMeant: (name: string) => boolean): Promise<void> {
  const names = await readdir(directory).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  });
  await Promise.all(names.filter(isMeant).map((name) => removeTree(path.join(directory, name))));
}

/** A link counts, whatever it leads to. */
export async function exists(target: string): Promise<boolean> {
  try {
    await lstat(target);
    return true;
  } catch (error) {
    if (isNotFound(error)) return false;
    throw error;
  }
}
