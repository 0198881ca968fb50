import { createHash, randomBytes } from 'node:crypto';
import path from 'node:path';

/**
 * The form of every write of ours under way, which listings leave out and later writers sweep. It carries a part of the
 * digest of the target's name, so that it is short where that name is as long as names can be.
 */
const APPLY_TEMPORARY = /^\.vorn-write-\d+-([0-9a-f]{16})-[0-9a-f]{19}\.tmp$/;

const targetMark = (target: string): string =>
  createHash('sha256').update(path.posix.basename(target)).digest('hex').slice(0, 16);

/** A fresh name in the directory of a target, which is given by its path or name. */
export function applyTemporaryName(target: string): string {
  return `.vorn-write-${process.pid}-${targetMark(target)}-${randomBytes(10).toString('hex').slice(1)}.tmp`;
}

export function isApplyTemporaryName(name: unknown, target: string): name is string {
  return typeof name === 'string' && APPLY_TEMPORARY.exec(name)?.[1] === targetMark(target);
}
