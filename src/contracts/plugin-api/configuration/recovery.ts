/** A change to other tools' configuration that was neither completed nor undone, and waits for the person. */
import { isBoolean, isIdentifier } from '../workers/argument-primitives/primitives.ts';
import { having, listOf, oneOf, shape, type Tested, wholeNumber } from '../workers/argument-primitives/shapes.ts';

const MAX_RECOVERY_TARGETS = 16;

export const isPluginConfigRecoveryTombstone = having(
  shape({
    installationId: isIdentifier,
    idempotencyKey: isIdentifier,
    targetIds: listOf(isIdentifier, 1, MAX_RECOVERY_TARGETS),
    /** False for a row that is kept only as a tombstone. */
    live: isBoolean,
    createdAt: wholeNumber(),
    updatedAt: wholeNumber(),
  }),
  ({ createdAt, updatedAt }) => updatedAt >= createdAt,
);
export type PluginConfigRecoveryTombstone = Tested<typeof isPluginConfigRecoveryTombstone>;

export const PLUGIN_CONFIG_RECOVERY_ACTIONS = ['retry', 'resolve', 'discard'] as const;
export type PluginConfigRecoveryAction = (typeof PLUGIN_CONFIG_RECOVERY_ACTIONS)[number];

/** The answers of an action that was carried out; after the last the record stays in recovery. */
export const isPluginConfigRecoveryCarriedOut = oneOf('settled', 'discarded', 'still-required');
export type PluginConfigRecoveryAnswer = Tested<typeof isPluginConfigRecoveryCarriedOut> | 'unavailable';
