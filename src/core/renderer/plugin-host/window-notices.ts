import type { PluginQuiesceNotice, PluginWindowReport } from '#contracts/plugin-api/updates/quiesce.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { startScheduleParticipation, type ScheduleParticipant } from './activation/schedule-participation.ts';
import type { PluginHostPorts } from './feature.ts';

export interface PluginWindowNoticePorts {
  readonly api: Pick<
    HostApi,
    | 'onHostTerminalLaunch'
    | 'onPluginsChanged'
    | 'onPluginsQuiesce'
    | 'onPluginUpdateReturned'
    | 'pluginsQuiesceAck'
    | 'pluginsQuiesceRefuse'
    | 'scheduleCandidacy'
    | 'onScheduleRun'
    | 'scheduleReport'
  >;
  readonly notify: (text: string, isError?: boolean) => void;
  syncEnabled(): Promise<void>;
  /** Undefined in a window that runs no plugins. A drain answers the presence from before it. */
  quiesce(notice: PluginQuiesceNotice): Promise<PluginWindowReport> | undefined;
  documentRecovery(): PluginHostPorts['documentRecovery'];
  /** Asks when only the plugin has what was changed in a file: that ends with the plugin. */
  mayStop(pluginId: string): Promise<boolean>;
  openHostTerminal(runToken: string, title: string): unknown;
  flushSession(): Promise<unknown>;
  /** Undefined while the window's plugins are not up. */
  schedules(): ScheduleParticipant | undefined;
}

/** Follows the host's changes of the plugins, and takes part in its drains. Answers the unsubscribers. */
export function subscribePluginWindowNotices(ports: PluginWindowNoticePorts): (() => void)[] {
  const { api } = ports;
  /** By operation. A release waits for its drain, whose question the person may still have before them. */
  const drains = new Map<string, Promise<unknown>>();

  async function acknowledge(notice: PluginQuiesceNotice): Promise<void> {
    const { opId, phase, committed } = notice;
    const report = (await ports.quiesce(notice)) ?? {};
    if (phase !== 'presence') await ports.flushSession();
    if (phase !== 'released' || committed) await api.pluginsQuiesceAck(opId, phase, report);
  }

  /** Whether every unsaved text that ends with a package, or that the coming one can't open, is taken care of. */
  async function settleDocuments({ opId, replacements = [] }: PluginQuiesceNotice): Promise<boolean> {
    for (const replacement of replacements) {
      // Before a removal the list of plugins has asked.
      if (!replacement.removed && !(await ports.mayStop(replacement.pluginId))) return false;
      const settled = await ports
        .documentRecovery()
        ?.prepareDocumentReplacement(replacement.pluginId, replacement, opId);
      if (settled === false) return false;
    }
    return true;
  }

  async function drain(notice: PluginQuiesceNotice): Promise<void> {
    let isDrained = false;
    try {
      if (notice.replacements?.length && !(await settleDocuments(notice))) return;
      await acknowledge(notice);
      isDrained = true;
    } finally {
      if (!isDrained) await api.pluginsQuiesceRefuse(notice.opId);
    }
  }

  async function release(notice: PluginQuiesceNotice): Promise<void> {
    const { opId, committed = false } = notice;
    await drains.get(opId);
    await ports.documentRecovery()?.finishDocumentReplacement(opId, committed);
    await acknowledge(notice);
  }

  const answers = { presence: acknowledge, draining: drain, released: release };
  return [
    startScheduleParticipation(api, () => ports.schedules()),
    api.onHostTerminalLaunch(({ runToken, title }) => void ports.openHostTerminal(runToken, title)),
    api.onPluginsChanged(() => {
      ports.syncEnabled().catch((error: unknown) => console.error('[plugins] sync failed:', error));
    }),
    api.onPluginUpdateReturned((plugin) => ports.notify(t('plugins.updateReturnedNotice', plugin), true)),
    api.onPluginsQuiesce((notice) => {
      const answered = answers[notice.phase](notice).catch((error: unknown) =>
        console.error('[plugins] quiesce failed', error),
      );
      if (notice.phase === 'draining')
        drains.set(
          notice.opId,
          answered.finally(() => drains.delete(notice.opId)),
        );
    }),
  ];
}
