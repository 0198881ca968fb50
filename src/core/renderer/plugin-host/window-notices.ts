import type { PluginQuiesceNotice, PluginWindowReport } from '#contracts/plugin-api/updates/quiesce.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';

export interface PluginWindowNoticePorts {
  readonly api: Pick<HostApi, 'onPluginsChanged' | 'onPluginsQuiesce' | 'pluginsQuiesceAck'>;
  syncEnabled(): Promise<void>;
  /** Undefined in a window that runs no plugins. */
  quiesce(notice: PluginQuiesceNotice): Promise<PluginWindowReport> | undefined;
  flushSession(): Promise<unknown>;
}

/** Follows the host's changes of the plugins, and takes part in its drains. Answers the unsubscribers. */
export function subscribePluginWindowNotices(ports: PluginWindowNoticePorts): (() => void)[] {
  const { api } = ports;
  async function answer(notice: PluginQuiesceNotice): Promise<void> {
    const { opId, phase, committed } = notice;
    const report = (await ports.quiesce(notice)) ?? {};
    if (phase !== 'presence') await ports.flushSession();
    if (phase !== 'released' || committed) await api.pluginsQuiesceAck(opId, phase, report);
  }
  return [
    api.onPluginsChanged(() => {
      ports.syncEnabled().catch((error: unknown) => console.error('[plugins] sync failed:', error));
    }),
    api.onPluginsQuiesce((notice) => {
      answer(notice).catch((error: unknown) => console.error('[plugins] quiesce failed', error));
    }),
  ];
}
