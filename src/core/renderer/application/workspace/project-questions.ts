import { t } from '#contracts/shared/i18n/translation.ts';
import type { chooseDialog } from '../../ui/dialogs/choose-dialog.ts';

/** Whether a folder opens beside the present one or in its place; null for neither. */
export async function askHowToOpen(
  choose: typeof chooseDialog,
  current: string,
  name: string,
): Promise<'attach' | 'replace' | null> {
  const answer = await choose<'attach' | 'replace' | 'cancel'>(() => t('workspace.openTitle', { name }), {
    hint: () => t('workspace.openHint', { current }),
    options: [
      { id: 'replace', label: () => t('workspace.replace'), primary: true },
      { id: 'attach', label: () => t('workspace.attach') },
    ],
    dismissId: 'cancel',
  });
  return answer === 'cancel' ? null : answer;
}

/** Whether to leave a project although the unsaved text of some documents is stored nowhere. */
export async function askAboutLeavingUnsaved(choose: typeof chooseDialog, names: readonly string[]): Promise<boolean> {
  const answer = await choose<'leave' | 'stay'>(() => t('workspace.notKeptTitle'), {
    hint: () => t('workspace.notKeptHint', { names: names.join(', ') }),
    options: [{ id: 'leave', label: () => t('workspace.leave'), danger: true }],
    dismissId: 'stay',
  });
  return answer === 'leave';
}
