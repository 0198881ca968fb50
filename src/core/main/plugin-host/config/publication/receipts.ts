/**
 * What a change to another tool's configuration leaves behind for whoever must finish or undo it. The receipts lie in
 * the journal; the recovery records hold the files themselves and lie encrypted in a store of their own.
 */
import path from 'node:path';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { isPluginRefRevision } from '#contracts/plugin-api/contracts/refs.ts';
import {
  hasExactKeys,
  hasOnlyDataMembers,
  isIdentifier,
  isRecord,
} from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  either,
  having,
  oneOf,
  shape,
  type Tested,
  text,
  textLike,
  wholeNumber,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import {
  decodeImage,
  encodeImage,
  imageIdentity,
  isPluginConfigImageIdentity,
  type PluginConfigImageIdentity,
  type PluginConfigRecoveryImage,
  type PluginConfigRecoveryIssue,
  pluginConfigRecoveryImageIssue,
  samePluginConfigRecoveryIdentity,
} from './images.ts';

/**
 * Demands no particular names, since the expected keys are the value's own enumerable ones.
 */
export const pluginConfigPlainRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  isRecord(value) && hasExactKeys(value, Object.keys(value));
/**
 * "exchange": the staged file and the target swap places. "displace-no-replace": the target moves into the slot.
 * "create-no-replace": the staged file moves where no file is.
 */
export const PLUGIN_CONFIG_NATIVE_PRIMITIVES = ['exchange', 'displace-no-replace', 'create-no-replace'] as const;
export type PluginConfigNativePrimitive = (typeof PLUGIN_CONFIG_NATIVE_PRIMITIVES)[number];

/**
 * The slot revision is appended to this to name the staged file. The pattern in staged-file.ts
 * that decides what may be removed after a crash spells the prefix out again, so the two must
 * change together.
 */
export const PLUGIN_CONFIG_STAGE_PREFIX = '.vorn-config-stage-';
/** In hexadecimal digits: a name in a file system that may ignore case. */
export const isPluginConfigSlotRevision = textLike(/^[0-9a-f]{32}$/, 32);

const isSlot = having(shape({ slotRevision: isPluginConfigSlotRevision }), hasOnlyDataMembers);
/** The staged file's place, beside the target. */
export type PluginConfigSlot = Tested<typeof isSlot>;

export const samePluginConfigSlot = (left: PluginConfigSlot, right: PluginConfigSlot): boolean =>
  left.slotRevision === right.slotRevision;

/**
 * NUL is refused because ownedDirectoryKey joins its parts with that character, and an id
 * containing one could pass for two parts.
 */
export const isPluginConfigInstallationId = having(text(1, 128), (id) => !id.includes('\0'));
const isPrimitive = oneOf(...PLUGIN_CONFIG_NATIVE_PRIMITIVES);

interface Images {
  readonly target: PluginConfigImageIdentity;
  readonly slot: PluginConfigImageIdentity;
}

/** Before the change `target` is the target and `slot` the staged file; after it they are what each then holds. */
function fitsBefore(primitive: PluginConfigNativePrimitive, { target, slot }: Images): boolean {
  // A move needs a file at its source and none at its destination; for a displacement the source
  // is the target, for a creation the slot.
  if (primitive === 'displace-no-replace') return target.state === 'present' && slot.state === 'absent';
  if (primitive === 'create-no-replace') return target.state === 'absent' && slot.state === 'present';
  // An exchange of two equal images is refused: the disk would look the same before and after it,
  // so nobody could tell whether it had happened.
  return target.state === 'present' && slot.state === 'present' && !samePluginConfigRecoveryIdentity(target, slot);
}

/** Written before a target is touched. */
export const isPluginConfigNativeRecoveryIntentReceipt = having(
  shape({
    schemaVersion: oneOf(2),
    installationId: isPluginConfigInstallationId,
    mutationRevision: isPluginRefRevision,
    targetId: isIdentifier,
    /** Under which the recovery store keeps the target's record. */
    storageRevision: isPluginRefRevision,
    primitive: isPrimitive,
    slot: isSlot,
    expectedBefore: isPluginConfigImageIdentity,
    staged: isPluginConfigImageIdentity,
  }),
  (receipt) =>
    hasOnlyDataMembers(receipt) &&
    fitsBefore(receipt.primitive, { target: receipt.expectedBefore, slot: receipt.staged }),
);
export type PluginConfigRecoveryIntentReceipt = Tested<typeof isPluginConfigNativeRecoveryIntentReceipt>;

