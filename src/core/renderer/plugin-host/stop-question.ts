import { t } from '#contracts/shared/i18n/translation.ts';
import { confirmDialog } from '../ui/dialogs/confirm-dialog.ts';

/** False when the person would rather save first what only the plugin has of the files named. */
export async function mayStopWithUnsaved(titles: readonly string[]): Promise<boolean> {
  const title = titles.join(', ');
  const ok = (): string => t('pluginTabs.stopAnyway');
  return title === '' || confirmDialog(() => t('pluginTabs.unsavedInPlugin', { title }), { ok, danger: true });
}
