/** What an installation has left in secrets and sessions. A removal takes it several times, to see that nothing moved. */
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { PluginPackageFold } from '#contracts/shared/product/policy.ts';
import { documentIds, inspectPluginUninstallBuffers, normalizeRetainedBufferSource } from './buffer-snapshot.ts';
import type { BufferRetentionRecord, PluginUninstallEvidence, SecretRetentionRecord } from './contract.ts';
import { succeeds, unknownEvidence } from './images.ts';
import { inspectPluginUninstallSecrets, settlePluginUninstallSecrets } from './secret-retention.ts';

export interface PluginUninstallInspection {
  readonly userDataDir: string;
  readonly machineSecretsFile: string;
  readonly packageFolds?: readonly PluginPackageFold[];
  readonly pluginId: string;
  readonly installationId: string;
  /** How many of its buffers are open with unsaved text. */
  readonly liveBuffers: number;
}

export function inspectPluginUninstallEvidence(input: PluginUninstallInspection): PluginUninstallEvidence {
  const { userDataDir, machineSecretsFile, packageFolds, pluginId, installationId, liveBuffers: dirtyLive } = input;
  const secrets = inspectPluginUninstallSecrets(userDataDir, machineSecretsFile, pluginId, packageFolds);
  const buffers = inspectPluginUninstallBuffers(userDataDir, installationId);
  // The count is supplied by the caller, so a negative or broken number must not pass as "nothing
  // open".
  if (!isWholeNumber(dirtyLive)) throw unknownEvidence();
  const [count, records] = [secrets.entries.length, buffers.entries.length];
  // With a count of zero the spread adds nothing, and the `snapshot` member is absent rather than
  // undefined.
  return {
    secrets: { count, ...(count > 0 && { snapshot: secrets }) },
    'buffer-recovery': { records, dirtyLive, ...(records > 0 && { snapshot: buffers }) },
  };
}

/** `liveBuffers` counts the dirty buffers that windows hold under one id. */
export function createPluginUninstallEvidenceInspector(
  userDataDir: string,
  machineSecretsFile: string,
  liveBuffers: (documentId: string) => number,
  packageFolds: readonly PluginPackageFold[] = [],
): (pluginId: string, installationId: string) => PluginUninstallEvidence {
  // Asks anew at each call and adds up both ids, since a buffer may be filed under either. One
  // under the own id and two under the tag make three.
  return (pluginId, installationId) =>
    inspectPluginUninstallEvidence({
      userDataDir,
      machineSecretsFile,
      packageFolds,
      pluginId,
      installationId,
      liveBuffers: documentIds(installationId).reduce((sum, id) => sum + liveBuffers(id), 0),
    });
}

/** Settles an uninstall's secrets, but only once its unsaved texts are gone, or stand as planned. */
export function settlePluginUninstallSecretEvidence(
  record: SecretRetentionRecord,
  userDataDir: string,
  buffers?: BufferRetentionRecord | null,
  packageFolds: readonly PluginPackageFold[] = [],
): boolean {
  return succeeds(() => {
    // A buffer plan for another installation says nothing about this one's texts.
    if (buffers && buffers.installationId !== record.installationId) return false;
    const snapshot = inspectPluginUninstallBuffers(userDataDir, record.installationId);
    // Kept texts must still match their plan, moved or not. After discard or export, or without
    // any plan, a single remaining record is enough to refuse.
    const areBuffersSettled =
      buffers && (buffers.choice ?? 'retain') === 'retain'
        ? normalizeRetainedBufferSource(buffers, snapshot) !== null
        : snapshot.entries.length === 0;
    // The secrets are not touched unless the buffers have passed.
    return areBuffersSettled && settlePluginUninstallSecrets(record, userDataDir, packageFolds);
  });
}

/** The evidence, if a removal may rest on it. */
export async function evidenceFor(retention: { inspect(): unknown }): Promise<PluginUninstallEvidence> {
  // `Promise.try` turns a synchronous throw into a rejection, so that plain and async inspectors
  // fail in the same way.
  const evidence = (await Promise.try(() => retention.inspect()).catch((error: unknown) => {
    // The message of a JSON syntax error can quote the text it failed on, so that error is not
    // passed on as the cause.
    throw unknownEvidence(error instanceof SyntaxError ? undefined : error);
  })) as Partial<PluginUninstallEvidence> | undefined;
  // An inspector that returns nothing ends in the refusal below instead of a type error.
  const { secrets, 'buffer-recovery': buffers } = evidence ?? {};
  if (!secrets || !buffers) throw unknownEvidence();
  if (![secrets.count, buffers.records, buffers.dirtyLive].every((count) => isWholeNumber(count))) {
    throw unknownEvidence();
  }
  // Text that is still unsaved in a window is in no snapshot yet, so the removal stops with a code
  // of its own.
  if (buffers.dirtyLive > 0) throw new Error('plugin_uninstall_dirty_buffer');
  // A count above zero needs a snapshot with just as many entries. For a count of 3 without a
  // snapshot, the comparison is undefined with 3, which fails.
  const isBacked = (count: number, snapshot?: { readonly entries: readonly unknown[] }): boolean =>
    count === 0 || snapshot?.entries.length === count;
  if (!isBacked(buffers.records, buffers.snapshot) || !isBacked(secrets.count, secrets.snapshot)) {
    throw new Error('plugin_uninstall_retention_backend_unavailable');
  }
  // Passes on the two checked members and drops whatever else the inspector returned.
  return { secrets, 'buffer-recovery': buffers };
}
