/*
 * Runs a visual's renderer for one job and sends its answer to the host in numbered chunks, closed
 * by a message with their count. Any failure on the way becomes a single error message instead.
 */
import type {
  VisualPageMessage,
  VisualRenderMessage,
  VisualSlotUrls,
} from '#contracts/plugin-api/views/visuals/port.ts';

export type VisualRenderer = (
  input: unknown,
  context: { readonly operationId: string; readonly mediaType: string; readonly resources: VisualSlotUrls },
) => unknown;

function answerBytes(answer: unknown): Uint8Array {
  if (typeof answer === 'string') return new TextEncoder().encode(answer);
  if (answer instanceof ArrayBuffer) return new Uint8Array(answer);
  // A view may cover only part of its buffer, so its offset and length are kept.
  if (ArrayBuffer.isView(answer)) return new Uint8Array(answer.buffer, answer.byteOffset, answer.byteLength);
  throw new TypeError('a render answers text or bytes');
}

/** An output that is too large ends one chunk past the ceiling, which is how the host learns of it. */
export async function writeRender(
  { jobId, operationId, input, resources, output }: VisualRenderMessage,
  renderer: VisualRenderer,
  send: (message: VisualPageMessage) => void,
): Promise<void> {
  try {
    const context = Object.freeze({ operationId, mediaType: output.mediaType, resources });
    // Calling inside "then" brings a synchronous throw to the same catch as a rejection.
    const bytes = answerBytes(await Promise.resolve().then(() => renderer(input, context)));
    const [chunkBytes, maxBytes] = [Math.max(1, output.chunkBytes || 1), output.maxBytes || 0];
    let chunks = 0;
    // With chunks of 4 and a ceiling of 8, 20 bytes stop after 12, while exactly 8 bytes end after
    // two chunks.
    for (let at = 0; at < bytes.length && at <= maxBytes; at += chunkBytes) {
      send({ type: 'render-chunk', jobId, sequence: chunks++, bytes: bytes.slice(at, at + chunkBytes) });
    }
    send({ type: 'render-end', jobId, chunks });
  } catch {
    send({ type: 'render-error', jobId });
  }
}