/**
 * The older form names neither primitive, slot nor images, so code that holds either form must
 * look at schemaVersion before it reads those.
 */
const isLegacyReceipt = having(
  shape({
    schemaVersion: oneOf(1),
    installationId: isPluginConfigInstallationId,
    mutationRevision: isPluginRefRevision,
    targetId: isIdentifier,
    storageRevision: isPluginRefRevision,
  }),
  hasOnlyDataMembers,
);
export const isPluginConfigRecoveryReceipt = either(isPluginConfigNativeRecoveryIntentReceipt, isLegacyReceipt);
export type PluginConfigRecoveryReceipt = Tested<typeof isPluginConfigRecoveryReceipt>;

/** Written after a target was changed. */
export const isPluginConfigNativeEffectReceipt = having(
  shape({
    schemaVersion: oneOf(2),
    installationId: isPluginConfigInstallationId,
    mutationRevision: isPluginRefRevision,
    targetId: isIdentifier,
    primitive: isPrimitive,
    slot: isSlot,
    actualTarget: isPluginConfigImageIdentity,
    /** What the slot holds now. */
    actualDisplaced: isPluginConfigImageIdentity,
  }),
  (effect) =>
    hasOnlyDataMembers(effect) &&
    fitsBefore(effect.primitive, { target: effect.actualDisplaced, slot: effect.actualTarget }),
);
/**
 * The guard above passes the images crosswise, as they lay before the change, so one rule serves
 * both receipts. After a creation actualTarget is present and actualDisplaced absent; crossed
 * over, that is an absent target and a present slot, just what fitsBefore wants for
 * 'create-no-replace'.
 */
export type PluginConfigNativeEffectReceipt = Tested<typeof isPluginConfigNativeEffectReceipt>;

interface RecoveryScope {
  readonly installationId: string;
  readonly mutationRevision: string;
  readonly targetId: string;
  readonly targetPath: string;
  readonly createdAt: number;
}

/** All that is needed to undo the change of one target. */
export interface PluginConfigRecoveryRecord extends RecoveryScope {
  readonly schemaVersion: 2;
  readonly primitive: PluginConfigNativePrimitive;
  readonly slot: PluginConfigSlot;
  /**
   * An image that can be encoded and written back, where the receipt keeps only its identity.
   */
  readonly before: PluginConfigRecoveryImage;
  readonly staged: PluginConfigRecoveryImage;
}

/**
 * Still decoded but not encoded here. It has an image of the displaced file in place of a
 * primitive and a slot.
 */
export interface LegacyPluginConfigRecoveryRecord extends RecoveryScope {
  readonly schemaVersion: 1;
  readonly before: PluginConfigRecoveryImage;
  readonly displaced: PluginConfigRecoveryImage;
  readonly staged: PluginConfigRecoveryImage;
}

/**
 * These lists are compared exactly, so a field added to a record's interface but not here makes
 * each record that carries it 'invalid'.
 */
const SCOPE_KEYS = ['schemaVersion', 'installationId', 'mutationRevision', 'targetId', 'targetPath', 'createdAt'];
const RECORD_KEYS = [...SCOPE_KEYS, 'primitive', 'slot', 'before', 'staged'];
const LEGACY_KEYS = [...SCOPE_KEYS, 'before', 'displaced', 'staged'];

/**
 * Tests what both record versions share, except schemaVersion, which the callers compare
 * themselves. Whether targetPath is absolute is judged by the rules of the platform the host runs
 * on.
 */
function isScope(record: Readonly<Record<string, unknown>>): boolean {
  const { installationId, mutationRevision, targetId, targetPath, createdAt } = record;
  return (
    isPluginConfigInstallationId(installationId) &&
    isPluginRefRevision(mutationRevision) &&
    isIdentifier(targetId) &&
    typeof targetPath === 'string' &&
    path.isAbsolute(targetPath) &&
    !targetPath.includes('\0') &&
    wholeNumber()(createdAt)
  );
}

