import type { Writable } from 'node:stream';
import { MAX_QUEUED_BYTES } from './limits.ts';

/**
 * Answers a writer that never holds more than so many bytes for a stream that is not being read.
 * Beyond them it tells `onOverflow` how many it held, and writes nothing ever again.
 */
export function backpressuredWrite(
  stream: Writable,
  onOverflow: (bytes: number) => void,
  maxQueuedBytes = MAX_QUEUED_BYTES,
): (chunk: Uint8Array) => void {
  let queue: Uint8Array[] | null = [];
  let queuedBytes = 0;
  let isWaiting = false;

  const flush = (): void => {
    isWaiting = false;
    for (let chunk = queue?.shift(); chunk; chunk = queue?.shift()) {
      queuedBytes -= chunk.length;
      if (stream.write(chunk)) continue;
      isWaiting = true;
      stream.once('drain', flush);
      return;
    }
  };

  return (chunk) => {
    if (queue === null) return;
    queue.push(chunk);
    queuedBytes += chunk.length;
    if (queuedBytes > maxQueuedBytes) {
      queue = null;
      onOverflow(queuedBytes);
    } else if (!isWaiting) {
      flush();
    }
  };
}
