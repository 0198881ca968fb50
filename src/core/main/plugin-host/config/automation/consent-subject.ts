/** What a person agrees to when they let an automation run: exactly this package, source and these targets. */
import { isDeepStrictEqual } from 'node:util';
import { safeTitle } from '#contracts/plugin-api/configuration/protected-document.ts';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import {
  MAX_PLUGIN_CONFIG_AUTOMATION_TARGETS,
  pluginConfigAutomationById,
  pluginConfigTargetById,
} from '#contracts/plugin-api/packages/dependencies/configuration.ts';
import { isPluginContractDigest } from '#contracts/plugin-api/services/requirement.ts';
import { isIdentifier } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  distinct,
  having,
  listOf,
  oneOf,
  optional,
  shape,
  type Tested,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import type { CapturedConfigAutomation } from '../catalog/contract.ts';

const MAX = MAX_PLUGIN_CONFIG_AUTOMATION_TARGETS;

const isPin = shape({
  localId: isIdentifier,
  targetDigest: isPluginContractDigest,
  operationDigest: isPluginContractDigest,
  sourceClassDigest: isPluginContractDigest,
});
/**
 * At least one pin, and no local id twice, since a pin is told from the others by that id.
 */
export const isConfigAutomationPins = distinct(listOf(isPin, 1, MAX), ({ localId }) => localId);

const isLabel = (value: unknown): value is string => safeTitle(value);

/**
 * The last rule spans two fields: two labels for three pins are refused, because label and pin
 * belong together by position. Leaving the labels out altogether is allowed.
 */
export const isConfigAutomationSubject = having(
  shape({
    installationId: isIdentifier,
    automationId: isIdentifier,
    packageDigest: isPluginContractDigest,
    /** Of the recipe. */
    catalogPlanDigest: isPluginContractDigest,
    operation: oneOf('upsert-owned-if-absent'),
    sourceClass: isIdentifier,
    /** One for each pin. */
    targetLabels: optional(listOf(isLabel, 1, MAX)),
    pins: isConfigAutomationPins,
  }),
  ({ targetLabels, pins }) => targetLabels === undefined || targetLabels.length === pins.length,
);
export type ConfigAutomationSubject = Tested<typeof isConfigAutomationSubject>;

/** Whether the plugin may run at all, as its caller knows it. */
export interface ConfigAutomationRuntime {
  readonly enabled: boolean;
  readonly revoked: boolean;
  readonly blocked: boolean;
  readonly blockedReason?: 'publisher-unavailable';
}

/**
 * `blockedReason` plays no part: a plugin blocked without a reason isn't running either.
 */
export function isRunning({ enabled, revoked, blocked }: ConfigAutomationRuntime): boolean {
  return enabled && !revoked && !blocked;
}

export function isSameConfigAutomationSubject(one: ConfigAutomationSubject, other: ConfigAutomationSubject): boolean {
  // Deep strict equality tells a missing key from one that holds undefined. The default makes both
  // an empty list, so they count as the same. The order of pins and labels still matters.
  const comparable = ({ targetLabels = [], ...rest }: ConfigAutomationSubject) => ({ ...rest, targetLabels });
  return isDeepStrictEqual(comparable(one), comparable(other));
}

/** Null when the manifest declares anything but what the captured recipe says, and for a retired recipe. */
export function resolveProductConfigAutomationConsentSubject(
  manifest: unknown,
  installationId: string,
  packageDigest: string,
  automationId: string,
  captured: CapturedConfigAutomation | null | undefined,
): ConfigAutomationSubject | null {
  if (!captured) return null;
  try {
    // Throws for a retired recipe, which the catch below turns into null.
    captured.assertCurrent();
    const { recipe } = captured;
    // The operation and source class digests belong to the recipe as a whole, so each pin below
    // repeats the same two.
    const { operation, operationDigest, sourceClass, sourceClassDigest, targets } = recipe;
    const declared = pluginConfigAutomationById(manifest, automationId);
    // The lengths are compared because `every` walks only the recipe's targets: with `a` and `b`
    // declared and only `a` in the recipe, it would pass. Ids are compared by index, so the same
    // targets in another order are refused too.
    const isDeclared =
      recipe.id === automationId &&
      declared?.catalog === recipe.coordinate &&
      declared.contractDigest === recipe.contractDigest &&
      declared.targetIds.length === targets.length &&
      targets.every(({ localId, coordinate, targetDigest }, index) => {
        // An undeclared target leaves this empty, and its `catalog` then can't equal the
        // coordinate.
        const target = pluginConfigTargetById(manifest, localId);
        return (
          declared.targetIds[index] === localId &&
          target?.catalog === coordinate &&
          target.contractDigest === targetDigest &&
          target.operations.includes(operation)
        );
      });
    if (!isDeclared) return null;
    // Labels and pins are mapped from the same targets in the same order, which gives the equal
    // lengths that `isConfigAutomationSubject` asks for. Freezing lets the subject be held while a
    // question is open without changing underneath.
    const subject: ConfigAutomationSubject = freezeTree({
      installationId,
      automationId,
      packageDigest,
      catalogPlanDigest: recipe.contractDigest,
      operation,
      sourceClass,
      targetLabels: targets.map(({ label }) => label),
      pins: targets.map(({ localId, targetDigest }) => ({ localId, targetDigest, operationDigest, sourceClassDigest })),
    });
    // Asked a second time so that a recipe retired while the subject was being built doesn't get
    // out.
    captured.assertCurrent();
    return subject;
  } catch {
    // Errors thrown while looking things up in the manifest, whose shape is unknown here, end as
    // null as well.
    return null;
  }
}
