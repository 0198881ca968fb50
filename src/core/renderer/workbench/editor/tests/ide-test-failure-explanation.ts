import type { TestSourceLocation } from '#contracts/shared/developer/test/runs.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { isAssistantDeclined } from '../../../model/assistants/contract.ts';
import { plainAssistantFailure } from '../../../model/assistants/failure-text.ts';
import type { TestFailureExplanation } from '../../../model/developer/test/contract.ts';
import { element } from '../../../ui/kit/element.ts';
import { kitButton } from '../../../ui/kit/kit-button.ts';

export type OpenLocation = (location: TestSourceLocation) => unknown;

const HEADINGS = {
  'outdated-expectation': 'tests.aiOutdatedExpectation',
  'code-defect': 'tests.aiCodeDefect',
  undetermined: 'tests.aiUndetermined',
} as const;

/** Whoever opens files tells the person why one can't be. */
export function openQuietly(open: OpenLocation, location: TestSourceLocation): void {
  Promise.resolve(open(location)).catch(() => undefined);
}

/** The failure's stack before it may be longer than what shows. */
function appendInSight(parent: HTMLElement, made: HTMLElement): void {
  parent.append(made);
  made.scrollIntoView({ block: 'nearest' });
}

/** Says in the peek why an assistant has not done what it was asked for, if that was not the person's own choice. */
export function showAssistantFailure(parent: HTMLElement, error: unknown): void {
  parent.querySelector(':scope > .test-failure-error')?.remove();
  if (isAssistantDeclined(error)) return;
  const text = plainAssistantFailure(failureText(error));
  appendInSight(parent, element('p', { class: 'test-failure-error', role: 'alert' }, text));
}

/** Puts an assistant's explanation at the end of a failure's peek, in place of an earlier one. */
export function appendIdeTestFailureExplanation(
  parent: HTMLElement,
  { classification, explanation, facts }: TestFailureExplanation,
  open: OpenLocation,
  fix: () => Promise<unknown>,
): void {
  parent.querySelector('.test-failure-explanation')?.remove();
  const rows = facts.map(({ kind, path, range, excerpt }) => {
    const line = range ? range.start.line + 1 : null;
    const label = `${kind}: ${path}${line === null ? '' : `:${line}`}`;
    const link = kitButton({ label, variant: 'ghost', onClick: () => openQuietly(open, { path, line }) });
    return element('div', {}, link, element('pre', {}, excerpt));
  });
  const fixButton: HTMLButtonElement = kitButton({
    label: t('tests.aiFixAndRerun'),
    onClick() {
      fixButton.disabled = true;
      void fix()
        .catch((error: unknown) => showAssistantFailure(section, error))
        .then(() => (fixButton.disabled = false));
    },
  });
  const section = element(
    'section',
    { class: 'test-failure-explanation' },
    element('h4', {}, t(HEADINGS[classification])),
    element('p', {}, explanation),
    ...rows,
    classification !== 'undetermined' && fixButton,
  );
  appendInSight(parent, section);
}
