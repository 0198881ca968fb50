/** What the References pane draws: its rows, and the controls above them. */
import { t } from '#contracts/shared/i18n/translation.ts';
import { element, setAttribute } from '../../../../ui/kit/element.ts';
import { fileIconImage } from '../../../../ui/kit/file-icon.ts';
import { labelButton } from '../../../../ui/kit/toggle-button.ts';
import type { ReferenceSearch } from '../contract.ts';
import { REFERENCE_KINDS, type ReferenceKind } from './classification.ts';
import type { GraphRecord, ReferenceGraph } from './reference-graph.ts';
import { treeNode, type TreeRowParts } from './tree-rows.ts';

/**
 * Makes the text of both the chips and the group rows, because ReferenceTree hands this function
 * to prepareReferenceGraph too.
 */
export function kindLabel(kind: ReferenceKind): string {
  return t(`referencesView.kind.${kind}`);
}

/**
 * Builds a row from its record alone and sets no position, key or expanded state;
 * ReferenceViewport adds those. A field that changes what is drawn here must also be in the
 * viewport's lookOf, or a mounted row keeps its old text.
 */
export function createRow({ type, kind, level, label, detail, path, count, preview }: GraphRecord): TreeRowParts {
  const parts = treeNode(level, type !== 'line');
  const { node, row } = parts;
  row.classList.add(`reference-${type}`);
  // Records of lines carry a preview, with the shown path as detail and the line number as label,
  // so the title reads like src/a.ts:12.
  row.title = preview ? `${detail}:${label}` : path;
  if (type === 'group') node.dataset['kind'] = kind;
  if (type === 'file') row.append(fileIconImage(label));
  row.append(element('span', { class: 'reference-label' }, label));
  if (preview) {
    const match = element('span', { class: 'reference-match' }, preview.match);
    row.append(element('span', { class: 'reference-preview' }, preview.before, match, preview.after));
  } else {
    row.append(element('span', { class: 'reference-detail' }, detail), element('span', { class: 'v-count' }, count));
  }
  return parts;
}

/** The recent searches, the counter, a chip for each kind, and the note on a search that was cut short. */
export class ReferenceControls {
  readonly el: HTMLElement;
  /** With none pressed, every kind is shown. */
  readonly #pressed = new Set<ReferenceKind>();
  readonly #history: HTMLSelectElement;
  readonly #counter = element('span', { class: 'reference-counter', role: 'status' });
  readonly #chipBar = element('div', { class: 'v-chips reference-chips', role: 'group' });
  readonly #chips = new Map<ReferenceKind, HTMLButtonElement>();
  readonly #note = element('p', { class: 'reference-note', hidden: true });

  constructor(chooseSearch: (id: number) => void, filterChanged: () => void) {
    // An option's value is text, so the id is turned back into a number before the search is
    // looked up.
    this.#history = element('select', { class: 'v-select', onchange: () => chooseSearch(Number(this.#history.value)) });
    for (const kind of REFERENCE_KINDS) {
      const onclick = (): void => {
        // Set.delete answers whether the kind was there, so one press adds it and the next takes
        // it away.
        if (!this.#pressed.delete(kind)) this.#pressed.add(kind);
        filterChanged();
      };
      this.#chips.set(kind, element('button', { type: 'button', class: 'v-chip', 'data-kind': kind, onclick }));
    }
    // A Map keeps the order of insertion, so the chips stand in the order of REFERENCE_KINDS.
    this.#chipBar.append(...this.#chips.values());
    this.el = element('div', { class: 'reference-controls' }, this.#history, this.#counter, this.#chipBar, this.#note);
  }

  shows(kind: ReferenceKind): boolean {
    return this.#pressed.size === 0 || this.#pressed.has(kind);
  }

  /** A filter that was set for another name would hide what is found. */
  releaseChips(): void {
    // Calls no filterChanged, so the rows and the chips' aria-pressed stay as they were until the
    // caller renders again.
    this.#pressed.clear();
  }

  /**
   * Runs at the start of each render, before the rows of the current search are ready. An option
   * that exists for an id is used again and only its text is set.
   */
  renderHistory(searches: readonly ReferenceSearch[], current: ReferenceSearch | null): void {
    const select = this.#history;
    const known = new Map([...select.options].map((option) => [option.value, option]));
    const options = searches.map(({ id, symbol, entries }) => {
      const option = known.get(String(id)) ?? element('option', { value: String(id) });
      option.text = t('referencesView.historyEntry', {
        symbol: symbol || t('referencesView.noSymbol'),
        count: entries.length,
      });
      return option;
    });
    // The children are replaced only when an option was added, dropped or moved; a new count alone
    // leaves the list as it is.
    if (options.length !== known.size || options.some((option, at) => select.options[at] !== option))
      select.replaceChildren(...options);
    // With no current search this is the text 'undefined', which matches no id, so nothing is
    // selected.
    select.value = String(current?.id);
    this.el.hidden = current === null;
    this.#note.hidden = !current?.truncated;
  }

  /**
   * The counts come from the whole graph and not from the filtered rows, so pressing a chip does
   * not change the numbers.
   */
  renderCounts({ entries }: ReferenceSearch, { counts, files }: ReferenceGraph): void {
    this.#counter.textContent = t('referencesView.count', { count: entries.length, files });
    this.#note.textContent = t('referencesView.truncated', { count: entries.length });
    for (const [kind, chip] of this.#chips) {
      chip.textContent = `${kindLabel(kind)} ${counts.get(kind) ?? 0}`;
      // A kind without entries can't be pressed, but one that is pressed stays enabled, or its
      // filter could not be taken back after a new search result.
      chip.disabled = !counts.has(kind) && !this.#pressed.has(kind);
      setAttribute(chip, 'aria-pressed', this.#pressed.has(kind));
    }
  }

  /**
   * The chips' own texts are not set here; they follow with the next renderCounts.
   */
  refreshLabels(): void {
    labelButton(this.#history, t('referencesView.history'));
    this.#chipBar.ariaLabel = t('referencesView.filter');
  }
}
