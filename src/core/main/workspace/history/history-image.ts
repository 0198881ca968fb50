/*
 * Turns a checkpoint of a file into a text with a fixed first line followed by JSON, and back.
 * Encoding throws when an image is too large, while decoding answers null for a text it can't
 * accept. Both directions share the prefix and the size limit.
 */
import { fileError } from '../../filesystem/file-errors.ts';
import { MAX_LOCAL_HISTORY_SNAPSHOT_BYTES } from './limits.ts';

/** The exact bytes of a file at one moment, or that there was none. */
export type HistoryImage =
  | { readonly kind: 'absent' }
  | { readonly kind: 'bytes'; readonly executable: boolean; readonly bytes: Uint8Array };

const PREFIX = 'vorn-history-image@1\n';

function assertSize(size: number): void {
  if (size > MAX_LOCAL_HISTORY_SNAPSHOT_BYTES) throw fileError('EFBIG', 'local_history_image_limit');
}

export function encodeLocalHistoryImage(image: HistoryImage): string {
  if (image.kind === 'absent') return `${PREFIX}${JSON.stringify({ kind: 'absent' })}`;
  assertSize(image.bytes.byteLength);
  const base64 = Buffer.from(image.bytes).toString('base64');
  const text = `${PREFIX}${JSON.stringify({ kind: 'bytes', executable: image.executable, base64 })}`;
  // Base64 turns 3 bytes into 4 characters, so this second check is the tighter one: 3.5 MiB of
  // bytes pass the first check, become about 4.7 MiB of text and fail here.
  assertSize(text.length);
  return text;
}

/** Null for anything that `encodeLocalHistoryImage` would not write. */
export function decodeLocalHistoryImage(text: string): HistoryImage | null {
  if (!text.startsWith(PREFIX) || text.length > MAX_LOCAL_HISTORY_SNAPSHOT_BYTES) return null;
  let value: { kind?: unknown; executable?: unknown; base64?: unknown } | null;
  try {
    value = JSON.parse(text.slice(PREFIX.length)) as typeof value;
  } catch {
    return null;
  }
  const members = Object.keys(value ?? {}).length;
  if (value?.kind === 'absent') return members === 1 ? { kind: 'absent' } : null;
  if (value?.kind !== 'bytes' || members !== 3) return null;
  const { executable, base64 } = value;
  if (typeof executable !== 'boolean' || typeof base64 !== 'string') return null;
  const bytes = Buffer.from(base64, 'base64');
  // Buffer skips malformed base64 instead of throwing, so encoding the bytes again is what exposes
  // a text that was altered.
  return bytes.toString('base64') === base64 ? { kind: 'bytes', executable, bytes } : null;
}
