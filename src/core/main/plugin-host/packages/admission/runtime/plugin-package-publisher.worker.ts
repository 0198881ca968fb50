/** Reads and hashes builtin packages, and commits each to the cache when the host permits it. */
import { parentPort } from 'node:worker_threads';
import { errorCode } from '../../../../filesystem/file-errors.ts';
import { pluginPackageInventoryFromArtifactHashes } from '../cache/content/digest.ts';
import { PluginPackageCacheError } from '../cache/contract.ts';
import { capturedLimits, PERMIT_CLOSED, type PublisherMessage, type PublisherRequest } from './publisher-messages.ts';
import { createRuntimeGenerationCache } from './runtime-cache-composition.ts';

function post(message: PublisherMessage): void {
  parentPort?.postMessage(message);
}

function awaitPermit(permit: Int32Array, index: number): void {
  post({ type: 'ready', index });
  for (let seen = Atomics.load(permit, 0); seen !== index + 1; seen = Atomics.load(permit, 0)) {
    if (seen === PERMIT_CLOSED || seen === -(index + 1)) throw new PluginPackageCacheError('publication cancelled');
    Atomics.wait(permit, 0, seen);
  }
}

parentPort?.on('message', ({ task, permit }: PublisherRequest) => {
  const generations = createRuntimeGenerationCache(
    () => task.cacheRoot,
    () => task.pluginsRoot,
    () => task.launcher,
  );
  const rows = task.candidates.map(({ id, digest, source, artifacts, reservation }, index) => {
    let error: string | null = null;
    try {
      const hashes = pluginPackageInventoryFromArtifactHashes(artifacts).artifacts;
      generations.prepare(source, digest, hashes, capturedLimits(artifacts), reservation, true, () =>
        awaitPermit(permit, index),
      );
    } catch (failure) {
      error = failure instanceof Error && !('syscall' in failure) ? failure.message : (errorCode(failure) ?? 'unknown');
    }
    const row = { id, digest, error };
    post({ type: 'completed', index, row });
    return row;
  });
  const finish = (): void => post({ type: 'done', rows });
  generations.disposeProtection().then(finish, finish);
});
