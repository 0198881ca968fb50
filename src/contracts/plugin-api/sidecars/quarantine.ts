import { manifestValues } from '../packages/manifest-reading.ts';
import { isNumber } from '../workers/argument-primitives/primitives.ts';
import { PLUGIN_SIDECAR_LIMITS } from './limits.ts';

export interface PluginSidecarQuarantineVerdict {
  /** Those that still count, in their given order. */
  readonly exits: readonly number[];
  readonly quarantined: boolean;
}

/** Whether a sidecar has ended unexpectedly too often of late. The caller keeps the times, and the quarantine. */
export function pluginSidecarQuarantine(
  exits: unknown,
  nowMs: number,
  limits: { readonly restartWindowMs: number; readonly restartBurst: number } = PLUGIN_SIDECAR_LIMITS,
): PluginSidecarQuarantineVerdict {
  const recent = manifestValues(exits).filter(
    (time): time is number => isNumber(time) && nowMs - time <= limits.restartWindowMs,
  );
  return Object.freeze({ exits: Object.freeze(recent), quarantined: recent.length >= limits.restartBurst });
}
