/*
 * Builds the timeline's rows: one kind for a file's versions, one for the refactorings of the
 * window. Version rows hand their presses to the caller's `VersionActions`, whereas a refactoring
 * row calls the review's `undo` itself and looks after its button meanwhile. Nothing here redraws;
 * that is left to the caller.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../kit/element.ts';
import { formatSize, formatTime } from '../format.ts';
import type { HistoryEntry, RefactoringRecord, RefactoringReview } from './contract.ts';

export interface VersionActions {
  compare(entry: HistoryEntry): void;
  restore(entry: HistoryEntry): void;
}

export function versionRow(entry: HistoryEntry, actions: VersionActions): HTMLElement {
  return element(
    'div',
    { class: 'timeline-row' },
    element('span', { class: 'timeline-time' }, formatTime(entry.time)),
    element('span', { class: 'timeline-size' }, formatSize(entry.size)),
    actionButton('timeline.compare', () => actions.compare(entry)),
    actionButton('timeline.restore', () => actions.restore(entry)),
  );
}

/** The refactorings that can be taken back, whatever file is active; undefined for none. */
export function refactoringSection(review: RefactoringReview): HTMLElement | undefined {
  const records = review.history();
  // Without records the heading is left out too, and the caller adds nothing to its list.
  if (records.length === 0) return undefined;
  return element(
    'section',
    { class: 'timeline-refactorings' },
    element('h3', { class: 'timeline-heading' }, t('refactorPreview.timelineRefactorings')),
    ...records.map((record) => refactoringRow(record, review)),
  );
}

function refactoringRow({ id, label, time, files }: RefactoringRecord, review: RefactoringReview): HTMLElement {
  const revert = actionButton('refactorPreview.revert', () => {
    // Disabled before the undo starts, so a second press can't ask for the same record while the
    // first is under way.
    revert.disabled = true;
    const settle = (): void => void (revert.disabled = false);
    // Both outcomes enable the button again, so a refactoring that could not be taken back can be
    // tried once more. The failure is only logged here, since the undo gives its own notices.
    review.undo(id).then(settle, (error: unknown) => {
      console.error('[timeline] a refactoring could not be taken back:', error);
      settle();
    });
  });
  return element(
    'div',
    {
      class: 'timeline-row timeline-refactoring',
      'data-record-id': id,
      title: files.map(({ filePath }) => filePath).join('\n'),
    },
    element('span', { class: 'timeline-refactoring-name' }, label),
    element('span', { class: 'timeline-time' }, formatTime(time)),
    element('span', { class: 'timeline-size' }, t('refactorPreview.timelineFiles', { count: files.length })),
    revert,
  );
}

function actionButton(labelKey: MessageKey, onclick: () => void): HTMLButtonElement {
  return element('button', { type: 'button', class: 'v-btn v-mini v-ghost timeline-action', onclick }, t(labelKey));
}