/**
 * Gives the first problem in the order of the arguments, or null when no image has one.
 */
const firstIssue = (...images: readonly unknown[]): PluginConfigRecoveryIssue =>
  images.map(pluginConfigRecoveryImageIssue).find((issue) => issue !== null) ?? null;

/** Null unless its images fit its primitive. */
export function pluginConfigRecoveryReceiptFor(
  record: Readonly<Record<string, unknown>> | PluginConfigRecoveryRecord,
  storageRevision: string,
): PluginConfigRecoveryIntentReceipt | null {
  // The cast proves nothing, as the record may be unchecked input. The guard at the end tests the
  // fields after they have been put into a receipt.
  const { installationId, mutationRevision, targetId, primitive, slot, before, staged } =
    record as PluginConfigRecoveryRecord;
  const receipt = {
    schemaVersion: 2,
    installationId,
    mutationRevision,
    targetId,
    storageRevision,
    primitive,
    slot,
    expectedBefore: imageIdentity(before),
    staged: imageIdentity(staged),
  };
  return isPluginConfigNativeRecoveryIntentReceipt(receipt) ? freezeTree(receipt) : null;
}

/**
 * Goes from the outside in: exact keys, then scope, then whether the images fit the primitive, and
 * last the images themselves. The later steps rely on the earlier ones.
 */
export function pluginConfigRecoveryRecordIssue(record: unknown): PluginConfigRecoveryIssue {
  if (!isRecord(record) || !hasExactKeys(record, RECORD_KEYS)) return 'invalid';
  if (record['schemaVersion'] !== 2 || !isScope(record)) return 'invalid';
  // A record doesn't know its storage revision, but the receipt's guard wants one. The mutation
  // revision has just passed the same test, so it can fill the field; the receipt is built only
  // for its check and then dropped.
  const anyRevision = record['mutationRevision'] as string;
  if (!pluginConfigRecoveryReceiptFor(record, anyRevision)) return 'invalid';
  return firstIssue(record['before'], record['staged']);
}

/**
 * There is no primitive to hold the images against, so each image is only checked by itself.
 */
export function legacyRecordIssue(record: unknown): PluginConfigRecoveryIssue {
  if (!isRecord(record) || !hasExactKeys(record, LEGACY_KEYS)) return 'invalid';
  if (record['schemaVersion'] !== 1 || !isScope(record)) return 'invalid';
  return firstIssue(record['before'], record['displaced'], record['staged']);
}

/**
 * Only the images need a form of their own for storage; the other fields are copied as they are.
 * The decoder reverses this and then checks the whole record.
 */
export function encodePluginConfigRecoveryRecord(record: PluginConfigRecoveryRecord): object {
  return { ...record, before: encodeImage(record.before), staged: encodeImage(record.staged) };
}

export function decodePluginConfigRecoveryRecord(
  value: unknown,
): PluginConfigRecoveryRecord | LegacyPluginConfigRecoveryRecord | null {
  if (!pluginConfigPlainRecord(value)) return null;
  const [before, staged] = [decodeImage(value['before']), decodeImage(value['staged'])];
  if (!before || !staged) return null;
  // Whatever isn't version 1 takes this path, and the check below accepts only 2. A version 3 or a
  // missing version thus ends as null.
  if (value['schemaVersion'] !== 1) {
    // The decoded images must come after the spread to replace the encoded ones. Surplus keys are
    // carried along on purpose of the check, which then refuses the record for them.
    const record = { ...value, before, staged };
    return pluginConfigRecoveryRecordIssue(record) === null ? (record as unknown as PluginConfigRecoveryRecord) : null;
  }
  // Read only for version 1; in a version 2 record this key is surplus and makes it invalid.
  const displaced = decodeImage(value['displaced']);
  const record = { ...value, before, displaced, staged };
  return displaced && legacyRecordIssue(record) === null
    ? (record as unknown as LegacyPluginConfigRecoveryRecord)
    : null;
}
