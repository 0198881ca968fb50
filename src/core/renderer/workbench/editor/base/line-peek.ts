import { EditorView } from '@codemirror/view';
import { element } from '../../../ui/kit/element.ts';
import { keepLineBlockFitted } from '../../../ui/kit/line-block.ts';
import { hidePeekBlock, showPeekBlock } from './peek-block.ts';
import './line-peek.css';

const PEEK_HEIGHT = 260;
/** Room for the scroll bar. */
const PEEK_MARGIN = 24;
/** The line goes near the top, so that a low editor shows the whole block. */
const LINES_ABOVE_PX = 64;

export interface LinePeekContent {
  readonly title: string;
  readonly closeLabel: string;
  /** Beside "line-peek". */
  readonly className?: string;
  readonly body: readonly Node[];
  /** In pixels, where the usual height would be mostly empty. */
  readonly height?: number;
  /** Buttons between the title and the one that closes. */
  readonly actions?: readonly Node[];
}

/** A titled block under a line of an editor. Escape closes it. Shows one at a time. */
export class LinePeek {
  #shown: { readonly view: EditorView; readonly dom: HTMLElement; readonly sizes: ResizeObserver } | null = null;

  /** The line counts from one. Answers the block, to which more may be added while `isShown` holds for it. */
  show(view: EditorView, line: number, content: LinePeekContent): HTMLElement {
    this.close();
    const { title, closeLabel, className = '', body, actions = [], height = PEEK_HEIGHT } = content;
    const leave = (): void => {
      this.close();
      view.focus();
    };
    const close = element(
      'button',
      { type: 'button', class: 'v-btn v-ghost v-icon line-peek-close', 'aria-label': closeLabel, onclick: leave },
      '×',
    );
    const onkeydown = (event: KeyboardEvent): void => {
      if (event.key !== 'Escape') return;
      event.preventDefault();
      leave();
    };
    const dom = element(
      'section',
      {
        class: `line-block line-peek ${className}`.trim(),
        'aria-label': title,
        tabindex: -1,
        '--line-peek-height': `${height}px`,
        onkeydown,
      },
      element('header', {}, element('span', { class: 'line-peek-title' }, title), ...actions, close),
      ...body,
    );
    const sizes = keepLineBlockFitted(view, dom, { rightMargin: PEEK_MARGIN });
    this.#shown = { view, dom, sizes };
    const { doc } = view.state;
    const { to } = doc.line(Math.max(1, Math.min(line, doc.lines)));
    // The editor draws a block only once it has scrolled to it.
    let wantsFocus = true;
    const attached = (): void => {
      if (wantsFocus && dom.isConnected) close.focus({ preventScroll: true });
      wantsFocus &&= !dom.isConnected;
    };
    showPeekBlock(view, to, dom, height, attached, () => this.close());
    view.dispatch({ effects: EditorView.scrollIntoView(to, { y: 'start', yMargin: LINES_ABOVE_PX }) });
    attached();
    return dom;
  }

  isShown(dom: HTMLElement): boolean {
    return this.#shown?.dom === dom;
  }

  close(): void {
    const shown = this.#shown;
    this.#shown = null;
    if (!shown) return;
    shown.sizes.disconnect();
    hidePeekBlock(shown.view, shown.dom);
  }
}
