/*
 * Shows the headers of enclosing scopes in an overlay above the scrolled text. Scrolling, editor
 * updates and changes of the source lead to `schedule`, which has the editor run `measure` to read
 * geometry and then `apply` to write the rows. `apply` also keeps the headers and line height that
 * `height`, `reveal` and the scroll margin work with. A signature of the last layout prevents
 * redrawing rows that would come out the same.
 */
import './sticky-scroll.css';
import { syntaxTree } from '@codemirror/language';
import type { Extension, Line, Text } from '@codemirror/state';
import { EditorView, ViewPlugin, type ViewUpdate } from '@codemirror/view';
import { highlightTree } from '@lezer/highlight';
import { currentLanguage, t } from '#contracts/shared/i18n/translation.ts';
import { element, type ElementChild } from '../../../../ui/kit/element.ts';
import { codeHighlighters } from '../../highlight/code-highlight.ts';
import type { StickySource } from '../contract.ts';
import { MAX_PINNED_TEXT } from '../limits.ts';
import { stickyHeadersForViewport, type StickyHeader } from './sticky-headers.ts';

/** In pixels from the editor's upper left corner. */
interface StickyLayout {
  readonly headers: readonly StickyHeader[];
  readonly top: number;
  /**
   * The scroller's client width, which leaves out a vertical scrollbar, so the rows do not cover
   * it.
   */
  readonly width: number;
  readonly gutterWidth: number;
  /** From where line numbers end to where the gutters end; null without line numbers. */
  readonly numberInset: number | null;
  readonly textLeft: number;
  readonly lineHeight: number;
  readonly font: string;
  readonly tabSize: number;
}

/** Between the pinned rows and a line that a click on one of them has revealed. */
const REVEAL_GAP_PX = 2;

/** Pins the first lines of the scopes that the top of the editor lies in. */
export function stickyScrollExtension(source: StickySource): Extension {
  return ViewPlugin.define((view) => new StickyScrollView(view, source), {
    // A cursor that moves upwards must not vanish behind the pinned rows.
    provide: (plugin) => EditorView.scrollMargins.of((view) => ({ top: view.plugin(plugin)?.height ?? 0 })),
  });
}

export class StickyScrollView {
  readonly #view: EditorView;
  readonly #source: StickySource;
  /**
   * Hangs on the editor's outer element rather than in the scroller, so it stays put while the
   * text moves. It is hidden from screen readers because its rows repeat text of the document.
   */
  readonly #overlay = element('div', { class: 'cm-sticky-scroll', 'aria-hidden': true, hidden: true });
  readonly #listeners = new AbortController();
  readonly #unsubscribe: () => void;
  #headers: readonly StickyHeader[] = [];
  /**
   * The last applied layout as a string, empty while nothing is pinned.
   */
  #signature = '';
  /**
   * The text that the rows were drawn from. The signature holds positions and shortened labels, so
   * an edit further along a pinned line might not show in it.
   */
  #doc: Text | undefined;
  #lineHeight = 0;

