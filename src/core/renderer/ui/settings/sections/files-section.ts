/*
 * Lays out two sections of the settings screen, one for files and the explorer and one for search.
 * Each function wraps the form and the parent in its own `SectionRows` and then asks for rows,
 * naming the setting's key, the message key of its label and sometimes a hint. Neither keeps state
 * or handles changes itself; reading and emitting values is left to the rows.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { AUTO_SAVE_DELAY_MS, LARGE_FILE_THRESHOLD_MB, PREFERENCE_LIMITS } from '#core/shared/settings/limits.ts';
import type { SettingsForm } from '../contract.ts';
import { SectionRows } from '../section-rows.ts';

export function renderFilesSection(form: SettingsForm, parent: HTMLElement): void {
  const rows = new SectionRows(form, parent);
  rows.toggle('autoSave', 'settings.autoSave');
  // The `value` strings are what the setting stores, and just the labels are translated. Renaming
  // a value here would no longer match settings already saved with it.
  rows.choice('autoSaveMode', 'settings.autoSaveMode', [
    { value: 'afterDelay', label: t('settings.autoSaveAfterDelay') },
    { value: 'onFocusChange', label: t('settings.autoSaveOnFocusChange') },
    { value: 'onWindowChange', label: t('settings.autoSaveOnWindowChange') },
  ]);
  // The delay row is added whichever mode is selected, not just for `afterDelay`.
  rows.number('autoSaveDelayMs', 'settings.autoSaveDelay', AUTO_SAVE_DELAY_MS);
  rows.toggle('formatOnSave', 'settings.formatOnSave');
  rows.toggle('trimTrailingWhitespace', 'settings.trimTrailingWhitespace');
  rows.toggle('insertFinalNewline', 'settings.insertFinalNewline');
  rows.toggle('detectIndentation', 'settings.detectIndentation');
  rows.choice('updateImportsOnRename', 'refactoring.updateImportsOnRename', [
    { value: 'prompt', label: t('refactoring.updatePrompt') },
    { value: 'always', label: t('refactoring.updateAlways') },
    { value: 'never', label: t('refactoring.updateNever') },
  ]);
  // LF and CRLF are the usual names of the line endings in any language, so they are not looked up
  // in the catalogue.
  rows.choice('defaultEol', 'settings.defaultEol', [
    { value: 'lf', label: 'LF' },
    { value: 'crlf', label: 'CRLF' },
  ]);
  rows.number('largeFileThresholdMB', 'settings.largeFile', LARGE_FILE_THRESHOLD_MB);
  rows.toggle('allowExternalFiles', 'settings.allowExternalFiles', 'settings.allowExternalFilesHint');
  rows.toggle('allowProjectCode', 'settings.allowProjectCode', 'settings.allowProjectCodeHint');
  // A key with a dot, such as this one, is passed as a single string and not as a path of nested
  // objects.
  rows.globs('files.exclude', 'settings.filesExclude', 'settings.filesExcludeHint');

  // The subheading goes in ahead of the explorer's rows, so that they are read as one group
  // beneath it.
  rows.subheading('settings.subsectionExplorer');
  rows.toggle('explorer.autoReveal', 'settings.explorerAutoReveal');
  rows.toggle('explorer.confirmDelete', 'settings.explorerConfirmDelete', 'settings.explorerConfirmDeleteHint');
  rows.choice('explorer.sortOrder', 'settings.explorerSortOrder', [
    { value: 'default', label: t('settings.explorerSortDefault') },
    { value: 'mixed', label: t('settings.explorerSortMixed') },
    { value: 'filesFirst', label: t('settings.explorerSortFilesFirst') },
    { value: 'type', label: t('settings.explorerSortType') },
  ]);
}

export function renderSearchSection(form: SettingsForm, parent: HTMLElement): void {
  const rows = new SectionRows(form, parent);
  rows.globs('search.exclude', 'settings.searchExclude', 'settings.searchExcludeHint');
  rows.toggle('search.useIgnoreFiles', 'settings.searchUseIgnoreFiles');
  // The limits come from the shared settings module, so the range is not repeated here.
  rows.number('search.maxResults', 'settings.searchMaxResults', PREFERENCE_LIMITS.searchMaxResults);
}
