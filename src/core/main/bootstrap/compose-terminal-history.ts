/*
 * Puts a history thread behind three channels that list, record and clear commands. A page that
 * asks for the list also becomes a reader and is sent later changes until its window is released.
 * The thread gets its files and a copy of the person's variables when it is created, but asks for
 * the retention through a callback.
 */
import { join } from 'node:path';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { terminalHistoryChannels } from '#contracts/shared/channels/terminal-history.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { TerminalHistoryThread } from '../terminal/history/history-thread.ts';
import type { HostFeature, HostServices } from './feature.ts';

/** The stored commands of all terminals. */
export function composeTerminalHistory(host: HostServices): HostFeature {
  const { channels, settings, userDataDirectory } = host;
  const readers = new Set<Page>();
  const history = new TerminalHistoryThread({
    script: host.worker('terminal-history'),
    places: {
      databaseFile: join(userDataDirectory, 'terminal-history.sqlite'),
      legacyFile: join(userDataDirectory, 'terminal-history.json'),
      homeDir: host.homeDirectory,
      environment: { ...host.person.variables },
    },
    // Read without a project, since one database serves the terminals of every folder.
    retentionDays: () => settings.getFor(null).terminalHistoryRetentionDays,
    publish(entries) {
      for (const page of readers) sendEvent(page, terminalHistoryChannels.onTerminalHistoryChanged, entries);
    },
  });
  channels.handle(terminalHistoryChannels.terminalHistory, ({ page }) => {
    // Added before the list is requested, so that a change published in the meantime still reaches
    // the page. Asking again adds nothing, as the readers are a set.
    readers.add(page);
    return history.call('list');
  });
  channels.handle(terminalHistoryChannels.terminalRecord, (_call, command, cwd, exitCode) =>
    history.call('record', { command, cwd, exitCode }),
  );
  channels.handle(terminalHistoryChannels.terminalHistoryClear, () => history.call('clear'));
  return {
    // Without this, publish would go on sending to a page whose window is gone.
    releaseWindow: (page) => readers.delete(page),
    onSettingsChanged: () => history.followRetention(),
    flushHistory: () => history.flush(),
    disposeHistory: () => history.dispose(),
  };
}
