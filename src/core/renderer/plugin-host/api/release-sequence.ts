import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { isThenable } from '#core/shared/lifecycle/thenable.ts';
import type { PluginInvocationReleaseAttempt } from '#core/shared/plugin-api/activation/invocation-scope-release.ts';

/** A command's caller waits for its releases, so one that hangs may hold it up only briefly. */
export const RELEASE_TIMEOUT_MS = 2000;

export interface ReleaseStep {
  readonly effectId: string;
  readonly release: () => unknown;
}

/**
 * Runs releases one at a time, whatever they throw, then `finish`. It stays in the caller's turn until a release
 * answers a promise; one that overruns counts as failed.
 */
export async function runReleases(
  steps: readonly ReleaseStep[],
  clock: Clock,
  finish: (attempts: readonly PluginInvocationReleaseAttempt[]) => void,
): Promise<void> {
  const attempts: PluginInvocationReleaseAttempt[] = [];
  for (const { effectId, release } of steps) {
    try {
      const result = release();
      if (isThenable(result)) await withinReleaseTime(result, clock);
      attempts.push({ effectId });
    } catch (error) {
      attempts.push({ effectId, error: error ?? new Error('release failed') });
    }
  }
  finish(attempts);
}

function withinReleaseTime(release: PromiseLike<unknown>, clock: Clock): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const cancel = clock.after(RELEASE_TIMEOUT_MS, () => reject(new Error('release timed out')));
    Promise.resolve(release).finally(cancel).then(resolve, reject);
  });
}
