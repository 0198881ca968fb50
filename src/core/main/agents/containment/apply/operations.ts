/** The single steps of an apply, forward and backward. */
import { unlinkSync } from 'node:fs';
import path from 'node:path';
import type { AgentChangeSet, AgentFileImage } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import { PERMISSION_BITS } from '../../../filesystem/durable/limits.ts';
import { syncDirectory } from '../../../filesystem/durable/atomic-write.ts';
import { flushBlob } from '../snapshot/blob-store.ts';
import { capturedImage, fromImageStores } from '../snapshot/captured-image.ts';
import type { WorkspaceSnapshot } from '../snapshot/contract.ts';
import { SnapshotIo } from '../snapshot/snapshot-io.ts';
import {
  type ApplyImage,
  type ApplyOperation,
  type FileOwnership,
  type ParentReceipt,
  refuseConflict,
} from './contract.ts';
import { publish, publishLink } from './publish.ts';
import {
  isSameParent,
  isStillObserved,
  matchesImage,
  observeTarget,
  type ObservedTarget,
  originTarget,
  parentOf,
  presentImage,
  removeFileless,
} from './targets.ts';

type NewOperation = Omit<ApplyOperation, 'index'>;

export const imageOf = (image: AgentFileImage | null): ApplyImage =>
  image && { digest: image.digest, executable: image.executable, ...(image.link && { link: true }) };

/** The folders that a path is in, the nearest first. */
export function* foldersOf(name: string): Generator<string> {
  for (let end = name.lastIndexOf('/'); end > 0; end = name.lastIndexOf('/', end - 1)) yield name.slice(0, end);
}

/**
 * All writes, then all removals: a file that moves is at both places for a moment, never at neither. Only what is in
 * the way of a write goes before it: a file that becomes a folder, or the files of a folder that becomes a file.
 */
export function applyOperations({ entries }: Pick<AgentChangeSet, 'entries'>): readonly ApplyOperation[] {
  const writes: NewOperation[] = [];
  const removals: NewOperation[] = [];
  for (const { kind, path: name, from, before, after } of entries) {
    const old = imageOf(before);
    if (kind === 'delete') removals.push({ action: 'remove', path: name, before: old, after: null });
    else {
      const isMove = kind === 'rename';
      writes.push({ action: 'write', path: name, before: isMove ? null : old, after: imageOf(after) });
      if (isMove) removals.push({ action: 'remove', path: from!, before: old, after: null });
    }
  }
  const paths = new Set([...writes, ...removals].map((operation) => operation.path));
  const written = new Set(writes.map((operation) => operation.path));
  const folders = new Set(writes.flatMap((operation) => [...foldersOf(operation.path)]));
  const isInTheWay = ({ path: name }: NewOperation): boolean =>
    folders.has(name) || [...foldersOf(name)].some((folder) => written.has(folder));
  const ordered = [
    ...removals.filter(isInTheWay),
    ...writes,
    ...removals.filter((operation) => !isInTheWay(operation)),
  ];
  return Object.freeze(
    ordered.map((operation, index) => {
      const isParentMade = [...foldersOf(operation.path)].some((folder) => paths.has(folder));
      return Object.freeze({ ...operation, index, ...(isParentMade && { isParentMade }) });
    }),
  );
}

/** The permissions and owner of a file, to be kept. */
export function ownershipOf({ status }: ObservedTarget): FileOwnership | undefined {
  // A link's own say nothing of who may read what takes its place.
  if (!status?.isFile()) return undefined;
  return { mode: Number(status.mode) & PERMISSION_BITS, uid: Number(status.uid), gid: Number(status.gid) };
}

/**
 * Brings one target from the image that it should have to the one it is to have. `pinParent` makes the journal hold
 * the identity of the target's directory, before anything there is touched.
 */
export async function runOperation(
  root: string,
  snapshot: Pick<WorkspaceSnapshot, 'layout'>,
  operation: ApplyOperation,
  forward: boolean,
  beforeMutation?: () => unknown,
  pinParent?: (parent: ParentReceipt) => unknown,
): Promise<void> {
  const { path: name, before, after, temporary, access, isParentMade } = operation;
  const pinned = isParentMade ? undefined : operation.parent;
  const [expected, wanted] = forward ? [before, after] : [after, before];
  // A directory that was there when the journal pinned it can't be made again.
  const target = await originTarget(root, name, wanted !== null && !pinned, beforeMutation);
  const directory = path.dirname(target);
  const parent = parentOf(target);
  if (!parent || (pinned && !isSameParent(parent, pinned)))
    refuseConflict(`the parent of ${name} changed during apply`);
  let observed = await observeTarget(target);
  const isFolder = expected === null && observed.status?.isDirectory() === true;
  const image = isFolder ? await presentImage(root, name) : observed.image;
  if (!matchesImage(image, expected)) refuseUnexpected(name);
  if (!operation.parent) {
    if (!pinParent) refuseConflict(`the parent of ${name} has no receipt`);
    await pinParent(parent);
  }
  if (isFolder) {
    await beforeMutation?.();
    removeFileless(target);
    observed = await observeTarget(target);
  }
  const verify = (): void => {
    if (!isSameParent(parentOf(target), parent)) refuseConflict(`the parent of ${name} changed during apply`);
    if (!isStillObserved(target, observed)) refuseUnexpected(name);
  };
  if (wanted === null) {
    await beforeMutation?.();
    verify();
    unlinkSync(target);
  } else {
    const bytes = await capturedImage(snapshot, wanted.digest);
    await beforeMutation?.();
    const publishImage = wanted.link ? publishLink : publish;
    await publishImage(
      target,
      bytes,
      wanted.executable,
      expected === null,
      forward ? temporary?.forward : temporary?.rollback,
      {
        // Somebody may have taken rights away since the journal was written. The way back restores what it says.
        access: forward ? (ownershipOf(observed) ?? access) : access,
        verify,
      },
    );
  }
  await syncDirectory(directory);
}

function refuseUnexpected(name: string): never {
  refuseConflict(`${name} is not the image the apply expected`);
}

/** After it a power loss takes neither the old nor the new files of an apply. */
export async function flushImages(
  snapshot: Pick<WorkspaceSnapshot, 'layout'>,
  operations: readonly ApplyOperation[],
): Promise<void> {
  const digests = new Set(operations.flatMap(({ before, after }) => [before, after]).map((image) => image?.digest));
  await new SnapshotIo(0).each([...digests], async (digest) => {
    if (digest !== undefined) await fromImageStores(snapshot, (store) => flushBlob(store, digest));
  });
  for (const store of [snapshot.layout.staged, snapshot.layout.baseline]) await syncDirectory(store);
}
