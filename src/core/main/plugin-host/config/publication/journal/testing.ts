/*
 * Builds matching sample values for tests of the mutation journal, so that a test states just what
 * it varies. A subject describes the change, and a record made from it feeds both the applied
 * result and the recovery receipt. The effect is then derived from that receipt, so intent and
 * effect agree unless a test alters one.
 */
import { createHash } from 'node:crypto';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginConfigMutationResult } from '#contracts/plugin-api/configuration/mutation-result.ts';
import type { PluginConfigNativeEffectReceipt, PluginConfigRecoveryIntentReceipt } from '../receipts.ts';
import type { PluginConfigMutationRecord, PluginConfigMutationSubject } from './record.ts';

export const digestOfText = (text: string): string => `sha256:${createHash('sha256').update(text).digest('hex')}`;

export function subjectOf(
  idempotencyKey: string,
  changes: Partial<PluginConfigMutationSubject> = {},
): PluginConfigMutationSubject {
  // The changes are spread last and override any field, the key included. Nothing derives requests
  // from targetIds, so a test that changes one passes the other too.
  return {
    installationId: 'installation',
    packageDigest: digestOfText('package'),
    catalogueDigest: digestOfText('catalogue'),
    idempotencyKey,
    targetIds: ['one', 'two'],
    requests: [{ localId: 'one' }, { localId: 'two' }],
    ...changes,
  };
}

export function appliedResultOf(record: PluginConfigMutationRecord): PluginConfigMutationResult {
  const targets = record.targetIds.map((localId) => ({ localId, state: 'applied' }) as const);
  return { outcome: 'applied', mutationRevision: record.mutationRevision, targets };
}

/**
 * Digest and size alone depend on the text: 'one' gives 3 bytes, and device, inode and time stay
 * the same for every text.
 */
const identityOf = (text: string) =>
  ({
    state: 'present',
    identity: {
      digest: digestOfText(text),
      bytes: Buffer.byteLength(text),
      device: '1',
      inode: '2',
      mtimeNs: '3',
      mode: 0o100600,
      linkCount: 1,
    },
  }) as const;

/** Of a target that is to be created. */
export function absentReceiptOf(
  { installationId, mutationRevision }: PluginConfigMutationRecord,
  targetId: string,
): PluginConfigRecoveryIntentReceipt {
  return {
    schemaVersion: 2,
    installationId,
    mutationRevision,
    targetId,
    storageRevision: mintPluginRefHandle(),
    primitive: 'create-no-replace',
    slot: { slotRevision: '0'.repeat(32) },
    expectedBefore: { state: 'absent' },
    staged: identityOf(targetId),
  };
}

/**
 * What the intent staged becomes the actual target, and what it expected before becomes the
 * displaced side.
 */
export function effectOf(receipt: PluginConfigRecoveryIntentReceipt): PluginConfigNativeEffectReceipt {
  const { storageRevision: _storageRevision, expectedBefore, staged, ...rest } = receipt;
  return { ...rest, actualTarget: staged, actualDisplaced: expectedBefore };
}
