/*
 * Checks that an assistant's explanation and its refusal are both scrolled into sight when they
 * are added to a failure's peek whose earlier content overflows it.
 */
import { expect, onTestFinished, test } from 'vitest';
import { element } from '../../../ui/kit/element.ts';
import { appendIdeTestFailureExplanation, showAssistantFailure } from './ide-test-failure-explanation.ts';

const REPORT = { classification: 'code-defect', explanation: 'Off by one', facts: [] } as const;

test.each<[string, (peek: HTMLElement) => void]>([
  [
    'an explanation',
    (peek) =>
      appendIdeTestFailureExplanation(
        peek,
        REPORT as never,
        () => {},
        async () => {},
      ),
  ],
  ['a refusal', (peek) => showAssistantFailure(peek, new Error('no'))],
])('%s comes in sight below a long stack', (_what, show) => {
  const stack = element('div');
  const peek = element('div', {}, stack);
  // 900px of stack in a box of 200px: unscrolled, the added element would start about 700px below
  // the box's lower edge.
  stack.style.height = '900px';
  Object.assign(peek.style, { height: '200px', overflow: 'auto' });
  document.body.append(peek);
  onTestFinished(() => peek.remove());
  show(peek);
  const { top } = peek.lastElementChild!.getBoundingClientRect();
  expect(top).toBeLessThan(peek.getBoundingClientRect().bottom);
});
