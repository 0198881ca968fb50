import { t } from '#contracts/shared/i18n/translation.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { confirmDialog } from '../../dialogs/confirm-dialog.ts';
import type { HistoryEntry, ImagePreview, TimelinePorts } from './contract.ts';

/**
 * Brings a file back to a checkpoint, after asking. `isCurrent` tells whether the person still looks at the same file
 * with the same text. Answers whether the file was restored.
 */
export async function restoreImage(
  ports: TimelinePorts,
  filePath: string,
  entry: HistoryEntry,
  isCurrent: () => boolean,
): Promise<boolean> {
  const { historyImages } = ports;
  let preview: ImagePreview | null | undefined;
  try {
    preview = await historyImages?.preview(filePath, entry.id);
    if (!historyImages || !isUsable(preview, entry)) throw new Error('checkpoint_history_unavailable');
  } catch (error) {
    if (!isCurrent()) return false;
    console.error('[timeline] a checkpoint could not be looked at:', error);
    ports.notify(t('timeline.readFailed'), true);
    return false;
  }
  if (!isCurrent()) return false;
  const isAbsence = preview.restores === 'absence';
  const isAccepted = await confirmDialog(
    () => t(isAbsence ? 'timeline.deleteFileTitle' : 'timeline.restoreFileTitle'),
    {
      hint: () => t('timeline.restoreFileHint'),
      ok: () => t('timeline.restore'),
      danger: isAbsence,
    },
  );
  if (!isAccepted || !isCurrent()) return false;
  try {
    await historyImages.restore(preview);
    return true;
  } catch (error) {
    // Told wherever the person is by now: the file is not what they asked for.
    console.error('[timeline] a checkpoint could not be restored:', error);
    ports.notify(t('timeline.restoreFailed', { name: baseName(filePath) }), true);
    return false;
  }
}

function isUsable(preview: ImagePreview | null | undefined, { id }: HistoryEntry): preview is ImagePreview {
  return preview?.historyId === id && preview.token !== '' && ['absence', 'bytes'].includes(preview.restores);
}
