/** What stands at the places of the project that an apply changes. */
import { type BigIntStats, lstatSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { portablePathIssue } from '#contracts/shared/files/portable-path.ts';
import { syncDirectory } from '../../../filesystem/durable/atomic-write.ts';
import { SNAPSHOT_LIMITS } from '../snapshot/limits.ts';
import { digestOf, fileIdentity, isExecutable, readRegularNoFollow, statusOf } from '../snapshot/regular-file.ts';
import { type ApplyImage, type ParentReceipt, refuseConflict, WorkspaceApplyError } from './contract.ts';

/** An image, null where nothing stands, or "other" for what matches no image. */
export type ObservedImage = ApplyImage | 'other';

export interface ObservedTarget {
  readonly image: ObservedImage;
  /** Differs once anything there changed; null where nothing stands. */
  readonly identity: string | null;
  readonly status: BigIntStats | undefined;
}

/** A directory on the way to a target doesn't exist. */
export class MissingParentError extends WorkspaceApplyError {
  constructor(relativePath: string) {
    super('workspace_apply_conflict', `the parent of ${relativePath} is gone`);
  }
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
      if (!create) throw new MissingParentError(relativePath);
      await beforeMutation?.();
      await mkdir(directory, { mode: 0o755 });
      await syncDirectory(parent);
    }
    if (!statusOf(directory)?.isDirectory()) refuseConflict(`the parent of ${relativePath} is not a directory`);
    parent = directory;
  }
  return path.join(parent, components.at(-1)!);
}

export async function observeTarget(file: string): Promise<ObservedTarget> {
  let status: BigIntStats | undefined;
  try {
    status = lstatSync(file, { bigint: true, throwIfNoEntry: false });
  } catch {
    return { image: 'other', identity: null, status: undefined };
  }
  if (!status) return { image: null, identity: null, status };
  const other = { image: 'other', identity: fileIdentity(status), status } as const;
  if (!status.isFile() || status.nlink !== 1n) return other;
  const read = await readRegularNoFollow(file, SNAPSHOT_LIMITS.fileBytes).catch(() => 'changed' as const);
  if (typeof read === 'string') return other;
  const image = { digest: await digestOf(read.bytes), executable: isExecutable(read.stat) };
  return { image, identity: read.identity, status: read.stat };
}

export async function currentImage(file: string): Promise<ObservedImage> {
  return (await observeTarget(file)).image;
}

export function matchesImage(observed: ObservedImage, expected: ApplyImage): boolean {
  if (observed === 'other') return false;
  if (observed === null || expected === null) return observed === expected;
  return observed.digest === expected.digest && observed.executable === expected.executable;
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
