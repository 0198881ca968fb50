/** What stands at the places of the project that an apply changes. */
import { type BigIntStats, lstatSync, readdirSync, rmdirSync } from 'node:fs';
import { mkdir, readlink } from 'node:fs/promises';
import path from 'node:path';
import { portablePathIssue } from '#contracts/shared/files/portable-path.ts';
import { syncDirectory } from '../../../filesystem/durable/atomic-write.ts';
import { SNAPSHOT_LIMITS } from '../snapshot/limits.ts';
import { digestOf, fileIdentity, isExecutable, readRegularNoFollow, statusOf } from '../snapshot/regular-file.ts';
import { type ApplyImage, type ParentReceipt, refuseConflict } from './contract.ts';

/** An image, null where nothing stands, or "other" for what matches no image. */
export type ObservedImage = ApplyImage | 'other';

export interface ObservedTarget {
  readonly image: ObservedImage;
  /** Differs once anything there changed; null where nothing stands. */
  readonly identity: string | null;
  readonly status: BigIntStats | undefined;
}

/** The absolute path of a target whose directories are all real ones, made when `create` says so. */
export async function originTarget(
  root: string,
  relativePath: string,
  create: boolean,
  beforeMutation?: () => unknown,
): Promise<string> {
  if (portablePathIssue(relativePath) !== null) refuseConflict('an invalid target');
  const components = relativePath.split('/');
  let parent = root;
  for (const component of components.slice(0, -1)) {
    const directory = path.join(parent, component);
    if (!statusOf(directory)) {
      if (!create) refuseConflict(`the parent of ${relativePath} is gone`);
      await beforeMutation?.();
      await mkdir(directory, { mode: 0o755 });
      await syncDirectory(parent);
    }
    if (!statusOf(directory)?.isDirectory()) refuseConflict(`the parent of ${relativePath} is not a directory`);
    parent = directory;
  }
  return path.join(parent, components.at(-1)!);
}

export async function linkImage(target: Uint8Array): Promise<NonNullable<ApplyImage>> {
  return { digest: await digestOf(target), executable: false, link: true };
}

export async function observeTarget(file: string): Promise<ObservedTarget> {
  let status: BigIntStats | undefined;
  try {
    status = lstatSync(file, { bigint: true, throwIfNoEntry: false });
  } catch {
    return { image: 'other', identity: null, status: undefined };
  }
  if (!status) return { image: null, identity: null, status };
  const identity = fileIdentity(status);
  if (status.isSymbolicLink()) {
    const target = await readlink(file, 'buffer').catch(() => null);
    return { image: target === null ? 'other' : await linkImage(target), identity, status };
  }
  const other = { image: 'other', identity, status } as const;
  // One with several names too: a change gives this one another file, and the others keep theirs.
  if (!status.isFile()) return other;
  const read = await readRegularNoFollow(file, SNAPSHOT_LIMITS.fileBytes).catch(() => 'changed' as const);
  if (typeof read === 'string') return other;
  const image = { digest: await digestOf(read.bytes), executable: isExecutable(read.stat) };
  return { image, identity: read.identity, status: read.stat };
}

/**
 * What stands at a path now. Other paths of the same change may still be in its way, or be so already: a file that
 * becomes a folder, or a folder that becomes a file. Each of them is judged by itself, and a folder without files is
 * nothing.
 */
export async function presentImage(
  root: string,
  name: string,
  changing: ReadonlySet<string> = new Set(),
): Promise<ObservedImage> {
  if (portablePathIssue(name) !== null) return 'other';
  let place = root;
  const components = name.split('/');
  for (let count = 1; count < components.length; count += 1) {
    place = path.join(place, components[count - 1]!);
    const status = statusOf(place);
    if (!status) return null;
    if (status.isDirectory()) continue;
    return !isOther(status) && changing.has(components.slice(0, count).join('/')) ? null : 'other';
  }
  const target = path.join(place, components.at(-1)!);
  const { image, status } = await observeTarget(target);
  return status?.isDirectory() && hasOnly(target, name, changing) ? null : image;
}

const isOther = (status: BigIntStats): boolean => !status.isFile() && !status.isSymbolicLink();

function hasOnly(folder: string, name: string, files: ReadonlySet<string>): boolean {
  try {
    return readdirSync(folder, { withFileTypes: true }).every((entry) =>
      entry.isDirectory()
        ? hasOnly(path.join(folder, entry.name), `${name}/${entry.name}`, files)
        : files.has(`${name}/${entry.name}`),
    );
  } catch {
    return false;
  }
}

/** Removes a folder in which there are only folders, and fails at the first that has more. */
export function removeFileless(folder: string): void {
  for (const name of readdirSync(folder)) removeFileless(path.join(folder, name));
  rmdirSync(folder);
}

export function matchesImage(observed: ObservedImage, expected: ApplyImage): boolean {
  if (observed === 'other') return false;
  if (observed === null || expected === null) return observed === expected;
  const { digest, executable, link } = expected;
  return observed.digest === digest && observed.executable === executable && observed.link === link;
}

/** Whether nothing happened to a target since it was observed. Ask in the same turn in which it is replaced. */
export function isStillObserved(file: string, observed: ObservedTarget): boolean {
  const status = statusOf(file);
  return (status ? fileIdentity(status) : null) === observed.identity;
}

/** The directory that holds a target, unless it can't be read. */
export function parentOf(target: string): ParentReceipt | null {
  const status = statusOf(path.dirname(target));
  return status?.isDirectory() ? { dev: String(status.dev), ino: String(status.ino) } : null;
}

export function isSameParent(left: ParentReceipt | null, right: ParentReceipt): boolean {
  return left?.dev === right.dev && left.ino === right.ino;
}
