/**
 * A removal: the plan, the journal record, the drain, the barrier, and only then what can't be undone. From the
 * barrier on it goes forward only; what a failure or a crash leaves, the next recovery finishes.
 */
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { pluginUpdateDocumentReplacement } from '#contracts/plugin-api/updates/document-replacement.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { holdCrossProcessFilesSync } from '../../../filesystem/durable/file-lease.ts';
import { LEASE_RETRY_MAX_MS, LEASE_WAIT_MS } from '../../../filesystem/durable/limits.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { uninstallTombstoneSegment } from '../../../workspace/store/uninstall-decisions.ts';
import type { PluginUninstallOptions } from '../../manager/ports.ts';
import type { DiscloseImpact, PluginOperationInput } from '../installation/contract.ts';
import type { PluginInstallCoordinator } from '../installation/coordinator.ts';
import { installRefusal } from '../installation/refusals.ts';
import type { PlanRefusal } from '../updates/rules/plans.ts';
import { bufferImagePath, bufferRetentionRecord, sessionFiles } from './buffer-snapshot.ts';
import type { PluginUninstallEvidence } from './contract.ts';
import { evidenceFor } from './evidence.ts';
import { provenExportTarget } from './exports.ts';
import { look, workspaceFiles } from './images.ts';
import { measurePluginDirectory, planPluginUninstallRetention, pluginRetentionRoom } from './retention-plan.ts';
import { secretImagePath, secretRetentionRecord } from './secret-retention.ts';

export interface PluginRemoval extends PluginUninstallOptions {
  readonly installs: PluginInstallCoordinator;
  /** Asks about what other plugins lose with this one. */
  readonly disclose: DiscloseImpact;
  /** The private data can't be kept. Answers whether the person lets it go. */
  readonly confirmDiscard: () => Promise<boolean>;
  /** Removes what migrations have kept of the plugin's data. */
  readonly forgetMigrations: () => Promise<void>;
}

interface MeasuredDirectory {
  readonly dir: string;
  readonly bytes: number | null;
}

/** What the person has decided on. */
interface Preflight {
  readonly evidence: PluginUninstallEvidence;
  readonly measured: readonly MeasuredDirectory[];
  readonly neededBytes: number;
  readonly record: Pick<PluginOperationInput, 'kept' | 'secretRetention' | 'bufferRetention' | 'retains'>;
}

/** Within the installer's turn. False when there is no such package, or the person has stepped back. */
export async function uninstallPluginPackage(removal: PluginRemoval): Promise<boolean> {
  const { id: pluginId, destination: target, installs, disclose } = removal;
  installs.open();
  if (!look(target)) return false;
  const planned = await preflight(removal);
  if (!planned) return false;
  const releaseRemoteStaging = await removal.holdRemoteStaging();
  try {
    const opId = installs.begin({ kind: 'uninstall', pluginId, target, disclose, ...planned.record });
    try {
      const replacement = pluginUpdateDocumentReplacement(pluginId, null, true);
      if (!(await installs.transaction().barrier(opId, replacement))) {
        const refusal = installs.refusalOf(opId);
        if (refusal?.code !== 'compatibility_impact') throw removalRefused(refusal);
        installs.abort(opId);
        return false;
      }
      await passRemovalBarrier(removal, planned);
    } catch (error) {
      installs.abort(opId);
      throw error;
    }
    await remove(removal, opId, planned);
    await installs.commit(opId);
    return true;
  } finally {
    if (typeof releaseRemoteStaging === 'function') releaseRemoteStaging();
  }
}

