import { isDeepStrictEqual } from 'node:util';
import type { Vault } from '#contracts/shared/shell/index.ts';
import { transferFault } from '../sidecar/errors.ts';
import { isRemoteStagingMaterial, type RemoteStagingJournalRow, type RemoteStagingMaterial } from './contract.ts';
import { MAX_SEALED_RECEIPT_BYTES } from './limits.ts';

/** Its key may lie in a file of the person's own: that encrypts too. */
export function assertStagingVault(vault: Vault): void {
  if (!vault.available()) throw transferFault('staging_journal_unavailable');
}

export function sealStagingMaterial(vault: Vault, material: RemoteStagingMaterial): string {
  let sealed: Uint8Array;
  try {
    sealed = vault.encrypt(JSON.stringify(material));
  } catch (cause) {
    throw transferFault('staging_journal_unavailable', { cause });
  }
  if (sealed.length === 0 || sealed.length > MAX_SEALED_RECEIPT_BYTES) throw transferFault('staging_receipt_invalid');
  return Buffer.from(sealed).toString('base64');
}

/** Undefined for a row without a receipt. */
export function openStagingMaterial(vault: Vault, row: RemoteStagingJournalRow): RemoteStagingMaterial | undefined {
  if (row.sealedReceipt === undefined) return undefined;
  let material: unknown;
  try {
    material = JSON.parse(vault.decrypt(Buffer.from(row.sealedReceipt, 'base64')));
  } catch (cause) {
    throw transferFault('staging_receipt_corrupt', { cause });
  }
  if (isRemoteStagingMaterial(material) && isOfRow(material, row)) return material;
  throw transferFault('staging_receipt_corrupt');
}

function isOfRow(
  { transfer, inputDigest, artifact, subject }: RemoteStagingMaterial,
  row: RemoteStagingJournalRow,
): boolean {
  const isSame = transfer === row.transfer && inputDigest === row.inputDigest && artifact === row.artifact;
  return isSame && isDeepStrictEqual({ ...subject }, { ...row.subject });
}
