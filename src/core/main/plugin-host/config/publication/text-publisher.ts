/*
 * Builds the function that writes a target's text on behalf of a plugin. It reads the file anew,
 * compares it with the snapshot that the text was made from, and hands the text and the fresh
 * image to the publication. It returns nothing on success; a refusal or an outcome other than
 * applied becomes a coded error.
 */
import { decodeConfigText } from '#contracts/plugin-api/configuration/parser-tasks.ts';
import { codedError } from '../../services/contract.ts';
import type { PublishConfigText } from '../catalog/target-ports.ts';
import type { ConfigApplyContext } from './contract.ts';
import { targetBefore } from './staging/stage-file.ts';
import type { createTextPublication } from './text-publication.ts';

const FAILURES = {
  stale: 'config_target_stale',
  unavailable: 'config_target_unavailable',
  'recovery-required': 'config_target_recovery_required',
} as const;

/** Writes a target's text over the one that it was made from, and over no other. */
export function createConfigTextPublisher(
  publish: ReturnType<typeof createTextPublication>,
  contextOf: (pluginId: string) => ConfigApplyContext | null,
): PublishConfigText {
  return async (location, text, { pluginId, targetId, snapshot, secret }) => {
    const context = contextOf(pluginId);
    if (!context) throw codedError(FAILURES.unavailable);
    const before = await targetBefore(location.handle, location.maxCurrentBytes);
    if (!before.ok) throw codedError(before.code);
    const { image } = before;
    // Null stands for an absent file and differs from an empty one. If the snapshot is null and an
    // empty file has since appeared, the comparison fails and nothing is written.
    if ((image.state === 'present' ? decodeConfigText(image.bytes) : null) !== snapshot) {
      throw codedError(FAILURES.stale);
    }
    const { outcome } = await publish({
      context,
      localId: targetId,
      targetPath: location.handle,
      before: image,
      text: location.wholeFile && text === '' ? null : text,
      secret,
      requests: { targetId },
    });
    if (outcome !== 'applied') throw codedError(FAILURES[outcome]);
  };
}