async function preflight({ dataDirs, retention, confirmDiscard }: PluginRemoval): Promise<Preflight | null> {
  const { attended, choice, tombstoneRoot, installationId, secretExportPath, bufferExportPath } = retention;
  const userDataDir = path.dirname(tombstoneRoot);
  const evidence = await evidenceFor(retention);
  const measured = measure(dataDirs());
  const sizes = measured.map(({ bytes }) => bytes);
  const bytes = sizes.includes(null) ? null : sizes.reduce<number>((sum, size) => sum + size!, 0);
  const planWith = (privateData: 'retain' | 'discard') =>
    planPluginUninstallRetention({
      persisted: { ...evidence, 'private-data': { bytes } },
      quota: { availableBytes: pluginRetentionRoom(tombstoneRoot) },
      attended,
      choice: { ...choice, 'private-data': privateData },
      exportable: [
        ...(secretExportPath ? ['secrets' as const] : []),
        ...(bufferExportPath ? ['buffer-recovery' as const] : []),
      ],
    });
  let plan = planWith('retain');
  if (!plan.ok && plan.code.startsWith('uninstall_retention_quota_')) {
    if (!(await confirmDiscard())) return null;
    plan = planWith('discard');
  }
  if (!plan.ok) throw new Error(`plugin_${plan.code}`);

  const secretFile = plan.export.includes('secrets') ? provenExportTarget(secretExportPath!, userDataDir) : undefined;
  const bufferFile = plan.export.includes('buffer-recovery')
    ? provenExportTarget(bufferExportPath!, userDataDir, secretFile)
    : undefined;
  const [secrets, buffers] = [evidence.secrets.snapshot, evidence['buffer-recovery'].snapshot];
  const secretImage = secretImagePath(userDataDir, installationId, choice.secrets);
  const bufferImage = bufferImagePath(userDataDir, installationId);
  const keptRoot = path.join(tombstoneRoot, uninstallTombstoneSegment(installationId));
  const kept = (plan.retain.includes('private-data') ? measured : []).map(({ dir: from }) => ({
    from,
    to: path.join(keptRoot, path.relative(userDataDir, from)),
  }));
  return {
    evidence,
    measured,
    neededBytes: plan.retainedBytes + (plan.retain.includes('secrets') ? secrets!.bytes : 0),
    record: {
      kept,
      retains: plan.retain,
      secretRetention:
        secrets && secretRetentionRecord(secrets, installationId, secretImage, choice.secrets, secretFile),
      bufferRetention: buffers && bufferRetentionRecord(buffers, bufferImage, choice['buffer-recovery'], bufferFile),
    },
  };
}

/** Throws when anything that the person decided on has changed during the drain. */
async function passRemovalBarrier(
  removal: PluginRemoval,
  { evidence, measured, neededBytes }: Preflight,
): Promise<void> {
  const { retention } = removal;
  if (await removal.hasOutstandingAgentWorkspace())
    throw new Error('plugin_uninstall_agent_workspace_recovery_pending');
  const userDataDir = path.dirname(retention.tombstoneRoot);
  const machineFile = evidence.secrets.snapshot?.machineFile ?? [];
  await untilUnheld([sessionFiles(userDataDir), workspaceFiles(userDataDir, 'secrets.json'), machineFile].flat());
  const now = await evidenceFor(retention);
  const isUnchanged =
    now.secrets.snapshot?.digest === evidence.secrets.snapshot?.digest &&
    now['buffer-recovery'].snapshot?.digest === evidence['buffer-recovery'].snapshot?.digest &&
    // One that the plugin made only now is part of no plan: it would stay behind.
    JSON.stringify(measure(removal.dataDirs())) === JSON.stringify(measured);
  if (!isUnchanged) throw new Error('plugin_uninstall_retention_evidence_changed');
  if ((pluginRetentionRoom(retention.tombstoneRoot) ?? -1) < neededBytes) {
    throw new Error('plugin_uninstall_retention_quota_exceeded');
  }
}

/** It yields to nothing before the settlements are done, so the barrier's findings still stand for them. */
async function remove(removal: PluginRemoval, opId: string, { record }: Preflight): Promise<void> {
  const { installs } = removal;
  try {
    // First, since this switches it off: a plugin that is half removed must not run again.
    removal.removeState();
    const isSettled =
      (!record.bufferRetention || installs.settleUninstallBuffers(opId)) &&
      (!record.secretRetention || installs.settleUninstallSecrets(opId)) &&
      (!record.bufferRetention || installs.finishUninstallBuffers(opId));
    if (!isSettled) throw installRefusal('plugin_uninstall_retention_recovery_pending');
    installs.removeUninstalled(opId);
    removal.forgetConsent();
    removal.forgetRuntime();
    await removal.forgetMigrations();
  } catch (error) {
    // The journal record stays open, but those who were drained with the plugin may go on.
    installs.transaction().abandon(opId);
    throw error;
  }
}

/** The settlements can't wait for a write of this very process, such as the save that follows a drain. */
async function untilUnheld(files: readonly string[]): Promise<void> {
  const deadline = performance.now() + LEASE_WAIT_MS;
  for (let pauseMs = 0; ; pauseMs = LEASE_RETRY_MAX_MS) {
    await delay(pauseMs);
    try {
      holdCrossProcessFilesSync(files, { maxWaitMs: 0 }).release();
      return;
    } catch (error) {
      if (errorCode(error) !== 'EBUSY' || performance.now() > deadline) throw error;
    }
  }
}

function removalRefused(refusal: PlanRefusal | null): Error {
  const { code = 'update_not_admitted', impact } = refusal ?? {};
  if (code !== 'update_consumer_broken') return new Error(t('pluginErrors.removalRefused', { code }));
  return new Error(t('pluginErrors.removalConsumerBroken', { consumers: impact?.consumers.join(', ') ?? '' }));
}

function measure(directories: readonly string[]): MeasuredDirectory[] {
  return directories.toSorted().map((dir) => ({ dir, bytes: measurePluginDirectory(dir) }));
}
