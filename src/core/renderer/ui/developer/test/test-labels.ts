/** How states, durations and failures of tests read and look. */
import * as lucide from 'lucide-static';
import { isMessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { TestControllerSnapshot, TestNodeState } from '../../../model/developer/test/contract.ts';
import { element } from '../../kit/element.ts';
import { drawIcon, icon } from '../../kit/icon.ts';
import { formatTenths } from '../../views/format.ts';

const STATE_ICONS: Readonly<Record<TestNodeState, string>> = {
  passed: lucide.CircleCheck,
  failed: lucide.CircleX,
  errored: lucide.CircleAlert,
  skipped: lucide.CircleMinus,
  running: lucide.CircleEllipsis,
  'not-run': lucide.CircleDashed,
};
/**
 * Icons drawn so far, one per state and made on first use. stateIcon hands out clones, because a
 * DOM node can stand in one place only and the cached one would jump from row to row.
 */
const drawn: Partial<Record<TestNodeState, SVGElement>> = {};

export function stateLabel(state: TestNodeState): string {
  if (state === 'not-run') return t('tests.notRun');
  return t(state === 'running' ? 'tests.status.running' : `tests.nodeStatus.${state}`);
}

export function stateIcon(state: TestNodeState): HTMLElement {
  const label = stateLabel(state);
  const picture = (drawn[state] ??= drawIcon(STATE_ICONS[state])).cloneNode(true);
  return element('span', { class: 'testing-state', role: 'img', 'aria-label': label, title: label }, picture);
}

export function twistie(isBranch: boolean): HTMLElement {
  return element('span', { class: 'tree-arrow' }, isBranch && icon('chevron-right'));
}

/**
 * Null gives an empty text, which callers filter out when they join their parts. The unit depends
 * on the unrounded value: 250 stays in milliseconds, while 1500 is passed to formatTenths as 1.5
 * seconds.
 */
export function durationText(durationMs: number | null): string {
  if (durationMs === null) return '';
  if (durationMs < 1000) return t('tests.milliseconds', { value: Math.round(durationMs) });
  return t('tests.seconds', { value: formatTenths(durationMs / 1000) });
}

/** Never the code itself. */
export function testingFailureText(code: string): string {
  // The key is put together from a runtime code, so it may name no message. The check below turns
  // such a code into the general text.
  const key = `tests.failure.${code}`;
  return t(isMessageKey(key) ? key : 'tests.failure.unknown');
}

/**
 * The failure of the run comes before that of the cleanup. Either may be null, and two nulls give
 * an empty list.
 */
export function failureTexts({ failureCode, cleanupFailureCode }: TestControllerSnapshot): string[] {
  return [failureCode, cleanupFailureCode].flatMap((code) => (code === null ? [] : [testingFailureText(code)]));
}
