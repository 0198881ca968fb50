/*
 * Draws the terminal settings as rows in a parent element, in the order of the calls on
 * `SectionRows`. Present values come from `form.current()` at the time of drawing, and changes go
 * back as patches through `form.emit`. Two rows are conditional: the button that deletes the
 * history needs its port, and the list of agents needs at least one grant. Deleting the history is
 * no change of a setting, so it bypasses `emit`: it asks first, calls the port and reports the
 * outcome through `form.notify`.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { TERMINAL_HISTORY_RETENTION_OPTIONS } from '#contracts/shared/terminal/history.ts';
import { FONT_SIZE, SCROLLBACK_LINES } from '#core/shared/settings/limits.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { confirmDialog } from '../../dialogs/confirm-dialog.ts';
import { element } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';
import type { SettingsForm } from '../contract.ts';
import { select } from '../controls.ts';
import { fontFamilies } from '../font-families.ts';
import { SectionRows } from '../section-rows.ts';

export interface TerminalSectionPorts {
  /** Deletes the stored command history and answers how many commands that were; absent without one. */
  readonly clearHistory?: (() => Promise<number>) | undefined;
}

export function renderTerminalSection(form: SettingsForm, parent: HTMLElement, ports: TerminalSectionPorts): void {
  const rows = new SectionRows(form, parent);
  // The stored value is the id of a profile while its name is only the label, so a renamed profile
  // stays chosen. The list is read once per drawing.
  rows.choice('defaultTerminalProfile', 'settings.terminalProfile', [
    { value: '', label: t('settings.terminalProfileSystem') },
    ...form.current().terminalProfiles.map(({ id, name }) => ({ value: id, label: name })),
  ]);
  rows.text('terminalFontFamily', 'settings.terminalFontFamily', {
    placeholder: t('settings.terminalFontInherited'),
    maxLength: 1000,
    tidy: fontFamilies,
  });
  rows.number(
    'terminalFontSize',
    'settings.terminalFontSize',
    { ...FONT_SIZE, step: 0.5, allowZero: true },
    'settings.terminalFontSizeHint',
  );
  rows.choice('terminalCursorStyle', 'settings.cursorStyle', [
    { value: 'block', label: t('settings.cursorBlock') },
    { value: 'underline', label: t('settings.cursorUnderline') },
    { value: 'bar', label: t('settings.cursorLine') },
  ]);
  rows.toggle('terminalCursorBlink', 'settings.cursorBlinking');
  rows.number('terminalScrollback', 'settings.terminalScrollback', SCROLLBACK_LINES);
  rows.toggle('terminalCopyOnSelect', 'settings.terminalCopyOnSelect');
  rows.toggle('terminalConfirmOnClose', 'settings.terminalConfirmOnClose');
  rows.choice(
    'terminalShellIntegration',
    'settings.terminalShellIntegration',
    [
      { value: 'on', label: t('settings.on') },
      { value: 'off', label: t('settings.off') },
    ],
    'settings.terminalShellIntegrationHint',
  );
  rows.choice('terminalHistoryMode', 'settings.terminalHistoryMode', [
    { value: 'session', label: t('settings.terminalHistorySession') },
    { value: 'persist', label: t('settings.terminalHistoryPersist') },
    { value: 'off', label: t('settings.off') },
  ]);
  // The options of a select carry strings, so the count goes in through `String` and comes back
  // through `Number`: 30 becomes '30' in the list and 30 again in the patch. A count of 0 means
  // that nothing expires and gets a label of its own instead of "0 days".
  rows.row('terminalHistoryRetentionDays', 'settings.terminalHistoryRetention', undefined, () =>
    select(
      TERMINAL_HISTORY_RETENTION_OPTIONS.map((count) => ({
        value: String(count),
        label: count === 0 ? t('settings.terminalHistoryForever') : t('settings.terminalHistoryDays', { count }),
      })),
      String(form.current().terminalHistoryRetentionDays),
      (days) => form.emit({ terminalHistoryRetentionDays: Number(days) }),
    ),
  );
  if (ports.clearHistory) renderHistoryClear(form, rows, ports.clearHistory);
  rows.choice(
    'terminalAi',
    'settings.terminalAi',
    [
      { value: 'ask', label: t('settings.terminalAiAsk') },
      { value: 'auto', label: t('settings.terminalAiAuto') },
      { value: 'off', label: t('settings.off') },
    ],
    'settings.terminalAiHint',
  );
  rows.toggle('terminalAiSendsOutput', 'settings.terminalAiSendsOutput', 'settings.terminalAiSendsOutputHint');
  rows.toggle('terminalAgentAutoRun', 'settings.terminalAgentAutoRun');
  renderTerminalRunGrants(form, rows);
}

/** The agents that may run commands unasked, and the way to take that back. */
function renderTerminalRunGrants(form: SettingsForm, rows: SectionRows): void {
  const grants = form.current().terminalAgentAutoRunGrants;
  // Without a grant there is nothing to take back, so the row is left out altogether.
  if (grants.length === 0) return;
  rows.row('terminalAgentAutoRunGrants', 'settings.terminalAgentAutoRunGrants', undefined, () => {
    // Takes back the grants of all agents at once. The pane applies a patch to its present
    // settings before `emit` returns, so the rebuild right after it already reads an empty list
    // and drops this row. Without the rebuild the old names would stay, as `emit` itself doesn't
    // redraw for a value it has already taken over.
    const forget = (): void => {
      form.emit({ terminalAgentAutoRunGrants: [] });
      form.rebuild();
    };
    return element(
      'div',
      { class: 'settings-block' },
      element('p', { class: 'settings-hint' }, grants.join(', ')),
      kitButton({ label: t('settings.terminalAgentAutoRunForget'), variant: 'danger', onClick: forget }),
    );
  });
}

/** Deletes the commands that terminals stored. */
function renderHistoryClear(form: SettingsForm, rows: SectionRows, clear: () => Promise<number>): void {
  // Refers to `button`, which is declared further down; that works because this runs on a click,
  // when the button exists.
  const ask = async (): Promise<void> => {
    const isSure = await confirmDialog(() => t('settings.terminalHistoryClearConfirm'), {
      hint: () => t('settings.terminalHistoryClearHint'),
      ok: () => t('settings.terminalHistoryClear'),
      danger: true,
    });
    if (!isSure) return;
    // Keeps a second deletion from being started while the first one runs; the `finally` below
    // enables the button again after success and failure alike.
    button.disabled = true;
    try {
      // The count is awaited before `notify` is called, so a failed deletion goes straight to the
      // `catch` and no success is announced.
      form.notify(t('settings.terminalHistoryCleared', { count: await clear() }));
    } catch (error) {
      form.notify(failureText(error), true);
    } finally {
      button.disabled = false;
    }
  };
  const button = kitButton({
    label: t('settings.terminalHistoryClear'),
    variant: 'danger',
    onClick: () => void ask(),
  });
  // No key is passed, since this row belongs to no setting and so can have no badge of origin.
  rows.add(form.row(t('settings.terminalHistorySaved'), button));
}
