import type { UpdateState } from '#contracts/shared/channels/updates.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { checkForUpdates } from '../../application/updates/check-for-updates.ts';
import type { StatusItem } from '../../ui/statusbar/status-bar.ts';
import type { WindowFeature, WorkbenchServices } from './contract.ts';

type Services = Pick<WorkbenchServices, 'hostApi' | 'status' | 'notify' | 'runBackground'>;

/** The command that checks for updates, and the place in the status bar that follows one. */
export function composeUpdates({ hostApi, status, notify, runBackground }: Services): WindowFeature {
  // The host asks before it gives an address to the system's browser.
  const openUrl = (url: string): void => void window.open(url, '_blank', 'noopener');
  const check = (): void =>
    runBackground('check for updates', () => checkForUpdates({ host: hostApi, notify, runBackground, openUrl }));
  const install = (): void =>
    runBackground('install the update', async () => {
      if (await hostApi.updateInstall()) return;
      const { phase, message = '' } = await hostApi.updateCurrent();
      if (phase === 'error') notify(message, true);
    });

  const itemOf = ({ phase, version, percent = 0, message }: UpdateState): Omit<StatusItem, 'id'> | undefined => {
    // A check at the start that found no network is not worth a word.
    if (version === undefined) return undefined;
    if (phase === 'downloading') return { text: t('update.statusDownloading', { version, percent }) };
    if (phase === 'ready') return { text: t('update.statusReady', { version }), isAccented: true, run: install };
    if (phase !== 'error') return { text: t('update.statusAvailable', { version }), run: check };
    return { text: [{ text: t('update.statusFailed'), severity: 'error' }], title: message, run: check };
  };
  let state: UpdateState | undefined;
  const show = (next = state): void => {
    state = next;
    const item = state && itemOf(state);
    status.bar.set('update', item ? [{ id: 'update', ...item }] : []);
  };
  runBackground('read the update state', async () => show(await hostApi.updateCurrent()));
  return { routes: { 'check-updates': check }, refreshLabels: () => show(), dispose: hostApi.onUpdateState(show) };
}
