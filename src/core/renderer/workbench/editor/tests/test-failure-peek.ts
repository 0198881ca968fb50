import { EditorView } from '@codemirror/view';
import type { TestAssertion, TestResultNode, TestStackFrame } from '#contracts/shared/developer/test/results.ts';
import { isTestSourceLocation } from '#contracts/shared/developer/test/runs.ts';
import { diffLines } from '#contracts/shared/diff/line-diff.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { TestingAssistant } from '../../../model/developer/test/contract.ts';
import { element } from '../../../ui/kit/element.ts';
import { kitButton } from '../../../ui/kit/kit-button.ts';
import { hidePeekBlock, showPeekBlock } from '../contract.ts';
import {
  appendIdeTestFailureExplanation,
  failureParagraph,
  type OpenLocation,
  openQuietly,
} from './ide-test-failure-explanation.ts';
import './test-failure-peek.css';

/** As in the style sheet. */
const PEEK_HEIGHT = 260;
/** Room for the scroll bar. */
const PEEK_MARGIN = 24;
/** The failing line goes near the top, so that a low editor shows the whole block. */
const LINES_ABOVE_PX = 64;

/** What went wrong with one test, under a line of its editor. Shows one block at a time. */
export class TestFailurePeek {
  #ai: TestingAssistant | null = null;
  #shown: { readonly view: EditorView; readonly dom: HTMLElement; readonly sizes: ResizeObserver } | null = null;

  attachAi(ai: TestingAssistant | null): void {
    this.#ai = ai;
  }

  show(view: EditorView, line: number, node: TestResultNode, openLocation: OpenLocation): void {
    this.close();
    const leave = (): void => {
      this.close();
      view.focus();
    };
    const label = t('tests.closePeek');
    const close = element(
      'button',
      { type: 'button', class: 'v-btn v-ghost v-icon test-failure-close', 'aria-label': label, onclick: leave },
      '×',
    );
    const header = element('header', {}, element('span', { class: 'test-failure-title' }, node.name), close);
    const onkeydown = (event: KeyboardEvent): void => {
      if (event.key !== 'Escape') return;
      event.preventDefault();
      leave();
    };
    const dom = element(
      'section',
      { class: 'test-failure-peek', 'aria-label': node.name, tabindex: -1, onkeydown },
      header,
      testFailureDetails(node, openLocation),
    );
    if (this.#ai?.enabled('explain')) header.append(this.#explainButton(this.#ai, dom, node, openLocation));

    const sizes = new ResizeObserver(() => fitInto(view, dom));
    sizes.observe(view.scrollDOM);
    this.#shown = { view, dom, sizes };
    const { doc } = view.state;
    const { to } = doc.line(Math.max(1, Math.min(line, doc.lines)));
    // The editor draws a block only once it has scrolled to it.
    let wantsFocus = true;
    const attached = (): void => {
      if (wantsFocus && dom.isConnected) close.focus({ preventScroll: true });
      wantsFocus &&= !dom.isConnected;
    };
    showPeekBlock(view, to, dom, PEEK_HEIGHT, attached, () => this.close());
    view.dispatch({ effects: EditorView.scrollIntoView(to, { y: 'start', yMargin: LINES_ABOVE_PX }) });
    attached();
  }

  close(): void {
    const shown = this.#shown;
    this.#shown = null;
    if (!shown) return;
    shown.sizes.disconnect();
    hidePeekBlock(shown.view, shown.dom);
  }

  #explainButton(ai: TestingAssistant, dom: HTMLElement, node: TestResultNode, open: OpenLocation): HTMLElement {
    const isShown = (): boolean => this.#shown?.dom === dom;
    const explain = async (): Promise<void> => {
      button.disabled = true;
      try {
        const report = await ai.explain(node);
        if (isShown()) appendIdeTestFailureExplanation(dom, report, open, () => ai.fix(report));
      } catch (error) {
        if (isShown()) dom.append(failureParagraph(error));
      }
      button.disabled = false;
    };
    const button = kitButton({
      label: t('tests.aiExplain'),
      icon: 'sparkle',
      showLabel: true,
      variant: 'ghost',
      onClick: () => void explain(),
    });
    return button;
  }
}

function fitInto({ scrollDOM, contentDOM }: EditorView, dom: HTMLElement): void {
  dom.style.left = `${contentDOM.offsetLeft}px`;
  dom.style.maxWidth = `${Math.max(0, scrollDOM.clientWidth - contentDOM.offsetLeft - PEEK_MARGIN)}px`;
}

export function testFailureDetails(
  { message, assertion, stack = [] }: TestResultNode,
  open: OpenLocation,
): HTMLElement {
  return element(
    'div',
    { class: 'test-failure-details' },
    message && element('pre', { class: 'test-failure-message' }, message),
    assertion && comparison(assertion),
    stack.length > 0 &&
      element(
        'ol',
        { class: 'test-failure-stack', 'aria-label': t('tests.stack') },
        ...stack.map((frame) => stackItem(frame, open)),
      ),
  );
}

function comparison({ expected, actual }: TestAssertion): HTMLElement {
  const cell = (line: number | null, text: string) =>
    element('td', { 'data-line': line ?? '' }, element('pre', {}, text));
  return element(
    'table',
    { class: 'test-failure-diff', 'aria-label': t('tests.expectedActual') },
    element('tr', {}, element('th', {}, t('tests.expected')), element('th', {}, t('tests.actual'))),
    ...diffLines(expected, actual).map(({ kind, leftLine, leftText, rightLine, rightText }) =>
      element('tr', { class: `test-failure-diff-${kind}` }, cell(leftLine, leftText), cell(rightLine, rightText)),
    ),
  );
}

function stackItem({ text, location }: TestStackFrame, open: OpenLocation): HTMLElement {
  if (!isTestSourceLocation(location)) return element('li', {}, text);
  return element('li', {}, element('button', { type: 'button', onclick: () => openQuietly(open, location) }, text));
}
