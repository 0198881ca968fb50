/*
 * Writes a spooled copy out to a destination outside the spool. The policy is checked against what
 * is there first, then a missing folder is made, and then a staging file is filled and published
 * in one step by the staged publication. Failures come out as a small set of refusals, and the
 * result tells whether the destination was new.
 */
import { existsSync } from 'node:fs';
import { lstat, mkdir, open, type FileHandle } from 'node:fs/promises';
import path from 'node:path';
import type { PluginResourceWritePolicy, PluginResourceWritten } from '#contracts/plugin-api/resources/records.ts';
import { assertUnprotected } from '../../../filesystem/effects/write-protection.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { checkControl } from '../../../filesystem/reads/read-control.ts';
import type { CallControl, PluginResourceRecord } from '../contract.ts';
import { PluginResourceError } from '../errors.ts';
import { SPOOL_CHUNK_BYTES } from '../limits.ts';
import { publishStaged } from '../staged-publication.ts';
import { fillFrom } from './read.ts';

/** A file of the host's own, with what is known of its content. */
type Spooled = Pick<PluginResourceRecord, 'spooled' | 'bytes' | 'digest'>;

function alreadyThere(): PluginResourceError {
  return new PluginResourceError('resource_exists', 'something is already there');
}

/** Publishes a copy at a path that is authorized already. `beforeMutation` runs once, before the first change. */
export async function writeSpooledResource(
  record: Spooled,
  destination: string,
  policy: PluginResourceWritePolicy,
  beforeMutation: (() => void) | undefined,
  control: CallControl | undefined,
): Promise<PluginResourceWritten> {
  checkControl(control);
  // Only an early answer: something may still appear at the destination before the publication.
  // For `create` that case is caught again below as EEXIST.
  const isThere = await isTaken(destination);
  if (policy === 'create' && isThere) throw alreadyThere();
  if (policy === 'replace' && !isThere)
    throw new PluginResourceError('resource_absent', 'there is nothing there to replace');
  // Cleared after its first call. When the folder has to be made, the notice goes out before mkdir
  // and not again before the publication; the control is checked both times.
  let notice = beforeMutation;
  const beforeChange = (): void => {
    checkControl(control);
    notice?.();
    notice = undefined;
  };
  try {
    if (isThere) assertUnprotected(destination, destination);
    const folder = path.dirname(destination);
    if (!existsSync(folder)) {
      beforeChange();
      await mkdir(folder, { recursive: true });
    }
    checkControl(control);
    const fill = (staging: FileHandle): Promise<void> => copyInto(staging, record, control);
    // With `absent` set, the publication is asked to succeed only if nothing is at the
    // destination.
    await publishStaged(destination, { prefix: '', absent: policy === 'create', fill, beforePublish: beforeChange });
  } catch (error) {
    // A cancelled call should report its cancellation, not whatever error the cancellation led to,
    // so the control is asked before the error is translated.
    checkControl(control);
    if (policy === 'create' && errorCode(error) === 'EEXIST') throw alreadyThere();
    if (error instanceof PluginResourceError) throw error;
    throw new PluginResourceError('resource_unwritable', 'that location could not be written', { cause: error });
  }
  return { bytes: record.bytes, digest: record.digest, created: !isThere };
}

async function isTaken(destination: string): Promise<boolean> {
  try {
    // Uses lstat, so a link counts as taken even when its target doesn't exist.
    await lstat(destination);
    return true;
  } catch (cause) {
    if (errorCode(cause) === 'ENOENT') return false;
    throw new PluginResourceError('resource_unwritable', 'that location cannot be inspected', { cause });
  }
}

async function copyInto(staging: FileHandle, { spooled, bytes }: Spooled, control?: CallControl): Promise<void> {
  await using source = await open(spooled, 'r');
  const buffer = Buffer.allocUnsafe(Math.min(bytes, SPOOL_CHUNK_BYTES));
  // An empty record skips the loop. That matters because its buffer has length 0, and a step of 0
  // would never advance.
  for (let offset = 0; offset < bytes; offset += buffer.length) {
    control?.signal?.throwIfAborted();
    // The last chunk is cut to what remains: with a buffer of 4 and 10 bytes, the chunks are 4, 4
    // and 2.
    const chunk = buffer.subarray(0, bytes - offset);
    await fillFrom(source, chunk, offset);
    // On a file handle, writeFile goes on from the current position, so successive chunks follow
    // one another.
    await staging.writeFile(chunk);
  }
}
