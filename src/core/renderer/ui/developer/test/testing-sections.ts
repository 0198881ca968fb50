/** What the Testing view shows above and below its tree, and in its place. */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { TestControllerSnapshot, TestNodeState, TestTreeNode } from '../../../model/developer/test/contract.ts';
import { element } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';
import { FOOTER_FAILURES } from './limits.ts';
import { failureTexts, stateLabel } from './test-labels.ts';
import type { TestingSummary } from './testing-tree-projection.ts';

/**
 * Rebuilds the heading, the bar and the counters from the totals of the tree. Bar and counters
 * share one filtered list, so they show the same states in the same order.
 */
export function renderTestingOverview(
  overview: HTMLElement,
  stats: Readonly<TestingSummary>,
  filesLeftOut: number,
): void {
  // States without tests are left out. The counts go to the bar as they are: 3 passed and 1 failed
  // give shares of 3 and 1, not percentages.
  const counts = (Object.entries(stats.counts) as [TestNodeState, number][]).filter(([, count]) => count > 0);
  overview.replaceChildren(
    element('h3', {}, t('tests.discoveredCounts', { count: stats.total, files: stats.files })),
    element(
      'div',
      { class: 'testing-progress', 'aria-hidden': true },
      ...counts.map(([state, count]) => element('span', { 'data-test-state': state, '--share': count })),
    ),
    element(
      'div',
      { class: 'testing-counters' },
      ...counts.map(([state, count]) => element('span', { 'data-test-state': state }, `${count} ${stateLabel(state)}`)),
    ),
  );
  if (filesLeftOut > 0)
    overview.append(element('p', { class: 'v-hint' }, t('tests.filesLeftOut', { count: filesLeftOut })));
}

export function testingWorkflowStatus(
  snapshot: TestControllerSnapshot,
  continuous: boolean,
  rootPath: string | undefined,
): string {
  // A snapshot of another workspace reads as idle, so its status and failures do not appear under
  // this root. One without a workspace is shown as it is.
  if (snapshot.workspaceRoot !== null && snapshot.workspaceRoot !== rootPath) return t('tests.status.idle');
  const status = t(`tests.status.${snapshot.status}`);
  const details = failureTexts(snapshot).join(' · ');
  // Failures take precedence: while there are some, the hint about continuous runs is left out.
  if (details !== '') return `${status}: ${details}`;
  return continuous ? `${status} · ${t('tests.continuous')}` : status;
}

export function renderTestingFooter(
  footer: HTMLElement,
  { failed, continuous }: Readonly<TestingSummary>,
  snapshot: TestControllerSnapshot,
  rootPath: string | undefined,
  openFailure: (node: TestTreeNode) => void,
): void {
  // Read before the footer is emptied, so that a list the user has closed stays closed. When there
  // was no list before, it starts open.
  const open = footer.querySelector('details')?.open ?? true;
  // The last result is shown only for the workspace it belongs to; otherwise the footer has just
  // the status line.
  const result = snapshot.workspaceRoot === rootPath ? snapshot.result : null;
  footer.replaceChildren(element('p', { class: 'v-hint' }, testingWorkflowStatus(snapshot, continuous, rootPath)));
  if (result) {
    const title = `${result.scope.path}: ${t('tests.counts', result.counts)}`;
    // Put in front of the status line, which is already in the footer.
    footer.prepend(element('p', { title }, t('tests.lastRunCounts', result.counts)));
  }
  if (failed.length === 0) return;
  // Only the first failures get a button, while the heading below still counts all of them.
  const entries = failed
    .slice(0, FOOTER_FAILURES)
    .map((node) => kitButton({ label: node.name, variant: 'ghost', onClick: () => openFailure(node) }));
  const heading = element('summary', {}, t('tests.failedCount', { count: failed.length }));
  footer.append(element('details', { class: 'v-section', open }, heading, ...entries));
}

/**
 * Offers the way out that fits the cause. If there are files, the filters hide them and can be
 * reset; if there are none, a refresh may find some, but not during a run. The block is made
 * visible here and has to be hidden again by the caller.
 */
export function renderTestingEmptyState(
  block: HTMLElement,
  hasFiles: boolean,
  running: boolean,
  reset: () => void,
  refresh: () => void,
): void {
  block.replaceChildren(
    element('p', {}, t(hasFiles ? 'tests.noMatches' : 'tests.noDiscoveredTests')),
    hasFiles
      ? kitButton({ label: t('tests.resetFilters'), onClick: reset })
      : kitButton({ label: t('tests.refresh'), disabled: running, onClick: refresh }),
  );
  block.hidden = false;
}
