import { MAX_PLUGIN_CONFIG_AUTOMATION_TARGETS } from '#contracts/plugin-api/packages/dependencies/configuration.ts';

/** Room for every automation of a hundred installations, and for those of plugins long gone. */
export const MAX_PLUGIN_CONFIG_AUTOMATION_CONSENTS = 1024;
/** An entry with sixteen pins takes 7 KiB; most have one or two. */
export const MAX_CONSENT_BYTES = 8 * 1024 * 1024;

export const MAX_PLUGIN_CONFIG_AUTOMATION_PENDING = 1024;
export const MAX_PENDING_BYTES = 1024 * 1024;

export const MAX_PLUGIN_CONFIG_AUTOMATION_BUCKETS = 1024;
export const MAX_BUDGET_FILE_BYTES = 1024 * 1024;

export const MAX_ELECTION_BYTES = 4 * 1024;
export const MAX_LOCK_OWNER_BYTES = 1024;

/** Longer than a run with its renewals; whoever dies as the leader keeps the others waiting for as long. */
export const PLUGIN_CONFIG_AUTOMATION_LEASE_MS = 30_000;

/** A lock is held for a few synchronous writes. One without an owner is what a crash left in between. */
export const LOCK_STALE_MS = 10_000;

export interface PluginConfigAutomationBudgetPolicy {
  /** A new bucket is full. */
  readonly bucketCapacity: number;
  readonly refillMinutes: number;
  readonly targetsPerRun: number;
}

/** Opening a dozen projects in a row is ordinary; a loop of changes is not. */
export const PLUGIN_CONFIG_AUTOMATION_BUDGET: PluginConfigAutomationBudgetPolicy = Object.freeze({
  bucketCapacity: 24,
  refillMinutes: 5,
  targetsPerRun: MAX_PLUGIN_CONFIG_AUTOMATION_TARGETS,
});
