/*
 * Shows the journal's entries and keeps them current through a subscription. Changes, a refresh
 * and new labels all end in `#paint`, which derives the whole view from the entries it gets. The
 * view holds no copy of them, and it must be disposed to end the subscription.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../kit/element.ts';
import { kitButton, setKitButtonContent } from '../../kit/kit-button.ts';
import type { WorkbenchView } from '../../panels/contract.ts';
import '../views.css';
import type { EnvironmentJournal, JournalEntry } from './journal.ts';

/**
 * The keys are the severities of a reason, so `entryRow` can look up a glyph without a fallback.
 */
const GLYPHS = { failed: '●', degraded: '▲' } as const;

/** The journal as a list, each reason with what mends it. */
export class EnvironmentView implements WorkbenchView {
  readonly el: HTMLElement;
  readonly #journal: EnvironmentJournal;
  readonly #clear: HTMLButtonElement;
  readonly #header: HTMLElement;
  readonly #empty = element('div', { class: 'panel-empty' });
  readonly #list = element('div', { class: 'environment-list' });
  readonly #unsubscribe: () => void;

  constructor(journal: EnvironmentJournal) {
    this.#journal = journal;
    this.#clear = kitButton({ label: t('journal.clear'), className: 'panel-btn', onClick: () => journal.clear() });
    this.#header = element('div', { class: 'environment-header' }, this.#clear);
    this.el = element('div', { class: 'panel-view environment-view' }, this.#header, this.#empty, this.#list);
    // Subscribing does not call the listener, hence the first painting by hand below.
    this.#unsubscribe = journal.onChange((entries) => this.#paint(entries));
    this.#paint(journal.all);
  }

  refresh(): void {
    // This publishes, and so paints, only if something was unseen. The painting after it covers
    // the other case.
    this.#journal.markSeen();
    this.#paint(this.#journal.all);
  }

  refreshLabels(): void {
    // Painting sets the labels too. Titles and details stay in the words in which they were
    // reported.
    this.#paint(this.#journal.all);
  }

  dispose(): void {
    // Otherwise the journal would go on painting a view that has left the page.
    this.#unsubscribe();
    this.el.remove();
  }

  /**
   * Either the empty message or the header with its button is visible, never both. Rows are made
   * anew each time, so nothing may hold on to one.
   */
  #paint(entries: readonly JournalEntry[]): void {
    setKitButtonContent(this.#clear, { label: t('journal.clear') });
    this.#empty.textContent = t('journal.empty');
    this.#empty.classList.toggle('hidden', entries.length > 0);
    this.#header.classList.toggle('hidden', entries.length === 0);
    this.#list.replaceChildren(...entries.map(entryRow));
  }
}

function entryRow({ severity, title, detail, count, action }: JournalEntry): HTMLElement {
  // A reason reported once shows its bare title. With a count of 2, "Title a" becomes "Title a
  // (×2)" in English.
  const shownTitle = count === 1 ? title : t('journal.titleRepeated', { title, count });
  return element(
    'div',
    { class: `environment-row environment-${severity}` },
    element(
      'span',
      { class: 'environment-glyph', role: 'img', 'aria-label': t(`journal.${severity}`) },
      GLYPHS[severity],
    ),
    element(
      'div',
      { class: 'environment-body' },
      element('div', { class: 'environment-title' }, shownTitle),
      element('div', { class: 'environment-detail' }, detail),
    ),
    action &&
      kitButton({ label: action.label, className: 'panel-btn environment-action', onClick: () => action.run() }),
  );
}
