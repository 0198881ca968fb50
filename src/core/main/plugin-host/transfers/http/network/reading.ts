import { WIRE_FORBIDDEN_KEYS } from '#contracts/plugin-api/workers/limits.ts';
import { MAX_HTTP_BODY, REPORTED_HEADER_LIMITS as LIMITS } from '../limits.ts';

export interface BoundedBytes {
  readonly bytes: Uint8Array;
  /** There was more, or a stream had just as much. */
  readonly truncated: boolean;
}

/** No more than `limit` bytes are ever held; the connection ends there. */
export async function readBoundedResponseBytes(
  response: Pick<Response, 'body' | 'arrayBuffer'>,
  limit: number,
  signal?: AbortSignal,
): Promise<BoundedBytes> {
  signal?.throwIfAborted();
  if (!response.body) {
    const bytes = new Uint8Array(await response.arrayBuffer());
    signal?.throwIfAborted();
    return { bytes: bytes.subarray(0, limit), truncated: bytes.length > limit };
  }
  const reader: ReadableStreamDefaultReader<Uint8Array> = response.body.getReader();
  const cancel = (): void => void reader.cancel(signal?.reason).catch(() => {});
  signal?.addEventListener('abort', cancel, { once: true });
  const kept: Uint8Array[] = [];
  let room = limit;
  try {
    for (;;) {
      signal?.throwIfAborted();
      const { done, value } = await reader.read();
      signal?.throwIfAborted();
      if (done) return { bytes: Buffer.concat(kept), truncated: false };
      kept.push(value.subarray(0, room));
      if (value.length >= room) {
        cancel();
        return { bytes: Buffer.concat(kept), truncated: true };
      }
      room -= value.length;
    }
  } finally {
    signal?.removeEventListener('abort', cancel);
    reader.releaseLock();
  }
}

/** A character that was cut in two is left out. */
export function textOfBytes({ bytes, truncated }: BoundedBytes): string {
  return new TextDecoder().decode(bytes, { stream: truncated });
}

export async function readBoundedBody(
  response: Response,
  signal: AbortSignal,
): Promise<{ readonly body: string; readonly truncated: boolean }> {
  const read = await readBoundedResponseBytes(response, MAX_HTTP_BODY, signal);
  return { body: textOfBytes(read), truncated: read.truncated };
}

/** What a plugin is told of the headers. Cookies are credentials; a header too long for its place is left out. */
export function responseMetadata(headers: Headers): Record<string, string> {
  const reported: Record<string, string> = {};
  let left: number = LIMITS.totalLength;
  for (const [name, value] of headers) {
    const size = name.length + value.length;
    const isCookie = name === 'set-cookie' || name === 'set-cookie2';
    if (isCookie || WIRE_FORBIDDEN_KEYS.has(name) || size > left) continue;
    if (name.length > LIMITS.nameLength || value.length > LIMITS.valueLength) continue;
    if (Object.keys(reported).length >= LIMITS.entries) break;
    reported[name] = value;
    left -= size;
  }
  return reported;
}
