/*
 * Ends a transfer binding. For a completed one, settleTransferBinding first asks
 * verifiedUploadSeal whether the upload side was read whole, then takes the write slots in order:
 * seal present, target unchanged, staging file renamed into place, target consumed. An error on
 * that path is logged and turns the outcome into 'failed' rather than reaching the caller, and an
 * outcome other than 'completed' has the staging files removed. Apart from that, a capacity check
 * compares the open bindings with the limits before another is admitted.
 */
import { chmodSync, closeSync, fsyncSync, lstatSync, openSync } from 'node:fs';
import path from 'node:path';
import { PLUGIN_REF_POLICY } from '#contracts/plugin-api/contracts/ref-policy.ts';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginSidecarTransferOutcome } from '#contracts/plugin-api/workers/sidecar-transfer.ts';
import { transferTargetIdentity } from '../../resources/targets/identity.ts';
import type {
  TransferBinding,
  TransferDurability,
  TransferFileSystem,
  TransferSeal,
  TransferTargetSlot,
} from './contract.ts';
import { transferFault } from './errors.ts';

export interface TransferPublication {
  readonly outcome: PluginSidecarTransferOutcome;
  readonly bytes: number;
  readonly digest?: string;
  /** These two come together. */
  readonly location?: PluginRef;
  readonly achievedDurability?: TransferDurability;
}

/** Nothing without a source, or when one was not read whole. */
export function verifiedUploadSeal(binding: TransferBinding): TransferSeal | undefined {
  let seal: TransferSeal | undefined;
  for (const { direction, field } of binding.slots) {
    if (direction !== 'read') continue;
    try {
      // A field without a credit gives undefined and a seal that is refused throws; both come out
      // as undefined, so the caller has one case to handle.
      seal = binding.sourceCredits.get(field)?.seal();
    } catch {
      return undefined;
    }
    if (!seal) return undefined;
  }
  return seal;
}

/** Answers the open directory, for a second flush. */
export function openParentFlush(destination: string): number {
  const directory = openSync(path.dirname(destination), 'r');
  try {
    fsyncSync(directory);
    return directory;
  } catch (error) {
    // On success the descriptor belongs to the caller, who must close it. On failure nobody else
    // knows of it, so it is closed here.
    closeSync(directory);
    throw error;
  }
}

/** The new file may be read by whoever could read the old one. */
function keepMode(staging: string, destination: string): void {
  // A symbolic link is not followed and so is no regular file: its mode is not copied, nor is that
  // of a folder.
  const replaced = lstatSync(destination, { throwIfNoEntry: false });
  if (!replaced?.isFile()) return;
  try {
    // The mask keeps the nine permission bits and drops the file type: 0o100644 becomes 0o644.
    chmodSync(staging, replaced.mode & 0o777);
  } catch {
    // A memory card has no modes to keep.
  }
}

function replaceDestination(
  { hostPath, destination }: TransferTargetSlot,
  fileSystem: TransferFileSystem,
  durability: TransferDurability,
): TransferDurability {
  // Has to come before the rename, which takes the old file and its mode away.
  keepMode(hostPath, destination);
  if (durability === 'atomic') {
    fileSystem.rename(hostPath, destination);
    return 'atomic';
  }
  // Windows flushes no directory: there the first flush refuses, which the caller hears as a failed transfer.
  const directory = openParentFlush(destination);
  try {
    fileSystem.rename(hostPath, destination);
    try {
      // This second flush puts the rename itself on the disk. When it fails the file is already in
      // place, so the weaker 'atomic' is reported instead of an error.
      fsyncSync(directory);
      return 'fsynced';
    } catch {
      return 'atomic';
    }
  } finally {
    closeSync(directory);
  }
}

function assertTargetStands({ resolver }: TransferBinding, { destination, targetIdentity }: TransferTargetSlot): void {
  // The path must still be authorized under exactly the same name, and what stands there must have
  // the identity noted in the slot. This runs right before the rename to keep the gap between look
  // and replacement short.
  const isSame =
    resolver.authorizeWrite(destination) === destination && transferTargetIdentity(destination) === targetIdentity;
  if (!isSame) throw transferFault('transfer_target_changed');
}

/** Publishes the sealed downloads of a completed binding. Of any other it leaves nothing. */
export function settleTransferBinding(
  binding: TransferBinding,
  requested: PluginSidecarTransferOutcome,
  fileSystem: TransferFileSystem,
  durability: TransferDurability = 'atomic',
): TransferPublication {
  const targets = binding.slots.filter((slot) => slot.direction === 'write');
  const uploaded = requested === 'completed' ? verifiedUploadSeal(binding) : undefined;
  // With source leases and no upload seal, a requested 'completed' becomes 'failed'. Without
  // leases a missing seal is normal, as for a binding that only downloads.
  let outcome = requested === 'completed' && binding.sourceLeases.size > 0 && !uploaded ? 'failed' : requested;
  let seal: TransferSeal | undefined;
  let location: PluginRef | undefined;
  let achieved = durability;
  if (outcome === 'completed') {
    try {
      for (const slot of targets) {
        const written = binding.sinkCredits.get(slot.field)?.verifiedSeal();
        if (!written) throw transferFault('transfer_download_unsealed');
        assertTargetStands(binding, slot);
        achieved = replaceDestination(slot, fileSystem, durability);
        seal = written;
        if (binding.quotaClass === 'legacy') binding.resolver.spendTarget(slot.target);
        else if (binding.resolver.completeTarget) location = binding.resolver.completeTarget(slot.target);
        else throw transferFault('transfer_target_unknown');
      }
    } catch (error) {
      console.error('[plugins] a transfer was not published:', error);
      outcome = 'failed';
    }
  }
  // A binding that only uploads has no sink to take size and digest from, so the seal of its
  // source supplies them.
  if (outcome === 'completed' && targets.length === 0) seal = uploaded;
  if (outcome !== 'completed') {
    for (const { hostPath } of targets) {
      try {
        fileSystem.remove(hostPath);
      } catch {
        // The broker tries again, and at the next start.
      }
    }
  }
  return Object.freeze({
    outcome,
    bytes: seal?.bytes ?? binding.loaded,
    ...(seal && { digest: seal.digest }),
    ...(location && { location, achievedDurability: achieved }),
  });
}

/** Whether one more binding fits. */
export function hasTransferBindingCapacity(
  bindings: readonly Pick<TransferBinding, 'pluginId' | 'quotaClass'>[],
  pluginId: string,
  declared: boolean,
  legacyPerPackage: number,
  legacyApplication: number,
): boolean {
  const { parent, application } = PLUGIN_REF_POLICY.SidecarTransferRef.capacity;
  const own = bindings.filter((one) => one.pluginId === pluginId);
  // A policy without an application limit counts as a limit of 0, so nothing fits.
  if (bindings.length >= (application ?? 0)) return false;
  // A declared binding is measured against every open binding of its plugin, legacy ones included.
  // With a limit of 4, three open ones leave room for one more.
  if (declared) return own.length < parent;
  const isLegacy = ({ quotaClass }: Pick<TransferBinding, 'quotaClass'>): boolean => quotaClass === 'legacy';
  return own.filter(isLegacy).length < legacyPerPackage && bindings.filter(isLegacy).length < legacyApplication;
}
