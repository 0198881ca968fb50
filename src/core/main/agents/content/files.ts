/** How content comes onto the disk. */
import { createHash, randomBytes } from 'node:crypto';
import { mkdir, open, rm } from 'node:fs/promises';
import path from 'node:path';
import { AgentTaskContentError, AI_TASK_CONTENT_LIMITS } from '#contracts/shared/ai-tasks/content.ts';
import { atomicWriteTextFile, syncDirectory, type WriteContent } from '../../filesystem/durable/atomic-write.ts';
import { PRIVATE_DIRECTORY_MODE } from '../../filesystem/durable/limits.ts';
import { fill } from './bytes.ts';
import { checkContent, type ContentCurrency } from './currency.ts';
import { STAGE_CHUNK_BYTES } from './limits.ts';

const PRIVATE_FILE_MODE = 0o600;

/** A directory made on the way to a file must last as long as the file. */
export async function prepareDirectoryOf(file: string): Promise<void> {
  const made = await mkdir(path.dirname(file), { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
  if (made !== undefined) await syncDirectory(path.dirname(made));
}

export interface CopiedContent {
  readonly temp: string;
  readonly bytes: number;
  readonly digest: string;
}

/** Copies a file to a new one beside its target. Stops after more bytes than a blob may have. */
export async function copyToTemp(source: string, target: string, current: ContentCurrency): Promise<CopiedContent> {
  await prepareDirectoryOf(target);
  const temp = `${target}.${process.pid}.${randomBytes(6).toString('hex')}.tmp`;
  await using from = await open(source, 'r');
  const to = await open(temp, 'wx', PRIVATE_FILE_MODE);
  try {
    const digest = createHash('sha256');
    const chunk = Buffer.allocUnsafe(STAGE_CHUNK_BYTES);
    let bytes = 0;
    while (bytes <= AI_TASK_CONTENT_LIMITS.blobBytes) {
      const filled = await fill(from, chunk, bytes, current);
      if (filled === 0) break;
      digest.update(chunk.subarray(0, filled));
      for (let written = 0; written < filled;) {
        checkContent(current);
        const { bytesWritten } = await to.write(chunk, written, filled - written, bytes + written);
        if (bytesWritten === 0) throw new AgentTaskContentError('task_content_integrity_failure');
        written += bytesWritten;
      }
      bytes += filled;
    }
    await to.sync();
    await to.close();
    return { temp, bytes, digest: `sha256:${digest.digest('hex')}` };
  } catch (error) {
    await to.close().catch(() => {});
    await rm(temp, { force: true });
    throw error;
  }
}

/** Publishes bytes whole. The check runs before every attempt to put the file in its place. */
export async function atomicWrite(file: string, bytes: WriteContent, beforePublish?: () => void): Promise<void> {
  await prepareDirectoryOf(file);
  await atomicWriteTextFile(file, bytes, {
    mode: PRIVATE_FILE_MODE,
    ...(beforePublish && { beforePublish, verifyPublish: async () => beforePublish() }),
  });
}
