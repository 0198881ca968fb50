/** How a generation's files are kept in memory, and the proof that they are exactly that generation. */
import { createHash } from 'node:crypto';
import { promisify } from 'node:util';
import { deflateRaw, inflateRaw, inflateRawSync } from 'node:zlib';

import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { errorCode } from '../../../../../filesystem/file-errors.ts';
import { READ_CHUNK_BYTES } from '../../../../../filesystem/reads/limits.ts';
import { provenPackageDigest, rowSizes, totalBytes } from '../content/digest.ts';
import { PluginPackageCacheError, type ArtifactHashes, type PackageRow } from '../contract.ts';
import { PLUGIN_ARCHIVE_LIMITS, SNAPSHOT_COMPRESS_FROM_BYTES } from '../limits.ts';
import { unpooledCopy } from '../reads/artifact-observation.ts';

export interface SnapshotRow {
  /** One character for each byte: unlike a buffer, a text can't be changed by anybody. */
  readonly bytes: string;
  /** Of the file, not of what is stored. */
  readonly length: number;
  /** `bytes` is a raw deflate stream. */
  readonly compressed: boolean;
}

/**
 * Exists only for a generation whose files and whole digest have both matched.
 */
export interface ProvenSnapshot {
  readonly digest: string;
  readonly artifacts: ArtifactHashes;
  readonly rows: ReadonlyMap<string, SnapshotRow & { readonly digest: string }>;
  /**
   * Counts the characters kept, not the file sizes; the memory budget for all copies is reckoned
   * with it.
   */
  readonly storedBytes: number;
}

const AGGREGATE_CHANGED = 'snapshot aggregate digest changed';

export async function encodeSnapshotRows(
  rows: readonly PackageRow[],
  signal?: AbortSignal,
): Promise<Map<string, SnapshotRow>> {
  const encoded = new Map<string, SnapshotRow>();
  for (const { relative, bytes } of rows) {
    signal?.throwIfAborted();
    // The compression takes no signal, so the signal is looked at before and after it. Small files
    // skip the compression.
    const packed = bytes.length < SNAPSHOT_COMPRESS_FROM_BYTES ? bytes : await deflated(bytes);
    signal?.throwIfAborted();
    encoded.set(relative, snapshotRow(bytes, packed));
  }
  return encoded;
}

async function deflated(bytes: Buffer): Promise<Buffer> {
  try {
    // Allowing no more output than input makes zlib give up as soon as packing doesn't pay. That
    // error is turned into the original bytes, which snapshotRow then stores uncompressed.
    return await promisify(deflateRaw)(bytes, { level: 1, maxOutputLength: bytes.length });
  } catch (error) {
    if (errorCode(error) === 'ERR_BUFFER_TOO_LARGE') return bytes;
    throw error;
  }
}

function snapshotRow(bytes: Buffer, packed = bytes): SnapshotRow {
  // Equal sizes count as not compressed. If 1024 bytes pack into 20, the row keeps 20 characters
  // with length 1024; if they don't shrink, it keeps all 1024.
  const compressed = packed.length < bytes.length;
  return Object.freeze({ bytes: (compressed ? packed : bytes).toString('latin1'), length: bytes.length, compressed });
}

export function decodeSnapshotRow(row: SnapshotRow): Buffer {
  // Latin1 maps each of the 256 byte values to one character and back, so the round trip loses
  // nothing.
  const stored = Buffer.from(row.bytes, 'latin1');
  // The output limit is the known file length, so a stream that would yield more throws. It is at
  // least 1, since zlib doesn't accept 0.
  return ownMemory(row.compressed ? inflateRawSync(stored, { maxOutputLength: Math.max(1, row.length) }) : stored);
}

export async function decodeSnapshotRowAsync(row: SnapshotRow, signal?: AbortSignal): Promise<Buffer> {
  signal?.throwIfAborted();
  if (!row.compressed) return decodeSnapshotRow(row);
  const stored = Buffer.from(row.bytes, 'latin1');
  const bytes = await promisify(inflateRaw)(stored, { maxOutputLength: Math.max(1, row.length) });
  signal?.throwIfAborted();
  return ownMemory(bytes);
}

/**
 * Node takes small buffers from a shared pool, and their underlying memory then holds more than
 * the file. Those are copied, so that the caller gets memory with nothing else in it; a buffer
 * that fills its memory is passed on as it is.
 */
function ownMemory(bytes: Buffer): Buffer {
  return bytes.length === bytes.buffer.byteLength ? bytes : unpooledCopy(bytes);
}

/** Without `encoded`, every row is stored as it is. */
export function* proveGenerationSnapshot(
  input: readonly PackageRow[],
  digest: string,
  artifacts: ArtifactHashes,
  encoded?: ReadonlyMap<string, SnapshotRow>,
): Steps<ProvenSnapshot> {
  const { maxEntries, maxUncompressedBytes } = PLUGIN_ARCHIVE_LIMITS;
  // The cheap checks on count and total size come before any hashing.
  if (input.length > maxEntries || input.length !== artifacts.size || totalBytes(input) > maxUncompressedBytes) {
    throw new PluginPackageCacheError(AGGREGATE_CHANGED);
  }
  const rows = new Map<string, SnapshotRow & { digest: string }>();
  let storedBytes = 0;
  for (const { relative, bytes } of input) {
    const hash = createHash('sha256');
    for (let offset = 0; offset < bytes.length; offset += READ_CHUNK_BYTES) {
      hash.update(bytes.subarray(offset, offset + READ_CHUNK_BYTES));
      // Lets the caller pause or stop between chunks. An empty file has no chunk, but the yield
      // after its row still comes.
      yield;
    }
    const sha256 = hash.digest('hex');
    // A name missing from artifacts gives undefined here, and so fails like a changed file.
    if (sha256 !== artifacts.get(relative)) throw new PluginPackageCacheError('snapshot artifact digest changed');
    const row = encoded === undefined ? snapshotRow(bytes) : encoded.get(relative);
    if (row === undefined) throw new PluginPackageCacheError('snapshot encoding is incomplete');
    // The encoded row must state the file's length and may not take more room than the file
    // itself.
    if (row.length !== bytes.length || row.bytes.length > bytes.length) {
      throw new PluginPackageCacheError('invalid snapshot encoding');
    }
    rows.set(relative, Object.freeze({ ...row, digest: sha256 }));
    storedBytes += row.bytes.length;
    yield;
  }
  // The files have matched the list by now; this ties the list and the sizes to the digest of the
  // generation. The rows leave the generator only after it.
  if (provenPackageDigest(rowSizes(input), artifacts) !== digest) throw new PluginPackageCacheError(AGGREGATE_CHANGED);
  return { digest, artifacts, rows, storedBytes };
}
