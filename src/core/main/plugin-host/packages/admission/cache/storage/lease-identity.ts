/** Before each use of a held generation: are the cache root and its directory still the very ones that were leased? */
import type { BigIntStats } from 'node:fs';
import path from 'node:path';

import { errorCode } from '../../../../../filesystem/file-errors.ts';
import { watchedObservation } from '../../../../../platform/paths/observations.ts';
import {
  PluginPackageCacheError,
  type FenceObserver,
  type FileIdentity,
  type GenerationFenceReason,
} from '../contract.ts';
import { isPrivateDirectory, isSameIdentity } from '../reads/entries.ts';
import { statusOf } from '../reads/file-steps.ts';

/**
 * The identities, not the paths, are what a check compares, so a directory put in place under the
 * same name is told from the leased one. The checks below don't look at `released`.
 */
export interface LeaseState {
  readonly rootIdentity: FileIdentity;
  readonly directoryIdentity: FileIdentity;
  released: boolean;
  /** The observation under which the exact check last passed. */
  token?: string | undefined;
}

export function assertExactIdentity(
  directory: string,
  state: LeaseState,
  cacheRoot: () => string,
  observer?: FenceObserver,
): void {
  // Reports why a target can't be examined, then rethrows the original error: ENOENT for the root
  // gives "cache-root-missing", another error gives "cache-root-unavailable".
  const examined = (target: string, subject: 'cache-root' | 'generation-directory'): BigIntStats => {
    try {
      return statusOf(target);
    } catch (error) {
      observer?.(errorCode(error) === 'ENOENT' ? `${subject}-missing` : `${subject}-unavailable`);
      throw error;
    }
  };
  const fence = (reason: GenerationFenceReason, message: string): never => {
    observer?.(reason);
    throw new PluginPackageCacheError(message);
  };
  // The root comes first, so that a replaced root is reported as such and not as a changed
  // generation.
  const root = examined(cacheRoot(), 'cache-root');
  if (!isPrivateDirectory(root)) fence('cache-root-private-refused', 'cache root changed');
  if (!isSameIdentity(root, state.rootIdentity)) fence('cache-root-identity-changed', 'cache root changed');
  if (!isSameIdentity(examined(directory, 'generation-directory'), state.directoryIdentity)) {
    fence('generation-directory-identity-changed', 'generation directory changed');
  }
}

/** {@link assertExactIdentity}, which costs nothing while no change of either name was reported. */
export function assertObservedIdentity(
  directory: string,
  state: LeaseState,
  cacheRoot: () => string,
  observer?: FenceObserver,
): void {
  const root = cacheRoot();
  // Taken before the check. A change reported while the check runs then yields another token at
  // the next call, which checks again.
  const token = watchedObservation(
    [
      { directory: path.dirname(root), names: [path.basename(root)] },
      { directory: root, names: [path.basename(directory)] },
    ],
    'exact',
  );
  if (state.token === token) return;
  // Forgotten first, because the check may throw. A failure thus leaves no token behind, and the
  // next call can't skip the check.
  state.token = undefined;
  assertExactIdentity(directory, state, cacheRoot, observer);
  state.token = token;
}
