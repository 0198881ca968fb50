/*
 * Draws the rows of the review tree: files on the first level and their changes on the second. A
 * row is built once with the parts that stay the same, and a separate update then writes its
 * check, selection, expansion and refusal into the same element. The update finds those parts by
 * tag and class, so both sides must agree on the markup. Clicks are passed on to the given actions
 * and change nothing here but the browser's own tick.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element, type ElementChild } from '../../../../ui/kit/element.ts';
import { icon } from '../../../../ui/kit/icon.ts';
import type { ChangeExcerpt } from '../change-projection.ts';
import type { PlannedChange, PlannedFile, ResourceOperation } from '../contract.ts';
import type { CheckState } from '../pending-review.ts';

export interface FileRow {
  readonly key: string;
  readonly file: number;
  readonly planned: PlannedFile;
  readonly isFolder: boolean;
  /**
   * Always null, which tells a file row from a change row: testing this field narrows the union.
   */
  readonly change: null;
}

export interface ChangeRow extends Omit<FileRow, 'change'> {
  readonly change: PlannedChange;
}

export type ReviewRow = FileRow | ChangeRow;

/** What a row shows of the review at this moment. */
export interface RowState {
  readonly check: CheckState;
  readonly isSelected: boolean;
  readonly isExpanded: boolean;
  readonly isDisabled: boolean;
  /**
   * Shown on file rows; a change row ignores it.
   */
  readonly refusal: string | null;
}

export interface RowActions {
  select(row: ReviewRow): void;
  toggle(row: ReviewRow): void;
  check(row: ReviewRow, isChecked: boolean): void;
}

/** A box of three states. One that stands for some of its changes checks all of them when it is clicked. */
export function checkbox(name: string, onChange: (isChecked: boolean) => void): HTMLInputElement {
  // The handler refers to the box it belongs to, which works because it runs after the assignment.
  // The negative tabindex keeps the box out of the Tab order.
  const box = element('input', {
    type: 'checkbox',
    'aria-label': name,
    tabindex: -1,
    // Ticking does not select the row.
    onclick: (event) => event.stopPropagation(),
    // A click clears the browser's indeterminate state before this event fires, so the mixed state
    // is read from the data attribute that the last update left.
    onchange: () => onChange(box.dataset['mixed'] === 'true' || box.checked),
  });
  return box;
}

/**
 * Setting these properties from code fires no change event, so an update never comes back as a
 * click of the person. A mixed box is unchecked and indeterminate, and reports "mixed" to
 * assistive technology.
 */
function setCheckbox(box: HTMLInputElement, state: CheckState, isDisabled: boolean): void {
  const isMixed = state === 'mixed';
  box.checked = state === 'checked';
  box.indeterminate = isMixed;
  box.dataset['mixed'] = String(isMixed);
  box.disabled = isDisabled;
  box.setAttribute('aria-checked', isMixed ? 'mixed' : String(box.checked));
}

export function createRow(
  row: ReviewRow,
  id: string,
  displayPath: (path: string) => string,
  excerpt: ChangeExcerpt | null,
  actions: RowActions,
): HTMLElement {
  const box = checkbox(rowName(row, displayPath), (isChecked) => actions.check(row, isChecked));
  const content = row.change ? changeContent(row, displayPath, excerpt) : fileContent(row, displayPath, actions);
  return element(
    'div',
    {
      id,
      class: row.change ? 'review-row review-change' : 'review-row review-file',
      role: 'treeitem',
      'aria-level': row.change ? 2 : 1,
      title: row.change ? undefined : row.planned.filePath,
      onclick: () => actions.select(row),
      // A double click also delivers its two single clicks, so the row is selected as well as
      // toggled.
      ondblclick: () => actions.toggle(row),
    },
    element('label', { class: 'v-check' }, box),
    ...content,
  );
}

function rowName({ planned, change, isFolder }: ReviewRow, displayPath: (path: string) => string): string {
  if (!change) return displayPath(planned.filePath);
  return change.resource
    ? describeOperation(change.resource, isFolder, displayPath)
    : t('refactorPreview.line', { line: change.edit.range.start.line + 1 });
}

/**
 * Expects an element that was created for the same kind of row, because the lookups below take
 * their parts for granted.
 */
export function updateRow(drawn: HTMLElement, row: ReviewRow, state: RowState): void {
  drawn.classList.toggle('selected', state.isSelected);
  drawn.setAttribute('aria-selected', String(state.isSelected));
  setCheckbox(drawn.querySelector('input')!, state.check, state.isDisabled);
  // Change rows can't be expanded and have no place for a refusal, so going on would fail at the
  // lookup below.
  if (row.change) return;
  drawn.setAttribute('aria-expanded', String(state.isExpanded));
  drawn.classList.toggle('expanded', state.isExpanded);
  // Writing an empty text clears a refusal from an earlier state.
  drawn.querySelector('.review-refusal')!.textContent = state.refusal ?? '';
}

function fileContent(row: FileRow, displayPath: (path: string) => string, actions: RowActions): ElementChild[] {
  const { filePath, changes } = row.planned;
  const path = displayPath(filePath);
  // The position just after the last separator of either kind. For "src/a.ts" it is 4, which gives
  // the name "a.ts" and the folder "src". Without a separator it is 0, so the whole path is the
  // name and the folder is empty.
  const nameAt = Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1;
  const toggle = (event: MouseEvent): void => {
    // Keeps a click on the caret from selecting the row too.
    event.stopPropagation();
    actions.toggle(row);
  };
  return [
    element('span', { class: 'review-caret', onclick: toggle }, icon('chevron-right')),
    element('span', { class: 'review-name' }, path.slice(nameAt)),
    element('span', { class: 'review-folder' }, path.slice(0, Math.max(0, nameAt - 1))),
    element('span', { class: 'review-refusal' }),
    element('span', { class: 'v-count' }, changes.length),
  ];
}

function changeContent(
  { change: { resource }, isFolder }: ChangeRow,
  displayPath: (path: string) => string,
  excerpt: ChangeExcerpt | null,
): ElementChild[] {
  // An operation on a whole file is told in words and needs no excerpt.
  if (resource) {
    return [element('span', { class: 'review-operation' }, describeOperation(resource, isFolder, displayPath))];
  }
  if (!excerpt) return [];
  // A pure insertion has nothing removed and so gets no del element; a pure deletion likewise gets
  // no ins element.
  const { line, prefix, removed, inserted, suffix } = excerpt;
  return [
    element('span', { class: 'review-line', 'aria-label': t('refactorPreview.line', { line }) }, line),
    element(
      'span',
      { class: 'review-text' },
      element('span', {}, prefix),
      removed && element('del', {}, removed),
      inserted && element('ins', {}, inserted),
      element('span', { class: 'review-rest' }, suffix),
    ),
  ];
}

/**
 * Also serves as the accessible name of the row's box, so what is read aloud matches what is
 * shown. The folder flag matters for deletions alone.
 */
function describeOperation(
  { kind, path }: ResourceOperation,
  isFolder: boolean,
  displayPath: (path: string) => string,
): string {
  if (kind === 'create') return t('refactorPreview.createFile');
  return kind === 'delete'
    ? t(isFolder ? 'refactorPreview.deleteFolder' : 'refactorPreview.deleteFile')
    : t('refactorPreview.renameFile', { path: displayPath(path) });
}
