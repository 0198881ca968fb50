import { t } from '#contracts/shared/i18n/translation.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { chooseDialog } from '../dialogs/choose-dialog.ts';

/** Whether agents may have what a program, a run or a profile of the project shows. `data` is all that they would get. */
export async function mayShareRuntimeContext(
  host: Pick<HostApi, 'ideRuntimeReadConsent'>,
  root: string,
  data: unknown,
  notify: (message: string, isError: boolean) => void,
): Promise<boolean> {
  const choice = await host.ideRuntimeReadConsent(root);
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
