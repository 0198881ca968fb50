import { createHash } from 'node:crypto';
import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import type { ArchiveLimits, ArchiveTexts } from './contract.ts';

/** Bytes of one read: short enough that digesting them never holds the host. */
const FIRST_PASS_BYTES = 1024 * 1024;
const SECOND_PASS_BYTES = 64 * 1024;

/**
 * The bytes of an archive as they were at one moment. The file is read twice: one that somebody
 * writes meanwhile is refused, never taken half old and half new.
 */
export async function readZipPackage(
  file: string,
  limits: Pick<ArchiveLimits, 'maxCompressedBytes'>,
  texts: Pick<ArchiveTexts, 'tooLarge' | 'changed'>,
): Promise<Buffer> {
  await using handle = await open(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0));
  const before = await handle.stat({ bigint: true });
  if (!before.isFile() || before.size > BigInt(limits.maxCompressedBytes)) throw new Error(texts.tooLarge());

  const bytes = Buffer.allocUnsafeSlow(Number(before.size));
  const digestOfPass = async (chunkBytes: number, target: (offset: number) => Buffer): Promise<string> => {
    const hash = createHash('sha256');
    for (let offset = 0; offset < bytes.length;) {
      const buffer = target(offset);
      const { bytesRead } = await handle.read(buffer, 0, Math.min(chunkBytes, bytes.length - offset), offset);
      if (bytesRead === 0) throw new Error(texts.changed());
      hash.update(buffer.subarray(0, bytesRead));
      offset += bytesRead;
    }
    return hash.digest('hex');
  };
  const first = await digestOfPass(FIRST_PASS_BYTES, (offset) => bytes.subarray(offset));
  const scratch = Buffer.allocUnsafeSlow(SECOND_PASS_BYTES);
  const second = await digestOfPass(SECOND_PASS_BYTES, () => scratch);

  const after = await handle.stat({ bigint: true });
  const fields = ['dev', 'ino', 'size', 'mtimeNs', 'ctimeNs'] as const;
  if (first !== second || fields.some((field) => before[field] !== after[field])) throw new Error(texts.changed());
  return bytes;
}
