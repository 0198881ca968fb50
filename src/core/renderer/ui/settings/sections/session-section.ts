/*
 * Draws the session section: what is restored at the start, how much local history is kept, and
 * what is left to recover. The plain settings come first and are always there, while the blocks
 * after them appear only when their port is given. The recovery lists and the history usage load
 * on their own after the section is drawn, and each reports its failures without stopping the
 * rest.
 */
import { currentLanguage, t } from '#contracts/shared/i18n/translation.ts';
import { LOCAL_HISTORY_LIMIT, PREFERENCE_LIMITS } from '#core/shared/settings/limits.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { confirmDialog } from '../../dialogs/confirm-dialog.ts';
import { element } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';
import type { SettingsForm } from '../contract.ts';
import { SectionRows } from '../section-rows.ts';
import { type ConfigRecoveryPorts, renderConfigRecovery } from './config-recovery.ts';
import { type HostServiceRecoveryPorts, renderHostServiceRecoverySettings } from './host-service-recovery.ts';
import { type RemoteStagingPorts, renderRemoteStagingSettings } from './remote-staging.ts';

const BYTES_PER_MB = 1024 * 1024;

/** The earlier versions of files that the application keeps. */
export interface LocalHistoryPorts {
  /**
   * `bytes` is a plain byte count, turned into megabytes for display; `files` also decides whether
   * there is anything to clear.
   */
  readonly usage: () => Promise<{ readonly files: number; readonly bytes: number }>;
  readonly clearAll: () => Promise<unknown>;
}

export interface SessionSectionPorts {
  /** Absent without a local history. */
  readonly localHistory?: LocalHistoryPorts | undefined;
  readonly configRecovery?: ConfigRecoveryPorts | undefined;
  readonly remoteStaging?: RemoteStagingPorts | undefined;
  readonly hostServiceRecovery?: HostServiceRecoveryPorts | undefined;
}

export function renderSessionSection(form: SettingsForm, parent: HTMLElement, ports: SessionSectionPorts): void {
  const rows = new SectionRows(form, parent);
  rows.toggle('restoreSession', 'settings.restoreSession');
  rows.toggle('window.restoreLastFolder', 'settings.restoreLastFolder', 'settings.restoreLastFolderHint');
  rows.number('recentFoldersLimit', 'settings.recentFoldersLimit', PREFERENCE_LIMITS.recentFoldersLimit);
  rows.toggle('localHistory', 'settings.localHistory');
  rows.number('localHistoryLimit', 'settings.localHistoryLimit', LOCAL_HISTORY_LIMIT);
  rows.number(
    'localHistoryRetentionDays',
    'settings.localHistoryRetentionDays',
    PREFERENCE_LIMITS.localHistoryRetentionDays,
    'settings.localHistoryRetentionHint',
  );
  // The usage row depends on the port, not on the `localHistory` switch, so versions kept earlier
  // can still be cleared while the history is off.
  if (ports.localHistory) rows.add(renderHistoryUsage(form, ports.localHistory));
  if (ports.configRecovery) renderConfigRecovery(form, parent, ports.configRecovery);
  // The recovery lists fill in after the section was drawn and repaint after each decision, so the
  // form has to be told that the rows under this parent have changed.
  const rowsChanged = (): void => form.rowsChanged(parent);
  if (ports.remoteStaging) renderRemoteStagingSettings(parent, form.notify, ports.remoteStaging, rowsChanged);
  if (ports.hostServiceRecovery) {
    renderHostServiceRecoverySettings(parent, form.notify, ports.hostServiceRecovery, rowsChanged);
  }
}

/** How much the local history takes, and the way to be rid of it. */
function renderHistoryUsage(form: SettingsForm, history: LocalHistoryPorts): HTMLElement {
  // Starts with the text for an unknown size, which stays until the first answer arrives.
  const label = element('span', { class: 'settings-label' }, t('settings.localHistoryUsageUnknown'));
  // Runs once at the start and again after each confirmed clearing. It touches `button`, which is
  // declared below, only after waiting for the usage, and by then the button exists.
  const show = async (): Promise<void> => {
    try {
      const { files, bytes } = await history.usage();
      const number = new Intl.NumberFormat(currentLanguage(), { minimumFractionDigits: 1, maximumFractionDigits: 1 });
      // Divides by 1024 × 1024 and keeps one decimal: 1572864 bytes give 1.5, and an empty history
      // gives 0.0, with the decimal sign of the current language.
      label.textContent = t('settings.localHistoryUsage', { files, mb: number.format(bytes / BYTES_PER_MB) });
      // With no files there is nothing to clear. When the usage can't be read this line is
      // skipped, so the button keeps the state it had.
      button.disabled = files === 0;
    } catch (error) {
      console.error('[settings] the size of the local history is not known:', error);
      label.textContent = t('settings.localHistoryUsageUnknown');
    }
  };
  const clear = async (): Promise<void> => {
    const isSure = await confirmDialog(() => t('settings.localHistoryClearConfirm'), {
      hint: () => t('settings.localHistoryClearHint'),
      ok: () => t('settings.localHistoryClear'),
      danger: true,
    });
    if (!isSure) return;
    try {
      await history.clearAll();
    } catch (error) {
      form.notify(failureText(error), true);
    }
    // Reads the usage again even after a failed clearing, so the label and the button follow what
    // is really stored and not what was asked for.
    await show();
  };
  const button = kitButton({ label: t('settings.localHistoryClear'), variant: 'danger', onClick: () => void clear() });
  void show();
  return element('div', { class: 'settings-row' }, label, button);
}
