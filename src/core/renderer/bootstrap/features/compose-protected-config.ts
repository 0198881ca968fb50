import { t } from '#contracts/shared/i18n/translation.ts';
import { lazy } from '#core/shared/lifecycle/lazy.ts';
import type { WindowFeature, WorkbenchServices } from './contract.ts';

type Services = Pick<WorkbenchServices, 'hostApi' | 'lifecycle' | 'tabs' | 'notify' | 'runBackground'>;

const AUTOMATION_NOTICES = {
  applied: 'editor.automationApplied',
  partial: 'editor.automationPartial',
  failed: 'editor.automationFailed',
} as const;

/**
 * The editors of other tools' configuration, which the host opens at a plugin's request and no plugin sees, and word of
 * what was changed there without a question.
 */
export function composeProtectedConfig({ hostApi, lifecycle, tabs, notify, runBackground }: Services): WindowFeature {
  const editors = lazy(
    () => import('../../application/documents/protected-config/protected-config-wiring.ts'),
    ({ createProtectedConfigEditorsFromHost }) =>
      createProtectedConfigEditorsFromHost({ hostApi, groups: tabs.groups, editorTabs: tabs.editorTabs, notify }),
    lifecycle.signal,
  );
  const stopNotices = hostApi.onPluginConfigAutomationNotice(({ targets, outcome }) =>
    notify(t(AUTOMATION_NOTICES[outcome], { targets: targets.join(', ') }), outcome !== 'applied'),
  );
  const stopEditors = hostApi.onPluginConfigProtectedOpen((payload) =>
    runBackground('open a configuration', async () => (await editors.load()).open(payload)),
  );
  return {
    ports: {
      protectedClosed: (tabId) => runBackground('close a configuration', async () => editors.current?.closed(tabId)),
    },
    // The session never stores these texts: only what the host has accepted outlasts the window.
    closeGuard: {
      name: 'protected configurations',
      busyReason() {
        const names = editors.current?.unkeptTitles() ?? [];
        return names.length === 0 ? null : t('editor.protectedNotKept', { names: names.join(', ') });
      },
      prepare: async () => editors.current?.flush(),
    },
    dispose() {
      stopEditors();
      stopNotices();
    },
  };
}
