/** Reads and hashes builtin packages, and commits each to the cache when the host permits it. */
import { parentPort } from 'node:worker_threads';
import { errorCode } from '../../../../filesystem/file-errors.ts';
import { pluginPackageInventoryFromArtifactHashes } from '../cache/content/digest.ts';
import { PluginPackageCacheError } from '../cache/contract.ts';
import { retryWhilePackageCacheBusy } from '../cache/quota/transaction.ts';
import {
  capturedLimits,
  PERMIT_CLOSED,
  type PublicationRow,
  type PublisherMessage,
  type PublisherRequest,
} from './publisher-messages.ts';
import { createRuntimeGenerationCache } from './runtime-cache-composition.ts';

function post(message: PublisherMessage): void {
  parentPort?.postMessage(message);
}

/**
 * Blocks this thread until the host has written a decision into the shared cell. For index 2 it
 * returns on 3 and throws on -3 or on the closed value; any other value, such as the 2 left over
 * from the candidate before, means waiting on.
 */
function awaitPermit(permit: Int32Array, index: number): void {
  post({ type: 'ready', index });
  for (let seen = Atomics.load(permit, 0); seen !== index + 1; seen = Atomics.load(permit, 0)) {
    if (seen === PERMIT_CLOSED || seen === -(index + 1)) throw new PluginPackageCacheError('publication cancelled');
    // Sleeps only if the cell still holds the value just looked at, so a decision that arrives
    // between the load and this line is not missed.
    Atomics.wait(permit, 0, seen);
  }
}

async function publish({ task, permit }: PublisherRequest): Promise<void> {
  const generations = createRuntimeGenerationCache(
    () => task.cacheRoot,
    () => task.pluginsRoot,
    () => task.launcher,
  );
  const rows: PublicationRow[] = [];
  for (const [index, { id, digest, source, artifacts, reservation }] of task.candidates.entries()) {
    // A commit that is tried again has its permit already.
    const beforeCommit = (): void => {
      if (Atomics.load(permit, 0) !== index + 1) awaitPermit(permit, index);
    };
    let error: string | null = null;
    try {
      const hashes = pluginPackageInventoryFromArtifactHashes(artifacts).artifacts;
      await retryWhilePackageCacheBusy(() =>
        generations.prepare(source, digest, hashes, capturedLimits(artifacts), reservation, true, beforeCommit),
      );
    } catch (failure) {
      // An error with a `syscall` travels as its code, such as ENOSPC, which `publicationFailure`
      // can recognise; others travel as their message. Either way the loop goes on with the next
      // candidate.
      error = failure instanceof Error && !('syscall' in failure) ? failure.message : (errorCode(failure) ?? 'unknown');
    }
    const row = { id, digest, error };
    rows.push(row);
    post({ type: 'completed', index, row });
  }
  // Comes before 'done', because the host may give this thread another task as soon as that
  // message arrives.
  await generations.disposeProtection();
  post({ type: 'done', rows });
}

// A failure here ends the thread, and the host hears of that.
parentPort?.on('message', (request: PublisherRequest) => void publish(request));
