/*
 * Hands a profile's bytes to a new worker and settles one promise with whatever comes first: an
 * answer, a worker error, the time limit or the caller's abort. Events after that change nothing,
 * and a single `finally` stops the timer, drops the listeners and ends the worker on every
 * outcome. Size and abort are checked before the worker exists, so a refusal there leaves nothing
 * to clean up.
 */
import type { ProfileDocument, ProfileParseRequest } from '#core/shared/developer/insights/profile-document.ts';
import { checkProfileInputSize } from '#core/shared/developer/insights/profile-parser/fields.ts';
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import type { CreateWorker } from '../editor/jobs/worker-job.ts';
import { PROFILE_PARSE_TIMEOUT_MS } from './limits.ts';
import { type PackedHeapNodes, unpackHeapNodes } from './packed-heap.ts';

interface Reply {
  readonly ok?: boolean;
  readonly document?: ProfileDocument;
  readonly heapNodes?: PackedHeapNodes;
  readonly reason?: string;
}

const CANCELLED = 'Profile opening cancelled';

/** Parses one profile in a worker of its own, which is gone when this settles. The caller's bytes stay usable. */
export async function parseProfileInWorker(
  path: string,
  bytes: Uint8Array,
  signal: AbortSignal,
  create: CreateWorker = () => new Worker('workers/profile-parser-worker.js', { type: 'module' }),
  clock: Clock = systemClock,
): Promise<ProfileDocument> {
  checkProfileInputSize(bytes.length);
  if (signal.aborted) throw new Error(CANCELLED);
  const worker = create();
  const { promise, resolve, reject } = Promise.withResolvers<ProfileDocument>();
  // Gives back a handler instead of rejecting at once, so that the timer and the listeners can
  // share it.
  const failWith = (message: string) => (): void => reject(new Error(message));
  const settled = new AbortController();
  const own = { signal: settled.signal };
  const late = failWith('Profile parsing exceeded 20 seconds; reduce the profile size');
  const cancelTimer = clock.after(PROFILE_PARSE_TIMEOUT_MS, late);
  const receive = (event: Event): void => {
    // A message without data becomes an empty reply, which is then rejected as invalid.
    const { ok, document, heapNodes, reason }: Reply = (event as MessageEvent<Reply | null>).data ?? {};
    if (ok !== true || !document) reject(new Error(reason || 'Invalid profile'));
    else resolve(document.kind === 'heap' && heapNodes ? { ...document, nodes: unpackHeapNodes(heapNodes) } : document);
  };
  signal.addEventListener('abort', failWith(CANCELLED), own);
  worker.addEventListener('message', receive, own);
  for (const type of ['error', 'messageerror'])
    worker.addEventListener(type, failWith('Profile parser worker failed'), own);
  // An error thrown while sending has to go through the promise, or the clean-up below would not
  // run.
  try {
    // Transferring detaches a buffer, so a copy is sent. It also holds just these bytes when
    // `bytes` is a view into a larger buffer.
    const request: ProfileParseRequest = { path, bytes: new Uint8Array(bytes).buffer };
    worker.postMessage(request, [request.bytes]);
  } catch (error) {
    reject(error instanceof Error ? error : new Error('Profile worker transfer failed'));
  }
  return promise.finally(() => {
    cancelTimer();
    settled.abort();
    worker.terminate();
  });
}
