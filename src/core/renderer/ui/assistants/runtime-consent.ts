import { t } from '#contracts/shared/i18n/translation.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import { chooseDialog } from '../dialogs/choose-dialog.ts';

/** Whether agents may have what a program, a run or a profile has shown. `data` is all that they would get. */
export async function mayShareRuntimeContext(
  choice: SettingsSnapshot['ai.runtimeContext'],
  data: unknown,
  notify: (message: string, isError: boolean) => void,
): Promise<boolean> {
  if (choice === 'never') notify(t('ai.context.never'), true);
  if (choice !== 'ask') return choice === 'always';
  const answer = await chooseDialog<'send' | 'cancel'>(() => t('ai.context.title'), {
    hint: () => t('ai.context.hint'),
    details: JSON.stringify(data, null, 2),
    options: [{ id: 'send', label: () => t('ai.context.send'), primary: true }],
    dismissId: 'cancel',
  });
  return answer === 'send';
}
