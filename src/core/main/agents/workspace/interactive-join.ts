import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import type { InteractiveJoin } from './contract.ts';
import { INTERACTIVE_JOIN_MS } from './limits.ts';

/** Follows one terminal's process, from the launch that the host handed out to its certain end. */
export function createInteractiveJoin(onEnd: () => void, clock: Clock = systemClock): InteractiveJoin {
  const end = Promise.withResolvers<void>();
  let stop: (() => void) | undefined;
  let isRunning = false;
  let isStopping = false;
  const finish = (): void => {
    end.resolve();
    onEnd();
  };
  return {
    get claimed() {
      return stop !== undefined;
    },
    beforeSpawn(given) {
      if (isStopping) throw new Error('workspace_interactive_process_stopped');
      stop = given;
    },
    backendStarted() {
      isRunning = true;
    },
    spawnFailed() {
      // A process that was started all the same tells of its end itself.
      if (!isRunning) finish();
    },
    disposed(error) {
      if (error === undefined) finish();
    },
    async stopAndJoin() {
      isStopping = true;
      // A launch that the terminals have not begun can't begin any more.
      if (stop === undefined) return finish();
      stop();
      const late = Promise.withResolvers<never>();
      const cancel = clock.after(INTERACTIVE_JOIN_MS, () => late.reject(new Error('the process did not end in time')));
      try {
        await Promise.race([end.promise, late.promise]);
      } finally {
        cancel();
      }
    },
  };
}
