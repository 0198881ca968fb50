/*
 * Builds the block under an editor line that tells why a test failed: the message, expected
 * against actual, the stack, and buttons to repeat the test or to ask an assistant. `show` makes
 * the content and hands it to a single `LinePeek`; the explain button later adds the assistant's
 * answer to that same element. The assistant decides which buttons appear, and it is asked during
 * `show`, so one attached later counts from the next `show`.
 */
import type { EditorView } from '@codemirror/view';
import type { TestAssertion, TestResultNode, TestStackFrame } from '#contracts/shared/developer/test/results.ts';
import { isTestSourceLocation } from '#contracts/shared/developer/test/runs.ts';
import { diffLines } from '#contracts/shared/diff/line-diff.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { TestingAssistant } from '../../../model/developer/test/contract.ts';
import { element } from '../../../ui/kit/element.ts';
import { kitButton } from '../../../ui/kit/kit-button.ts';
import { LinePeek } from '../base/line-peek.ts';
import {
  appendIdeTestFailureExplanation,
  showAssistantFailure,
  type OpenLocation,
  openQuietly,
} from './ide-test-failure-explanation.ts';
import './test-failure-peek.css';

/** What went wrong with one test, under a line of its editor. Shows one block at a time. */
export class TestFailurePeek {
  #ai: TestingAssistant | null = null;
  readonly #peek = new LinePeek();
  readonly #repeat: (node: TestResultNode) => void;

  constructor(repeat: (node: TestResultNode) => void) {
    this.#repeat = repeat;
  }

  attachAi(ai: TestingAssistant | null): void {
    this.#ai = ai;
  }

  show(view: EditorView, line: number, node: TestResultNode, openLocation: OpenLocation): void {
    const ai = this.#ai?.enabled('explain') ? this.#ai : null;
    // `dom` gets its value only from the `#peek.show` call below, which needs this button first.
    // The function puts off reading it until a click; reading it here would throw.
    const explain = ai && this.#explainButton(ai, () => dom, node, openLocation);
    // Does not depend on explaining being enabled: the assistant only says whether the test can be
    // repeated, and the constructor's callback does it.
    const repeat = this.#ai?.canRepeat(node) && this.#repeatButton(node);
    const dom = this.#peek.show(view, line, {
      title: node.name,
      closeLabel: t('tests.closePeek'),
      className: 'test-failure-peek',
      actions: [repeat, explain].filter((button) => button instanceof HTMLElement),
      body: [testFailureDetails(node, openLocation)],
    });
  }

  close(): void {
    this.#peek.close();
  }

  #repeatButton(node: TestResultNode): HTMLElement {
    const onClick = (): void => this.#repeat(node);
    return kitButton({ label: t('tests.repeatInOrder'), icon: 'restart', showLabel: true, variant: 'ghost', onClick });
  }

  #explainButton(
    ai: TestingAssistant,
    shownIn: () => HTMLElement,
    node: TestResultNode,
    open: OpenLocation,
  ): HTMLElement {
    // The peek may have been closed or given to another test while the assistant worked; its
    // answer or failure is then dropped.
    const isShown = (): boolean => this.#peek.isShown(shownIn());
    const explain = async (): Promise<void> => {
      // Keeps a second click from asking again while the first request runs. The `catch` swallows
      // a failed request, so the button comes back after that too.
      button.disabled = true;
      try {
        const report = await ai.explain(node);
        if (isShown()) appendIdeTestFailureExplanation(shownIn(), report, open, () => ai.fix(report));
      } catch (error) {
        if (isShown()) showAssistantFailure(shownIn(), error);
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

/**
 * A result without a stack counts as having an empty one, and neither gets a list.
 */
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
  // A side with no line in this row has a null number, which becomes an empty `data-line`.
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
  // A frame whose location can't be opened stays plain text instead of a button.
  if (!isTestSourceLocation(location)) return element('li', {}, text);
  return element('li', {}, element('button', { type: 'button', onclick: () => openQuietly(open, location) }, text));
}
