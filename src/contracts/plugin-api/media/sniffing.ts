import { hasTag, isByteArray, PNG_SIGNATURE } from './image-headers.ts';

const TEXT_HEAD_LENGTH = 65_536;
/** A piece of this size holds the whole head, and a long text never has to exist as one string. */
const TEXT_PIECE_BYTES = 4 * TEXT_HEAD_LENGTH;

function binaryType(bytes: Uint8Array): string | null {
  const at = (offset: number, ...tags: string[]) => tags.some((tag) => hasTag(bytes, offset, tag));
  if (at(0, PNG_SIGNATURE)) return 'image/png';
  if (at(0, '\xff\xd8\xff')) return 'image/jpeg';
  if (at(0, 'GIF87a', 'GIF89a')) return 'image/gif';
  if (at(0, 'RIFF') && at(8, 'WEBP')) return 'image/webp';
  if (at(4, 'ftypavif', 'ftypavis')) return 'image/avif';
  if (at(0, 'BM')) return 'image/bmp';
  if (at(0, '\0\0\x01\0', '\0\0\x02\0')) return 'image/x-icon';
  return at(0, '%PDF-') ? 'application/pdf' : null;
}

/** The beginning of the text, when all of the bytes are UTF-8. */
function textHead(bytes: Uint8Array): string | null {
  const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
  let head: string | null = null;
  try {
    for (let start = 0; start < bytes.length; start += TEXT_PIECE_BYTES) {
      const end = start + TEXT_PIECE_BYTES;
      const piece = decoder.decode(bytes.subarray(start, end), { stream: end < bytes.length });
      head ??= piece.slice(0, TEXT_HEAD_LENGTH);
    }
  } catch {
    return null;
  }
  return head;
}

function textType(bytes: Uint8Array): string | null {
  // A byte-order mark counts as white space here.
  const head = textHead(bytes)?.trimStart();
  if (head === undefined) return null;
  return head.startsWith('<') && /<svg[\s>]/.test(head) ? 'image/svg+xml' : 'text/plain';
}

/** What the bytes themselves show to be, whatever they are said to be: one media type, or none. */
export function pluginVisualSniffMediaTypes(bytes: unknown): readonly string[] {
  const type = isByteArray(bytes) ? (binaryType(bytes) ?? textType(bytes)) : null;
  return Object.freeze(type === null ? [] : [type]);
}
