/*
 * Builds the frozen answers that the native services return: one form for refusals, one for
 * successes.
 */
import type { HostServiceCallOutcome } from '#contracts/plugin-api/services/host-service-status.ts';
import type { PluginWorkerValue } from '#contracts/plugin-api/workers/values.ts';

/**
 * Without a revision the key is left out altogether, not set to undefined.
 */
export function rejected(code: string, retriable = false, sourceRevision?: string): HostServiceCallOutcome {
  return Object.freeze({
    outcome: 'rejected',
    code,
    retriable,
    ...(sourceRevision !== undefined && { sourceRevision }),
  });
}

export function settled(sourceRevision: string, value: unknown): HostServiceCallOutcome {
  return Object.freeze({ outcome: 'ok', sourceRevision, value: value as PluginWorkerValue });
}
