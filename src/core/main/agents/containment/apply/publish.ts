import { renameSync, symlinkSync } from 'node:fs';
import { type FileHandle, open, unlink } from 'node:fs/promises';
import path from 'node:path';
import { publishNoClobber } from '../../../filesystem/durable/publication.ts';
import { type FileOwnership, refuseConflict, WorkspaceApplyError } from './contract.ts';
import { applyTemporaryName } from './temporary-names.ts';

export interface PublishOptions {
  /** Permissions and owner to keep. */
  readonly access?: FileOwnership | undefined;
  /** Called in the turn in which the file takes its place; it throws to abandon that. */
  readonly verify?: () => void;
}

/** Puts a new file in its place: with `exclusive` only where nothing stands. */
export async function publish(
  target: string,
  bytes: Uint8Array,
  executable: boolean,
  exclusive: boolean,
  temporary: string = applyTemporaryName(target),
  { access, verify }: PublishOptions = {},
): Promise<void> {
  const file = path.join(path.dirname(target), temporary);
  const handle = await open(file, 'wx', 0o600);
  try {
    await fill(handle, bytes, executable, access);
  } catch (error) {
    await unlink(file).catch(() => {});
    throw error;
  }
  try {
    verify?.();
    if (exclusive) publishNoClobber(file, target);
    else renameSync(file, target);
  } catch (error) {
    await unlink(file).catch(() => {});
    if (error instanceof WorkspaceApplyError) throw error;
    refuseConflict(`${path.basename(target)} changed under the apply: ${(error as Error).message}`);
  }
}

/** The same for a symbolic link, whose bytes are where it leads. */
export async function publishLink(
  target: string,
  bytes: Uint8Array,
  _executable: boolean,
  exclusive: boolean,
  temporary: string = applyTemporaryName(target),
  { verify }: PublishOptions = {},
): Promise<void> {
  const file = exclusive ? target : path.join(path.dirname(target), temporary);
  try {
    if (exclusive) verify?.();
    symlinkSync(Buffer.from(bytes), file);
    if (exclusive) return;
    verify?.();
    renameSync(file, target);
  } catch (error) {
    if (!exclusive) await unlink(file).catch(() => {});
    if (error instanceof WorkspaceApplyError) throw error;
    refuseConflict(`${path.basename(target)} changed under the apply: ${(error as Error).message}`);
  }
}

async function fill(
  handle: FileHandle,
  bytes: Uint8Array,
  executable: boolean,
  access: FileOwnership | undefined,
): Promise<void> {
  try {
    await handle.writeFile(bytes);
    if (access) await keepOwner(handle, access);
    await handle.chmod(modeOf(executable, access));
    await handle.sync();
  } finally {
    await handle.close();
  }
}

/** Only the execute permission may differ from what the file had. Who may read it may then run it. */
function modeOf(executable: boolean, access: FileOwnership | undefined): number {
  if (!access) return executable ? 0o755 : 0o644;
  if (((access.mode & 0o111) !== 0) === executable) return access.mode;
  return executable ? access.mode | ((access.mode & 0o444) >> 2) : access.mode & ~0o111;
}

/** Its user only the administrator can keep, and a group only who belongs to it. */
async function keepOwner(handle: FileHandle, { uid, gid }: FileOwnership): Promise<void> {
  const ownUserId = process.getuid?.();
  if (ownUserId === undefined || (uid === ownUserId && gid === process.getgid?.())) return;
  await handle.chown(ownUserId === 0 ? uid : ownUserId, gid).catch(() => {});
}
