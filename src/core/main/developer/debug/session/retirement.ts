/*
 * Ends debug sessions through one shared cohort, so a single stop and the final disposal work on
 * the same terminations. Disposal keeps its promise, and later calls get that one back without
 * looking at their arguments.
 */
import { runConcurrentCleanup } from '#core/shared/lifecycle/cleanup-sequence.ts';
import { RetirementCohort } from '../../../language-services/protocol/closing.ts';
import type { DebugSession } from './debug-session.ts';

/** Terminates each session once, however many ask, and lets a disposal wait for all of them. */
export class DebugSessionRetirement {
  readonly #cohort = new RetirementCohort<DebugSession>((session) => session.terminate());
  #disposal: Promise<void> | undefined;

  terminate(session: DebugSession): Promise<void> {
    return this.#cohort.retire(session);
  }

  dispose(sessions: Iterable<DebugSession>, recording: () => unknown): Promise<void> {
    if (this.#disposal) return this.#disposal;
    // The promises are dropped here; the snapshot has to follow this loop to include them.
    for (const session of sessions) void this.terminate(session);
    const retirements = this.#cohort.snapshot().map((retirement) => () => retirement);
    return (this.#disposal = runConcurrentCleanup('Debug manager cleanup', [recording, ...retirements]));
  }
}
