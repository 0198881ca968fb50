/*
 * Asks the host for the state of updates and turns its phase into one reaction: a download in the
 * background, an offer to open the installer's address, a message, or nothing when a download is
 * already running or ready. All effects go through the ports, so the functions keep no state
 * between calls.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { UpdateState } from '#contracts/shared/channels/updates.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { confirmDialog } from '../../ui/dialogs/confirm-dialog.ts';

export interface UpdateCheckPorts {
  readonly host: Pick<HostApi, 'updateCheck' | 'updateDownload'>;
  readonly notify: (message: string, isError?: boolean) => void;
  readonly runBackground: (label: string, operation: () => Promise<unknown>) => void;
  readonly openUrl: (url: string) => void;
}

/** The check that a person asks for. Unlike the one at the start it tells every outcome, and begins the download. */
export async function checkForUpdates(ports: UpdateCheckPorts): Promise<void> {
  const state = await ports.host.updateCheck();
  switch (state.phase) {
    case 'available':
      // Only an update that can be installed from here is downloaded; otherwise the person is sent
      // to the download address.
      return state.canInstall ? startDownload(ports, state) : offerInstaller(ports, state);
    case 'downloading':
    case 'ready':
      return;
    case 'error':
      return ports.notify(state.message ?? '', true);
    case 'current':
      return ports.notify(t('update.upToDate'));
    default:
      return ports.notify(t('update.unavailable'));
  }
}

function startDownload({ host, notify, runBackground }: UpdateCheckPorts, { version = '' }: UpdateState): void {
  runBackground('download the update', async () => {
    // A failed download can come back as a phase instead of a rejection, so it has to be read from
    // the result.
    const { phase, message = '' } = await host.updateDownload();
    if (phase === 'error') notify(message, true);
  });
  notify(t('update.available', { version }));
}

async function offerInstaller(ports: UpdateCheckPorts, { version = '', downloadUrl }: UpdateState): Promise<void> {
  const title = (): string => t('update.availableManual', { version });
  // Without an address there is nothing to open, so the dialog is reduced to a plain message.
  if (!downloadUrl) return ports.notify(title());
  const options = { hint: () => t('update.manualHint'), details: downloadUrl, ok: () => t('update.download') };
  if (await confirmDialog(title, options)) ports.openUrl(downloadUrl);
}
