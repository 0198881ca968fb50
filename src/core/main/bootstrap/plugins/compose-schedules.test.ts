/*
 * Checks when a plugin's scheduled runs are held back, using a minimal fake host with two windows
 * whose channel handlers are collected in a map, so the test can call them as a window would.
 */
import { expect, test } from 'vitest';
import { pluginScheduleChannels } from '#contracts/shared/channels/plugins/schedules.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { composeSchedules } from './compose-schedules.ts';

test("a plugin's runs wait for its window, and while its container is overloaded there", () => {
  const pages = [1, 2].map((id) => ({ id }));
  const handlers = new Map<unknown, (call: { readonly page: unknown }) => unknown>();
  const host = {
    userDataDirectory: temporaryFolder(),
    instances: { id: 'this', isAlive: () => true },
    channels: { handle: (channel: unknown, handler: never) => handlers.set(channel, handler) },
    contexts: { projectKey: () => null },
    manager: { packagesAvailable: false },
    plugins: { rootGrantIds: () => [] },
    registry: { list: () => pages.map((page) => ({ page })) },
    windowOwnerId: ({ id }: { readonly id: number }) => `window-${id}`,
  };
  const overloaded = new Set<string>();
  // Keys join plugin and page id, as in `sample 2`, while the schedules ask by owner id,
  // `window-2`; the composition has to translate between them.
  const watchdog = { isShedding: (pluginId: string, windowId: number) => overloaded.has(`${pluginId} ${windowId}`) };
  const { schedules } = composeSchedules(host as never, { hooks: {}, watchdog } as never, async () => undefined);
  // `holdBack` is optional, so a missing one counts as not waiting and fails the first
  // expectation.
  const waits = (): boolean[] => [1, 2].map((id) => schedules.holdBack?.('sample', `window-${id}`) === true);
  try {
    expect(waits()).toEqual([true, true]);
    for (const page of pages) handlers.get(pluginScheduleChannels.scheduleCandidacy)?.({ page });
    expect(waits()).toEqual([false, false]);
    // `other 1` shows that another plugin's overload in window 1 does not hold `sample` back
    // there.
    overloaded.add('sample 2').add('other 1');
    expect(waits()).toEqual([false, true]);
    overloaded.clear();
    expect(waits()).toEqual([false, false]);
  } finally {
    // Runs even when an expectation fails, so no timer outlives the test.
    schedules.stop();
  }
});
