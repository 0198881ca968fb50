import { t } from '#contracts/shared/i18n/translation.ts';
import { PREFERENCE_LIMITS } from '#core/shared/settings/limits.ts';
import type { SettingsForm } from '../contract.ts';
import { SectionRows } from '../section-rows.ts';

export function renderDebuggingSection(form: SettingsForm, parent: HTMLElement): void {
  const rows = new SectionRows(form, parent);
  rows.toggle('debugMultiSession', 'settings.debugMultiSession', 'settings.debugMultiSessionHint');
  rows.toggle('ai.debug.anomalies', 'settings.debugAnomalies', 'settings.debugAnomaliesHint');
  rows.toggle('developerMode', 'settings.developerMode', 'settings.developerModeHint');
}

export function renderNotificationsSection(form: SettingsForm, parent: HTMLElement): void {
  const rows = new SectionRows(form, parent);
  rows.toggle('pluginNotifications', 'settings.pluginNotifications', 'settings.pluginNotificationsHint');
  rows.number('notificationDurationMs', 'settings.notificationDuration', PREFERENCE_LIMITS.notificationDurationMs);
}

/** What features with artificial intelligence may use in this project. */
export function renderAiSection(form: SettingsForm, parent: HTMLElement): void {
  const rows = new SectionRows(form, parent);
  rows.choice(
    'ai.runtimeContext',
    'settings.runtimeContext',
    [
      { value: 'ask', label: t('settings.runtimeContextAsk') },
      { value: 'always', label: t('settings.runtimeContextAlways') },
      { value: 'never', label: t('settings.runtimeContextNever') },
    ],
    'settings.runtimeContextHint',
  );
  rows.toggle('ai.codeLens.facts', 'settings.codeLensFacts', 'settings.codeLensFactsHint');
}
