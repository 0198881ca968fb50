/** The lock file of one digest. Whatever creates, removes or decides about a generation holds it. */
import { closeSync, renameSync, unlinkSync } from 'node:fs';

import { errorCode } from '../../../../../filesystem/file-errors.ts';
import { PluginPackageCacheError, type FileIdentity } from '../contract.ts';
import { STALE_GENERATION_GATE_MS } from '../limits.ts';
import { isSameIdentity } from '../reads/entries.ts';
import { createExclusively, statusIfPresent, statusOf, statusOfDescriptor } from '../reads/file-steps.ts';
import { atOnce, runCacheReadSync, waitForLock, withCleanup, type CacheReadProgram } from '../reads/program.ts';
import { gatePath, nonce } from './layout.ts';

export const GATE_BUSY = 'generation is being changed by another process';

/** Takes the gate, or refuses at once. Answers the function that unlocks it. */
export function digestGate(root: string, digest: string): () => void {
  const gate = gatePath(root, digest);
  const identity = tryCreate(gate) ?? (clearStaleGate(gate) ? tryCreate(gate) : undefined);
  if (identity === undefined) throw new PluginPackageCacheError(GATE_BUSY);
  return () => {
    if (!isSameIdentity(statusOf(gate), identity)) throw new PluginPackageCacheError('generation gate changed');
    unlinkSync(gate);
  };
}

export function isGateBusy(error: unknown): boolean {
  return error instanceof PluginPackageCacheError && error.message === GATE_BUSY;
}

/** Does blocking work under the gate, which it takes at once or not at all. */
export function withDigestGate<Value>(root: string, digest: string, work: () => Value): Value {
  const unlock = digestGate(root, digest);
  return runCacheReadSync(withCleanup(atOnce(work), atOnce(unlock), 'generation change and unlock failed'));
}

/**
 * {@link withDigestGate} that tries a busy gate again for a while. The work is one step, so the gate is never held
 * while other code of this process runs, which could not wait for it.
 */
export function* underGenerationGate<Value>(root: string, digest: string, work: () => Value): CacheReadProgram<Value> {
  const since = performance.now();
  for (;;) {
    try {
      return yield* atOnce(() => withDigestGate(root, digest, work));
    } catch (error) {
      if (!isGateBusy(error) || !(yield* waitForLock(since))) throw error;
    }
  }
}

function tryCreate(gate: string): FileIdentity | undefined {
  let descriptor: number;
  try {
    descriptor = createExclusively(gate);
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return undefined;
    throw error;
  }
  return runCacheReadSync(
    withCleanup(
      atOnce(() => statusOfDescriptor(descriptor)),
      atOnce(() => closeSync(descriptor)),
      'generation gate observation and close failed',
    ),
  );
}

/** Whether the gate's name is free now. Of several takers only one can move a stale gate aside. */
function clearStaleGate(gate: string): boolean {
  const status = statusIfPresent(gate);
  if (status === undefined) return true;
  // In either direction, or a clock that was set back would keep a dead holder's gate for as long.
  if (Math.abs(Date.now() - Number(status.mtimeMs)) < STALE_GENERATION_GATE_MS) return false;
  const tombstone = `${gate}.${process.pid}.${nonce(8)}.dead`;
  try {
    renameSync(gate, tombstone);
  } catch {
    return false;
  }
  unlinkSync(tombstone);
  return true;
}
