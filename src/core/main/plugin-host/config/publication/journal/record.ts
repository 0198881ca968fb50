/*
 * Defines what one journal entry holds and decides whether a parsed value may count as one. A
 * subject is reduced to a request digest, and the images of its targets to a plan digest that goes
 * in with the recovery receipts. The record guard then checks that receipts, effects and result
 * all belong to the same change, matching them to `targetIds` by index. The store runs that guard
 * on each entry and refuses the whole file if one fails, so a stricter rule here can shut out
 * existing journals.
 */
import { createHash } from 'node:crypto';
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import { isPluginRefRevision } from '#contracts/plugin-api/contracts/refs.ts';
import { isPluginConfigMutationKey } from '#contracts/plugin-api/configuration/apply-many.ts';
import {
  isPluginConfigMutationResult,
  MAX_PLUGIN_CONFIG_APPLY_TARGETS,
  type PluginConfigMutationResult,
  type PluginConfigTargetEffect,
} from '#contracts/plugin-api/configuration/mutation-result.ts';
import { isIdentifier, isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { distinct, listOf, text, wholeNumber } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { isSha256Digest } from '#contracts/shared/ai-tasks/values.ts';
import {
  type PluginConfigRecoveryImage,
  pluginConfigRecoveryImageIssue,
  samePluginConfigRecoveryIdentity,
} from '../images.ts';
import { PLUGIN_CONFIG_RECOVERY_IMAGE_MAX_BYTES, PLUGIN_CONFIG_RECOVERY_IMAGES_PER_TARGET } from '../limits.ts';
import {
  isPluginConfigInstallationId,
  isPluginConfigNativeEffectReceipt,
  isPluginConfigRecoveryReceipt,
  type PluginConfigNativeEffectReceipt,
  type PluginConfigRecoveryReceipt,
  samePluginConfigSlot,
} from '../receipts.ts';

/**
 * Both the file and each record in it carry this number and must match it exactly, so raising it
 * refuses journals written before.
 */
export const PLUGIN_CONFIG_MUTATION_JOURNAL_VERSION = 1;

/**
 * "reservation": a plan is being made and shown, and no target was touched. "intent": targets may be touched from now
 * on. "recovery-required": nobody knows, or it was left half done, until a person or a recovery has settled it.
 */
export type PluginConfigMutationState = 'reservation' | 'intent' | 'settled' | 'recovery-required';

export interface PluginConfigMutationSubject {
  readonly installationId: string;
  readonly packageDigest: string;
  readonly catalogueDigest: string;
  readonly idempotencyKey: string;
  /**
   * Order counts: receipts and effects have no other link to their target than the index they
   * share with it and the id they repeat.
   */
  readonly targetIds: readonly string[];
  /** As the caller gave them: any other requests under the same key are a conflict. */
  readonly requests: unknown;
}

export interface PluginConfigMutationRecord extends Omit<PluginConfigMutationSubject, 'requests'> {
  readonly schemaVersion: typeof PLUGIN_CONFIG_MUTATION_JOURNAL_VERSION;
  readonly requestDigest: string;
  readonly mutationRevision: string;
  /**
   * Must equal `recoveryBytesFor(targetIds)`. The store counts it against the limits until the
   * state is "settled", so a change in recovery still takes up room.
   */
  readonly reservedRecoveryBytes: number;
  readonly state: PluginConfigMutationState;
  readonly createdAt: number;
  readonly updatedAt: number;
  /**
   * Comes and goes with `recoveryReceipts`: a record has both or neither. An intent may lack them.
   */
  readonly planDigest?: string;
  /** For each target; null for one that the change leaves alone. */
  readonly recoveryReceipts?: readonly (PluginConfigRecoveryReceipt | null)[];
  /** Of the first targets, in order. */
  readonly effectReceipts?: readonly (PluginConfigNativeEffectReceipt | null)[];
  /**
   * Present exactly when the change is over, that is "settled" or "recovery-required".
   */
  readonly result?: PluginConfigMutationResult;
  /** Of the process that works on it, until the change is over. */
  readonly instance?: string;
  /** Files beside the targets that only a reservation made. They go with it. */
  readonly stagedPaths?: readonly string[];
}

export interface PluginConfigMutationIntent {
  readonly planDigest: string;
  readonly recoveryReceipts: readonly (PluginConfigRecoveryReceipt | null)[];
}

export const isPluginConfigTargetSet = distinct(listOf(isIdentifier, 1, MAX_PLUGIN_CONFIG_APPLY_TARGETS));

export function isOpenMutation({ state }: PluginConfigMutationRecord): boolean {
  return state === 'reservation' || state === 'intent';
}

/**
 * The worst case, from the number of targets alone: three targets reserve three times what one
 * does. Stored records are checked against this product, so changing either limit makes unfinished
 * and settled records alike fail the guard, and the journal with them.
 */
export function recoveryBytesFor(targetIds: readonly string[]): number {
  return targetIds.length * PLUGIN_CONFIG_RECOVERY_IMAGES_PER_TARGET * PLUGIN_CONFIG_RECOVERY_IMAGE_MAX_BYTES;
}

/**
 * The tag and the NUL after it keep a request digest and a plan digest apart, even over equal
 * bodies.
 */
function digestOf(tag: string, subject: object): string {
  return `sha256:${createHash('sha256')
    .update(`${tag}\0${canonicalJson(subject)}`)
    .digest('hex')}`;
}

/**
 * Leaves out `idempotencyKey`, so equal requests under two keys have one digest. Adding a member
 * or changing the tag gives a repeated request another digest than the one already stored.
 */
export function pluginConfigMutationRequestDigest(subject: PluginConfigMutationSubject): string {
  const { installationId, packageDigest, catalogueDigest, targetIds, requests } = subject;
  const body = { installationId, packageDigest, catalogueDigest, targetIds, requests };
  return digestOf('vorn.plugin.config-mutation.request.v1', body);
}

export interface PluginConfigPlannedTarget {
  readonly localId: string;
  readonly before: PluginConfigRecoveryImage;
  readonly staged: PluginConfigRecoveryImage;
}

export function pluginConfigMutationPlanDigest(
  requestDigest: string,
  targets: readonly PluginConfigPlannedTarget[],
): string {
  const isImage = (image: unknown): boolean => pluginConfigRecoveryImageIssue(image) === null;
  if (
    !isSha256Digest(requestDigest) ||
    !isPluginConfigTargetSet(targets.map(({ localId }) => localId)) ||
    !targets.every(({ before, staged }) => isImage(before) && isImage(staged))
  ) {
    throw new TypeError('config mutation plan is invalid');
  }
  // Only the members named here enter the digest, each at a fixed place. A file that is yet to be
  // made gives `['absent']` for `before` and the eight-part list for `staged`.
  const listed = (image: PluginConfigRecoveryImage): readonly unknown[] => {
    if (image.state === 'absent') return ['absent'];
    const { digest, bytes, device, inode, mtimeNs, mode, linkCount } = image.identity;
    return ['present', digest, bytes, device, inode, mtimeNs, mode, linkCount];
  };
  return digestOf('vorn.plugin.config-mutation.plan.v1', {
    requestDigest,
    targets: targets.map(({ localId, before, staged }) => ({
      localId,
      before: listed(before),
      staged: listed(staged),
    })),
  });
}

/**
 * With `targetIds` of `['a', 'b']`, index 1 accepts only a receipt for `b`. An index past the end
 * finds undefined there, which no target id equals.
 */
export function isReceiptOf(
  record: PluginConfigMutationRecord,
  index: number,
  receipt: { readonly installationId: string; readonly mutationRevision: string; readonly targetId: string },
): boolean {
  return (
    receipt.installationId === record.installationId &&
    receipt.mutationRevision === record.mutationRevision &&
    receipt.targetId === record.targetIds[index]
  );
}

/** Whether the effect is what the receipt at its place announced. */
export function isAnnouncedEffect(
  record: PluginConfigMutationRecord,
  index: number,
  effect: PluginConfigNativeEffectReceipt,
): boolean {
  // A target without a receipt, or with null, fails the version comparison below, so no effect can
  // be announced for it.
  const receipt = record.recoveryReceipts?.[index];
  return (
    receipt?.schemaVersion === 2 &&
    isReceiptOf(record, index, effect) &&
    effect.primitive === receipt.primitive &&
    samePluginConfigSlot(effect.slot, receipt.slot) &&
    samePluginConfigRecoveryIdentity(effect.actualTarget, receipt.staged)
  );
}

const isRevisionList = listOf(text(1, 4096), 0, MAX_PLUGIN_CONFIG_APPLY_TARGETS);

function hasValidReceipts(record: PluginConfigMutationRecord): boolean {
  const { state, targetIds, planDigest, recoveryReceipts, effectReceipts } = record;
  if (recoveryReceipts === undefined) return planDigest === undefined && effectReceipts === undefined;
  if (state === 'reservation' || !isSha256Digest(planDigest) || !Array.isArray(recoveryReceipts)) return false;
  // A surplus receipt already fails here, as its index has no target id. Surplus nulls pass, which
  // is why the length is compared as well.
  const areReceipts = recoveryReceipts.every(
    (receipt, index) =>
      receipt === null || (isPluginConfigRecoveryReceipt(receipt) && isReceiptOf(record, index, receipt)),
  );
  if (!areReceipts || recoveryReceipts.length !== targetIds.length) return false;
  if (effectReceipts === undefined) return true;
  // Effects cover the first targets without a gap. For receipts `[r0, null, r2]`, `[e0]`, `[e0,
  // null]` and `[e0, null, e2]` can pass, while an effect at index 1 can't. An empty list is
  // refused: no effects yet means no member.
  return (
    Array.isArray(effectReceipts) &&
    effectReceipts.length >= 1 &&
    effectReceipts.length <= recoveryReceipts.length &&
    effectReceipts.every((effect, index) =>
      recoveryReceipts[index] === null
        ? effect === null
        : isPluginConfigNativeEffectReceipt(effect) && isAnnouncedEffect(record, index, effect),
    )
  );
}

export function isPluginConfigMutationRecord(value: unknown): value is PluginConfigMutationRecord {
  if (!isRecord(value)) return false;
  const record = value as unknown as PluginConfigMutationRecord;
  const { state, createdAt, updatedAt, result, targetIds } = record;
  const isOver = state === 'settled' || state === 'recovery-required';
  // The order matters: `targetIds` must be proven a list before `recoveryBytesFor` and
  // `hasValidReceipts` read it, or a damaged record would throw instead of giving false.
  return (
    record.schemaVersion === PLUGIN_CONFIG_MUTATION_JOURNAL_VERSION &&
    isPluginConfigInstallationId(record.installationId) &&
    isSha256Digest(record.packageDigest) &&
    isSha256Digest(record.catalogueDigest) &&
    isPluginConfigMutationKey(record.idempotencyKey) &&
    isPluginConfigTargetSet(targetIds) &&
    isSha256Digest(record.requestDigest) &&
    isPluginRefRevision(record.mutationRevision) &&
    record.reservedRecoveryBytes === recoveryBytesFor(targetIds) &&
    (isOver || isOpenMutation(record)) &&
    wholeNumber()(createdAt) &&
    wholeNumber(createdAt)(updatedAt) &&
    (record.instance === undefined || typeof record.instance === 'string') &&
    (record.stagedPaths === undefined || isRevisionList(record.stagedPaths)) &&
    hasValidReceipts(record) &&
    (isOver ? isResultOf(record, result) : result === undefined)
  );
}

export function isResultOf(record: PluginConfigMutationRecord, result: unknown): result is PluginConfigMutationResult {
  return isPluginConfigMutationResult(result, record.targetIds) && result.mutationRevision === record.mutationRevision;
}

/** Of a change that stopped somewhere: every target that it might have touched. */
export function recoveryResultOf(record: PluginConfigMutationRecord): PluginConfigMutationResult {
  const { recoveryReceipts, mutationRevision } = record;
  // Only an explicit null proves that a target was left alone. Receipts `[r0, null]` give
  // "recovery-required" and "unchanged", so "partial"; with no receipts at all, every target needs
  // recovery.
  const targets = record.targetIds.map((localId, index): PluginConfigTargetEffect =>
    recoveryReceipts?.[index] === null
      ? { localId, state: 'unchanged' }
      : { localId, state: 'recovery-required', errorCode: 'recovery_required' },
  );
  const isWhole = targets.every(({ state }) => state === 'unchanged');
  return { outcome: isWhole ? 'applied' : 'partial', mutationRevision, targets };
}
