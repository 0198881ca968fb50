/** What zip and tar archives have in common: where an entry may go, and how much may come out. */
import { chmod, mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { catalogInvalid, lspPackageError, type PackageTarget } from '../contract.ts';
import {
  DEFAULT_MAX_ENTRIES,
  DEFAULT_MAX_UNPACKED_BYTES,
  MAX_OPTIONAL_SYMLINK_BYTES,
  MAX_OPTIONAL_SYMLINKS,
} from '../limits.ts';
import { containedPath, isRooted, safeRelativePath, withSlashes } from '../paths.ts';

export type ExtractionPolicy = Omit<PackageTarget, 'url' | 'sha256' | 'size'>;

export function unsafeArchive(message: string, cause?: unknown): Error {
  return lspPackageError('VORN_LSP_ARCHIVE_UNSAFE', message, cause);
}

export function duplicateEntry(entryPath: string): Error {
  return unsafeArchive(`Duplicate archive entry: ${entryPath}`);
}

/** A reader's own failure becomes the store's; those of the store, the disk and a cancellation pass. */
export function asArchiveFailure(error: unknown): unknown {
  const { code, syscall, name, message } = error as NodeJS.ErrnoException;
  if (String(code).startsWith('VORN_LSP_') || syscall !== undefined || name === 'AbortError') return error;
  return lspPackageError('VORN_LSP_ARCHIVE_INVALID', `LSP archive cannot be read: ${message}`, error);
}

/** Null for an entry of which nothing is left. */
export function archiveRelativePath(name: string, stripComponents = 0): string | null {
  let normal: string;
  try {
    normal = safeRelativePath(name, 'Archive entry', true);
  } catch (error) {
    throw unsafeArchive(`Unsafe archive entry: ${name}`, error);
  }
  return normal === '.' ? null : normal.split('/').slice(stripComponents).join('/') || null;
}

export function assertEntryCount(count: number, { maxEntries = DEFAULT_MAX_ENTRIES }: ExtractionPolicy): void {
  if (count > maxEntries) throw lspPackageError('VORN_LSP_ARCHIVE_TOO_LARGE', 'LSP archive has too many entries');
}

export function assertExpansion(bytes: number, policy: ExtractionPolicy): void {
  if (!Number.isSafeInteger(bytes) || bytes > (policy.maxUnpackedSize ?? DEFAULT_MAX_UNPACKED_BYTES))
    throw lspPackageError('VORN_LSP_ARCHIVE_TOO_LARGE', 'LSP archive expands beyond the configured limit');
}

export function assertSafeTarLink(entryPath: string, type: 'SymbolicLink' | 'Link', linkPath: string | null): void {
  if (!linkPath) throw unsafeArchive(`Missing target for TAR ${type}: ${entryPath}`);
  if (isRooted(linkPath)) throw unsafeArchive(`Unsafe TAR link target: ${linkPath}`);
  const target = withSlashes(linkPath);
  const reached = path.posix.join(type === 'SymbolicLink' ? path.posix.dirname(entryPath) : '.', target);
  // In "a/..", "a" may be another link, and the step back then ends anywhere.
  const steps = target.split('/').filter((step) => step !== '' && step !== '.');
  const turnsBack = steps.some((step, index) => step === '..' && index > 0 && steps[index - 1] !== '..');
  if (turnsBack || reached.split('/')[0] === '..')
    throw unsafeArchive(`TAR link escapes its destination: ${entryPath}`);
}

/** A link that the archive may or may not carry is never what an installation depends on. */
export function optionalTarSymlinkPaths(policy: ExtractionPolicy): ReadonlySet<string> {
  const { optionalSymlinkPaths = [], requiredPaths = [] } = policy;
  if (optionalSymlinkPaths.length > MAX_OPTIONAL_SYMLINKS)
    throw catalogInvalid('optionalSymlinkPaths exceeds its item budget');
  const links = new Set<string>();
  for (const item of optionalSymlinkPaths) {
    if (Buffer.byteLength(item) > MAX_OPTIONAL_SYMLINK_BYTES)
      throw catalogInvalid('optionalSymlinkPaths path exceeds its byte budget');
    const link = safeRelativePath(item, 'optional TAR symbolic-link path');
    if (links.has(link)) throw catalogInvalid(`Duplicate optional TAR symbolic-link path: ${link}`);
    links.add(link);
  }
  for (const item of requiredPaths) {
    const required = safeRelativePath(item, 'required runtime path');
    if (links.has(required)) throw catalogInvalid(`Optional TAR symbolic-link path is also required: ${required}`);
  }
  return links;
}

/** A fresh directory that is being filled. Nothing in it is ever replaced. */
export class Destination {
  readonly #root: string;
  readonly #directories = new Set<string>();

  constructor(root: string) {
    this.#root = root;
  }

  async directory(entryPath: string): Promise<void> {
    if (this.#directories.has(entryPath)) return;
    await mkdir(containedPath(this.#root, entryPath), { recursive: true });
    this.#directories.add(entryPath);
  }

  /** The absolute path of an entry, whose parents exist afterwards. */
  async placeFor(entryPath: string): Promise<string> {
    await this.directory(path.posix.dirname(entryPath));
    return containedPath(this.#root, entryPath);
  }

  async file(entryPath: string, content: Uint8Array | AsyncIterable<Uint8Array>, mode: number): Promise<void> {
    const file = await this.placeFor(entryPath);
    await writeFile(file, content, { flag: 'wx' });
    if ((mode & 0o777) !== 0 && process.platform !== 'win32') await chmod(file, mode & 0o777);
  }
}
