/*
 * Connects the attention for agent sessions to the shell, the settings and the ledger. Badge
 * counts and notices go out through the shell, after the settings of the project's plugin have
 * been asked. A click comes back through `open`, which compares the session with the ledger as it
 * stands now before it raises the window and tells its page which session to show.
 */
import { agentTaskChannels } from '#contracts/shared/channels/agents/tasks.ts';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Shell } from '#contracts/shared/shell/index.ts';
import { AgentSessionAttention } from '../../../agents/sessions/attention/attention.ts';
import type { AgentSessionRootPorts } from '../../../agents/sessions/service/root-ports.ts';
import type { SettingsStore } from '../../../settings/settings-store.ts';
import type { WorkbenchWindowRegistry } from '../../../windows/registry.ts';
import type { AgentLedgers } from './compose-agent-ledgers.ts';

interface AttentionHost {
  readonly registry: Pick<WorkbenchWindowRegistry, 'list'>;
  readonly settings: Pick<SettingsStore, 'get'>;
  readonly shell: Pick<Shell, 'setBadge' | 'notify' | 'focusedWindow'>;
}

/** Whoever shows the person what waits for them: the badge, the notices, and the way back to a session's window. */
export function composeSessionAttention(
  { registry, settings, shell }: AttentionHost,
  { ledgers, bridge }: Pick<AgentLedgers, 'ledgers' | 'bridge'>,
  { latest, callers }: Pick<AgentSessionRootPorts, 'latest' | 'callers'>,
): AgentSessionAttention {
  const windowOf = (windowId: number) => registry.list().find(({ page }) => page.id === windowId);

  function open(windowId: number, taskId: string, attemptId: string, generation: number): void {
    // The caller is looked up at the click, not when the notice was made, since the window may
    // have lost its session owner in between.
    const caller = latest(windowId);
    if (!caller) return;
    caller.assertCurrent();
    const { digest } = ledgers.readProject(caller.ownerId, caller.projectKey);
    const entry = bridge.readOptional(caller)?.records.find(({ task }) => task.id === taskId);
    // Both parts must match: a notice for generation 1 opens nothing once the record holds
    // generation 2 of the same attempt.
    const isSame = entry?.session?.attemptId === attemptId && entry.session.generation === generation;
    const window = windowOf(windowId);
    if (!isSame || digest === null || !window) return;
    // Restoring comes before showing and focusing, because a minimized window would otherwise take
    // the focus without coming into sight.
    if (window.minimized()) window.restore();
    window.show();
    window.focus();
    const openSession = { taskId, attemptId, generation };
    sendEvent(window.page, agentTaskChannels.onAgentLedgerChanged, { pluginId: caller.ownerId, digest, openSession });
  }

  return new AgentSessionAttention({
    badge: (count) => shell.setBadge(count),
    enabled(projectKey) {
      const caller = callers().find((each) => each.projectKey === projectKey);
      if (!caller || !settings.get().pluginNotifications) return false;
      // The plugin's own setting is read within its caller's run. Just an explicit false silences
      // it; a missing plugin entry or a missing value leaves attention on.
      return caller.run(() => settings.get().plugins[caller.ownerId]?.config['ai.attention'] !== false);
    },
    focused(windowId) {
      const window = shell.focusedWindow();
      // One that is hidden believes to have the keyboard still.
      return window?.page.id === windowId && !window.minimized();
    },
    notify: (notice) => shell.notify(notice),
    open(...session) {
      // `assertCurrent` and the ledger reads may throw, and a click has nobody who could handle
      // that, so it simply leads nowhere.
      try {
        open(...session);
      } catch {
        // The session has gone with its window or its plugin.
      }
    },
    caption: () => t('ai.sessionFailed'),
  });
}
