/*
 * Puts one update coordinator behind the channels and passes its state on to the windows. The
 * coordinator decides when to check, download and install; the ports given to it here load the
 * updater, ask the release gate, quit the application and hand over a downloaded file. Cancelling
 * a quit is reported back to it, and shutdown lets it finish.
 */
import path from 'node:path';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { updateChannels } from '#contracts/shared/channels/updates.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Shell } from '#contracts/shared/shell/index.ts';
import { UpdateCoordinator } from '../updates/update-coordinator.ts';
import type { HostFeature, HostServices } from './feature.ts';

/** Updates of the application. A packaged build looks for one at its start, and downloads only when asked. */
export function composeUpdates(host: HostServices): HostFeature {
  const updates = createMainUpdateCoordinator(host);
  host.channels.handle(updateChannels.updateCurrent, () => updates.current);
  host.channels.handle(updateChannels.updateCheck, () => updates.check());
  host.channels.handle(updateChannels.updateDownload, () => updates.download());
  host.channels.handle(updateChannels.updateInstall, () => updates.install());
  return {
    // Checks only if both conditions hold; otherwise the value is false and the start has nothing
    // to wait for.
    onStarted: () => host.shell.info.packaged && host.settings.get()['update.checkOnStartup'] && updates.check(),
    onQuitCancelled: () => updates.onQuitCancelled(),
    shutdown: { lifecycle: () => updates.finish() },
  };
}

function createMainUpdateCoordinator({ shell, registry, plugins, userDataDirectory }: HostServices): UpdateCoordinator {
  return new UpdateCoordinator({
    async load() {
      // Comes before the import, so that an unpackaged build doesn't even load the updater's code.
      if (!shell.info.packaged) return null;
      const { pickAutoUpdater } = await import('../updates/feed-updater.ts');
      return pickAutoUpdater({
        resourcesDirectory: shell.getPath('resources'),
        downloads: path.join(userDataDirectory, 'updates'),
        version: shell.info.version,
      });
    },
    // There an update must bear the signature of the running build.
    canInstallAutomatically: process.platform !== 'darwin',
    onState(state) {
      // Goes to every window in the registry, not just the one that asked, so that they all show
      // the same state.
      for (const { page } of registry.list()) sendEvent(page, updateChannels.onUpdateState, state);
    },
    // Without a gate every version passes. With one, the gate decides and can put the question to
    // the person through confirmRelease.
    async passesReleaseGate(version) {
      const gate = plugins.applicationReleaseGate();
      return gate === null || (await gate.admit(version, (target) => confirmRelease(shell, target)));
    },
    quit: () => shell.quit(),
    async handOver(file) {
      const failure = await shell.openPath(file);
      // The shell reports a failure as text and doesn't throw. The error makes handOver reject, so
      // that the coordinator learns of it.
      if (failure !== '') throw new Error(failure);
    },
  });
}

async function confirmRelease(shell: Shell, version: string): Promise<'accept' | null> {
  // The answer is the index of a button: 0 confirms, 1 cancels. Both defaultId and cancelId are 1,
  // so pressing Enter or dismissing the dialog gives 1, and with it null. Accepting takes a
  // deliberate choice of the first button.
  const answer = await shell.messageBox(
    {
      type: 'warning',
      title: t('dialogs.appReleasePluginHealthTitle'),
      message: t('dialogs.appReleasePluginHealthMessage', { version }),
      detail: t('dialogs.appReleasePluginHealthDetail'),
      buttons: [t('dialogs.appReleasePluginHealthConfirm'), t('dialogs.cancel')],
      defaultId: 1,
      cancelId: 1,
    },
    shell.focusedWindow() ?? undefined,
  );
  return answer === 0 ? 'accept' : null;
}
