/*
 * Declares the editor part of the settings screen as a sequence of rows. The order of the calls is
 * the order on screen, and SectionRows does the rest: it shows the current value, emits a change
 * under the setting's key and leaves out settings that the form does not offer. A subheading waits
 * for the next row that is really added, so a group without rows leaves no heading behind.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { FONT_SIZE, TAB_SIZE } from '#core/shared/settings/limits.ts';
import type { SettingsForm } from '../contract.ts';
import { parseRulers } from '../controls.ts';
import { fontFamilies } from '../font-families.ts';
import { SectionRows } from '../section-rows.ts';

/**
 * One minute, the upper bound of the hover delay field below.
 */
const LONGEST_TOOLTIP_DELAY_MS = 60_000;

export function renderEditorSection(form: SettingsForm, parent: HTMLElement): void {
  // One instance for the whole section, because it holds the heading that is still waiting for a
  // row.
  const rows = new SectionRows(form, parent);
  // tidy runs before the check for blank text, so an entry that it reduces to nothing is refused
  // as well and the setting keeps its value.
  rows.text('fontFamily', 'settings.fontFamily', { required: true, maxLength: 1000, tidy: fontFamilies });
  // Adds a step of a half to the shared bounds, so sizes such as 13.5 fit.
  rows.number('fontSize', 'settings.fontSize', { ...FONT_SIZE, step: 0.5 });
  // allowZero sets zero apart from the range, which itself starts at 0.8.
  rows.number(
    'lineHeight',
    'settings.lineHeight',
    { min: 0.8, max: 4, step: 0.1, allowZero: true },
    'settings.lineHeightHint',
  );
  rows.toggle('fontLigatures', 'settings.fontLigatures');
  rows.number('tabSize', 'settings.tabSize', TAB_SIZE);
  rows.toggle('wordWrap', 'settings.wordWrap');
  // The text is split at commas and blanks: '80, 120' reaches parseRulers as '80' and '120'. When
  // that returns null, nothing is emitted.
  rows.list('rulers', 'settings.rulers', parseRulers, 'settings.rulersPlaceholder');

  rows.subheading('settings.subsectionCursor');
  // The values are what is stored, and their type is tied to the setting. The labels are
  // translated at each drawing, so they follow the language of that moment.
  rows.choice('cursorStyle', 'settings.cursorStyle', [
    { value: 'line', label: t('settings.cursorLine') },
    { value: 'block', label: t('settings.cursorBlock') },
    { value: 'underline', label: t('settings.cursorUnderline') },
  ]);
  rows.toggle('cursorBlinking', 'settings.cursorBlinking');
  rows.toggle('renderLineHighlight', 'settings.renderLineHighlight');

  rows.subheading('settings.subsectionDisplay');
  rows.toggle('lineNumbers', 'settings.lineNumbers');
  rows.toggle('folding', 'settings.folding');
  rows.toggle('minimap', 'settings.minimap');
  rows.toggle('breadcrumbs', 'settings.breadcrumbs');
  rows.toggle('stickyScroll', 'settings.stickyScroll');
  rows.choice('renderWhitespace', 'settings.renderWhitespace', [
    { value: 'none', label: t('settings.whitespaceNone') },
    { value: 'trailing', label: t('settings.whitespaceTrailing') },
    { value: 'all', label: t('settings.whitespaceAll') },
  ]);
  rows.toggle('guidesIndentation', 'settings.guidesIndentation');
  rows.toggle('guidesBracketPairs', 'settings.guidesBracketPairs');
  rows.toggle('bracketPairColorization', 'settings.bracketPairColorization');
  rows.toggle('colorDecorators', 'settings.colorDecorators');
  rows.toggle('occurrencesHighlight', 'settings.occurrencesHighlight');
  rows.toggle('semanticHighlighting', 'settings.semanticHighlighting');
  // The last argument is a hint below the row; it is left out together with the row.
  rows.toggle('inlayHints', 'settings.inlayHints', 'settings.inlayHintsHint');
  rows.toggle('codeLens', 'settings.codeLens');

  rows.subheading('settings.subsectionTyping');
  rows.toggle('autoClosingBrackets', 'settings.autoClosingBrackets');
  rows.toggle('linkedEditing', 'settings.linkedEditing');
  rows.toggle('formatOnType', 'settings.formatOnType');
  rows.toggle('emmetTriggerExpansionOnTab', 'settings.emmetTriggerExpansionOnTab');
  rows.toggle('parameterHints', 'settings.parameterHints');
  rows.number('hoverDelay', 'settings.hoverDelay', { min: 0, max: LONGEST_TOOLTIP_DELAY_MS });

  rows.subheading('settings.subsectionComparisons');
  // The dots are part of one flat key: the change is emitted as a single property of that name,
  // not as a nested object.
  rows.toggle('diff.renderSideBySide', 'settings.diffSideBySide');
  rows.toggle('diff.ignoreTrimWhitespace', 'settings.diffIgnoreWhitespace');

  // Hangs on a single row: if the form does not offer scroll syncing, this heading is not drawn.
  rows.subheading('settings.subsectionPreview');
  rows.toggle('markdown.preview.scrollSync', 'settings.previewScrollSync');
}
