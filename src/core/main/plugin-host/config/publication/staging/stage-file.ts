/*
 * Reads a target's present state and builds the stage that can later replace it. `targetBefore`
 * supplies the `before` image; `stageText` writes the new text to a staged file, reads that back
 * as the `staged` image, and derives from the two images which primitive the recovery record
 * names. `unchangedStage` is the short way when there is nothing to write. The file system step,
 * the slot revision and the clock come in through `StagedFilePorts`, so a caller can replace them.
 */
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { capturePluginConfigRecoveryImage } from '../capture.ts';
import {
  configTargetRefusal,
  type ConfigRefusal,
  type ConfigStageQuestion,
  type ConfigStage,
  type ConfigStageAnswer,
  type ConfigStagePreview,
  stageIdOf,
} from '../contract.ts';
import { ABSENT, type PluginConfigRecoveryImage } from '../images.ts';
import type { PluginConfigRecoveryRecord } from '../receipts.ts';
import { createPluginConfigStagedFile, mintPluginConfigSlotRevision } from '../staged-file.ts';

/**
 * Keeps the permission bits of a mode and drops the file type: 0o100644 & 0o7777 gives 0o644.
 */
const PERMISSIONS = 0o7777;
const PRIVATE_MODE = 0o600;
const ORDINARY_MODE = 0o644;

export interface StagedFilePorts {
  readonly createStagedFile: typeof createPluginConfigStagedFile;
  readonly slotRevision: () => string;
  readonly now: () => number;
}

export const STAGED_FILE_PORTS: StagedFilePorts = {
  createStagedFile: createPluginConfigStagedFile,
  slotRevision: mintPluginConfigSlotRevision,
  now: Date.now,
};

/** The file as it is now, or the refusal for one that can't be changed. */
export async function targetBefore(
  file: string,
  maxBytes: number,
): Promise<{ readonly ok: true; readonly image: PluginConfigRecoveryImage } | ConfigRefusal> {
  const capture = await capturePluginConfigRecoveryImage(file, maxBytes);
  if (capture.ok) return capture;
  // Staleness keeps its own code; any other failure of the capture is reported as unavailable.
  return configTargetRefusal(capture.code === 'stale' ? 'config_target_stale' : 'config_target_unavailable');
}

export function unchangedStage(
  { request, entry }: ConfigStageQuestion,
  preview: ConfigStagePreview,
  before: PluginConfigRecoveryImage,
): ConfigStage {
  // Both images are the same object and there is no recovery record, because no staged file was
  // made.
  return Object.freeze({ request, ...(entry ? { entry } : {}), preview, before, staged: before, recovery: null });
}

/** Lays the new text beside the target, or only notes the removal for null. */
export async function stageText(
  question: ConfigStageQuestion,
  targetPath: string,
  text: string | null,
  preview: ConfigStagePreview,
  before: PluginConfigRecoveryImage,
  ports: StagedFilePorts,
): Promise<ConfigStageAnswer> {
  const { request, entry, context, mutationRevision, noteStaged } = question;
  let staged: PluginConfigRecoveryImage = ABSENT;
  // This revision stands for a removal, which has no staged file. With a text, the staged file's
  // own revision replaces it below.
  let slotRevision = ports.slotRevision();
  if (text !== null) {
    const newMode = preview.secret ? PRIVATE_MODE : ORDINARY_MODE;
    // An existing file hands its permission bits to its replacement. The defaults for a new file
    // apply when nothing stands at the target.
    const mode = before.state === 'present' ? before.identity.mode & PERMISSIONS : newMode;
    const file = await ports.createStagedFile(targetPath, text, mode, noteStaged, ports.slotRevision);
    // The image is taken from the disk rather than from `text`, so the record describes the file
    // that was really written.
    const capture = file && (await capturePluginConfigRecoveryImage(file.path));
    if (!capture?.ok || capture.image.state === 'absent') return configTargetRefusal('config_target_unavailable');
    ({ slotRevision } = file!);
    staged = capture.image;
  }
  // A null text leaves `staged` absent and gives a displacement, whatever stood there before. A
  // text for an absent target gives a creation, and a text for a present one an exchange.
  const primitive =
    staged.state === 'absent' ? 'displace-no-replace' : before.state === 'absent' ? 'create-no-replace' : 'exchange';
  const recovery: PluginConfigRecoveryRecord = Object.freeze({
    schemaVersion: 2,
    installationId: context.installationId,
    mutationRevision,
    targetId: stageIdOf(question),
    targetPath,
    createdAt: ports.now(),
    primitive,
    slot: freezeTree({ slotRevision }),
    before,
    staged,
  });
  const stage: ConfigStage = { request, ...(entry ? { entry } : {}), preview, before, staged, recovery };
  return { ok: true, stage: Object.freeze(stage) };
}