  constructor(view: EditorView, source: StickySource) {
    this.#view = view;
    this.#source = source;
    const { signal } = this.#listeners;
    view.dom.append(this.#overlay);
    view.scrollDOM.addEventListener('scroll', () => this.schedule(), { passive: true, signal });
    // Not passive, because `#onWheel` cancels the event.
    this.#overlay.addEventListener('wheel', (event) => this.#onWheel(event), { passive: false, signal });
    this.#overlay.addEventListener('mousedown', (event) => this.#onPress(event), { signal });
    this.#unsubscribe = source.subscribe(() => this.schedule());
    this.schedule();
  }

  get pinned(): readonly StickyHeader[] {
    return this.#headers;
  }

  get height(): number {
    return this.#headers.length * this.#lineHeight;
  }

  update({ docChanged, geometryChanged, state, startState, transactions, viewportChanged }: ViewUpdate): void {
    // The syntax tree also changes without an edit, when background parsing gets further, and that
    // can bring new scopes or colours.
    const isChanged = docChanged || viewportChanged || geometryChanged || syntaxTree(state) !== syntaxTree(startState);
    if (isChanged || transactions.some((each) => each.reconfigured)) this.schedule();
  }

  schedule(): void {
    // The shared key makes repeated calls before the next measurement count as one request.
    // Reading and writing are kept apart so that the page's layout is not forced again between
    // them.
    this.#view.requestMeasure({ key: this, read: () => this.measure(), write: (layout) => this.apply(layout) });
  }

  measure(): StickyLayout | null {
    const view = this.#view;
    if (!this.#source.enabled()) return null;
    // How far the document's top lies above the scroller's top edge: 300 when 300 pixels are
    // scrolled away. At zero or below, no line is hidden and nothing is pinned.
    const depth = view.scrollDOM.getBoundingClientRect().top - view.documentTop;
    return depth > 0 ? this.#layoutFrom(view.state.doc.lineAt(view.lineBlockAtHeight(depth).from).number) : null;
  }

  /** Pins the scopes for a line that is known to be the first in sight. */
  showFrom(firstVisibleLine: number): void {
    this.apply(this.#source.enabled() ? this.#layoutFrom(firstVisibleLine) : null);
  }

  layout(headers: readonly StickyHeader[]): StickyLayout {
    const { contentDOM, defaultLineHeight, dom, scrollDOM, state } = this.#view;
    const editor = dom.getBoundingClientRect();
    const gutters = scrollDOM.querySelector('.cm-gutters')?.getBoundingClientRect();
    const numbers = scrollDOM.querySelector('.cm-lineNumbers')?.getBoundingClientRect();
    const line = contentDOM.querySelector('.cm-line');
    // The text begins after the line's own padding; with no line drawn, the content's edge has to
    // do.
    const padding = line ? Number.parseFloat(getComputedStyle(line).paddingLeft) : 0;
    return {
      headers,
      top: scrollDOM.getBoundingClientRect().top - editor.top,
      width: scrollDOM.clientWidth,
      gutterWidth: gutters?.width ?? 0,
      numberInset: gutters && numbers ? gutters.right - numbers.right : null,
      textLeft: Math.round((line ?? contentDOM).getBoundingClientRect().left + padding - editor.left),
      lineHeight: defaultLineHeight,
      font: getComputedStyle(contentDOM).fontFamily,
      tabSize: state.tabSize,
    };
  }

  apply(layout: StickyLayout | null): void {
    const { state } = this.#view;
    const lastLine = layout?.headers.at(-1)?.line;
    // A row that was drawn before the parser had reached it gets its colours afterwards.
    const isParsed = lastLine !== undefined && syntaxTree(state).length >= this.#lineOf(lastLine).to;
    // The language belongs to the signature because the rows' titles contain translated text.
    const signature = layout ? JSON.stringify([layout, isParsed, currentLanguage()]) : '';
    // An equal signature is enough only while the text is the same object. With nothing pinned
    // there is no row to go stale, so the text does not matter.
    if (signature === this.#signature && (signature === '' || state.doc === this.#doc)) return;
    this.#signature = signature;
    this.#doc = layout ? state.doc : undefined;
    this.#headers = layout?.headers ?? [];
    this.#lineHeight = layout?.lineHeight ?? 0;
    this.#overlay.hidden = this.#headers.length === 0;
    // Without a layout this is a call with no arguments, which empties the overlay.
    this.#overlay.replaceChildren(...(layout?.headers.map((header, index) => this.row(header, index, layout)) ?? []));
    if (!layout) return;
    const { font, lineHeight, tabSize, top, width } = layout;
    Object.assign(this.#overlay.style, {
      top: `${top}px`,
      width: width > 0 ? `${width}px` : '',
      fontFamily: font,
      lineHeight: `${lineHeight}px`,
      tabSize: String(tabSize),
    });
  }

  row(header: StickyHeader, index: number, layout: StickyLayout): HTMLElement {
    const { gutterWidth, lineHeight, numberInset, textLeft } = layout;
    const line = this.#lineOf(header.line);
    const length = t('symbols.stickyLines', { count: header.endLine - header.line + 1 });
    return element(
      'div',
      {
        class: 'cm-sticky-row',
        title: `${header.path.join(' › ')}\n${length}`,
        'data-index': index,
        'data-line': line.number,
        '--height': `${lineHeight}px`,
        '--gutter': `${gutterWidth}px`,
        '--number-inset': `${numberInset ?? 0}px`,
        '--shift': `${textLeft - gutterWidth}px`,
      },
      gutterWidth > 0 && element('span', { class: 'cm-sticky-gutter' }, numberInset !== null && line.number),
      element('span', { class: 'cm-sticky-text' }, ...this.highlighted(line)),
    );
  }

  highlighted(line: Line): ElementChild[] {
    const text = line.text.slice(0, MAX_PINNED_TEXT);
    const tree = syntaxTree(this.#view.state);
    const end = line.from + text.length;
    // A tree that stops short of the text's end would colour only a part, so the plain text is
    // drawn. `apply` draws the row again once the last pinned line is parsed.
    if (tree.length < end) return [text];
    const parts: ElementChild[] = [];
    // Counts the characters already put out. For a line `class A {` whose first token covers 0 to
    // 5, a span with `class` is added and this becomes 5; whatever lies between tokens follows
    // unstyled.
    let drawn = 0;
    const addToken = (from: number, to: number, classes: string): void => {
      const [start, stop] = [from - line.from, to - line.from];
      parts.push(text.slice(drawn, start), element('span', { class: classes }, text.slice(start, stop)));
      drawn = stop;
    };
    highlightTree(tree, codeHighlighters, addToken, line.from, end);
    return [...parts, text.slice(drawn)];
  }

  /** Goes to a pinned scope, and shows its first line just below the rows of its parents. */
  reveal(index: number): void {
    const header = this.#headers[index];
    if (!header) return;
    const view = this.#view;
    // The text may have become shorter since the rows were drawn, and a selection beyond its end
    // would throw.
    const anchor = Math.min(header.anchor, view.state.doc.length);
    // The editor adds the height of the present rows by itself.
    const yMargin = index * this.#lineHeight + REVEAL_GAP_PX - this.height;
    view.dispatch({ selection: { anchor }, effects: EditorView.scrollIntoView(anchor, { y: 'start', yMargin }) });
    view.focus();
  }

  destroy(): void {
    this.#unsubscribe();
    this.#listeners.abort();
    this.#overlay.remove();
  }

  #layoutFrom(firstVisibleLine: number): StickyLayout | null {
    const headers = stickyHeadersForViewport(this.#view.state, firstVisibleLine, this.#source.symbols());
    // No headers count as no layout, so `apply` has a single state for nothing pinned.
    return headers.length > 0 ? this.layout(headers) : null;
  }

  #lineOf(lineNumber: number): Line {
    const { doc } = this.#view.state;
    // Limited to the last line, since headers can come from symbols of an earlier, longer text.
    return doc.line(Math.min(lineNumber, doc.lines));
  }

  #onWheel(event: WheelEvent): void {
    event.preventDefault();
    // The overlay lies outside the scroller, so a wheel turn over it has to be passed on by hand.
    this.#view.scrollDOM.scrollBy(event.deltaX, event.deltaY);
  }

  #onPress(event: MouseEvent): void {
    const row = event.target instanceof Element && event.target.closest<HTMLElement>('.cm-sticky-row');
    if (event.button !== 0 || !row) return;
    // Keeps the browser from starting a text selection or moving the focus before `reveal` does
    // its part.
    event.preventDefault();
    this.reveal(Number(row.dataset['index']));
  }
}
