import { latestPluginDeadline } from '#contracts/plugin-api/workers/lanes/call-flights.ts';

export const PLUGIN_LIVENESS_CODES = Object.freeze({
  unresponsive: 'plugin_unresponsive',
  recovered: 'plugin_recovered',
  /** It was silent until the deadline of an operation in flight. */
  deadline: 'plugin_unresponsive_deadline',
  /** It was silent, with nothing in flight, for as long as it had to recover. */
  idleRecovery: 'plugin_unresponsive_idle',
} as const);
export type PluginLivenessCode = (typeof PLUGIN_LIVENESS_CODES)[keyof typeof PLUGIN_LIVENESS_CODES];

export interface PluginLivenessDecision {
  /** This miss began the episode. */
  readonly suspected: boolean;
  readonly deadlineAt: number;
  /** The code with which the target must be ended now. */
  readonly termination: PluginLivenessCode | null;
}

/** One episode in which a worker or a container doesn't answer. Its deadline never moves later. */
export class PluginLiveness {
  #episode: { readonly deadlineAt: number; readonly operation: boolean } | null = null;

  get unresponsive(): boolean {
    return this.#episode !== null;
  }

  missed(now: number, operationDeadlineAt: number | null | undefined, idleRecoveryMs: number): PluginLivenessDecision {
    const before = this.#episode;
    const operationAt = latestPluginDeadline(operationDeadlineAt);
    const deadlineAt = Math.min(before?.deadlineAt ?? Infinity, operationAt ?? now + idleRecoveryMs);
    const isFixed = before !== null && (!before.operation || now >= before.deadlineAt);
    const episode = isFixed ? before : { deadlineAt, operation: operationAt !== null };
    this.#episode = episode;
    const code = episode.operation ? PLUGIN_LIVENESS_CODES.deadline : PLUGIN_LIVENESS_CODES.idleRecovery;
    return { suspected: !before, deadlineAt: episode.deadlineAt, termination: now < episode.deadlineAt ? null : code };
  }

  /** Answers whether an episode was open. */
  recovered(): boolean {
    const wasOpen = this.unresponsive;
    this.#episode = null;
    return wasOpen;
  }
}
