/*
 * Draws three short sections: debugging, notifications and artificial intelligence. The first two
 * are plain lists of rows tied to setting keys. The third ends with a block for the semantic
 * index, which is drawn by a function from outside and appears only when that function is
 * supplied.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { PREFERENCE_LIMITS } from '#core/shared/settings/limits.ts';
import { element } from '../../kit/element.ts';
import type { SettingsAdditions, SettingsForm } from '../contract.ts';
import { SectionRows } from '../section-rows.ts';

export function renderDebuggingSection(form: SettingsForm, parent: HTMLElement): void {
  const rows = new SectionRows(form, parent);
  rows.toggle('debugMultiSession', 'settings.debugMultiSession', 'settings.debugMultiSessionHint');
  // Stored under an `ai.` key but shown with the debugging settings, so the prefix of a key
  // doesn't tell which section holds it.
  rows.toggle('ai.debug.anomalies', 'settings.debugAnomalies', 'settings.debugAnomaliesHint');
  rows.toggle('developerMode', 'settings.developerMode', 'settings.developerModeHint');
}

export function renderNotificationsSection(form: SettingsForm, parent: HTMLElement): void {
  const rows = new SectionRows(form, parent);
  rows.toggle('pluginNotifications', 'settings.pluginNotifications', 'settings.pluginNotificationsHint');
  // The setting is in milliseconds, as its key says, and takes its range from the shared limits.
  rows.number('notificationDurationMs', 'settings.notificationDuration', PREFERENCE_LIMITS.notificationDurationMs);
}

/**
 * Picks the one member this section needs, so its type follows the settings contract when that
 * changes.
 */
export type AiSectionPorts = Pick<SettingsAdditions, 'renderSemanticIndex'>;

/** What features with artificial intelligence may use in this project. */
export function renderAiSection(form: SettingsForm, parent: HTMLElement, ports: AiSectionPorts): void {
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
  // Returns before the heading is added, so no empty subsection is left behind. A row added below
  // this line would be missing too wherever the index isn't supplied.
  if (!ports.renderSemanticIndex) return;
  parent.append(element('h3', { class: 'settings-subsection' }, t('settings.subsectionSemanticIndex')));
  // Gets the same parent as the rows, so what it appends there lands below the heading that was
  // just added.
  ports.renderSemanticIndex(form, parent);
}
