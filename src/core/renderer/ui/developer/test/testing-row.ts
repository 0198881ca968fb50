/*
 * Builds one row of the Testing tree: arrow, state icon, name, meta texts and action buttons. The
 * row holds no state; what it shows comes from the node and the ports, and each interaction is
 * passed back through the ports. A click on the row toggles a branch or opens a leaf, while clicks
 * in the action area are left to the buttons.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { TestRunOptions, TestTreeNode } from '../../../model/developer/test/contract.ts';
import { element } from '../../kit/element.ts';
import { icon, type IconName } from '../../kit/icon.ts';
import { kitButton } from '../../kit/kit-button.ts';
import { durationText, stateIcon, testingFailureText, twistie } from './test-labels.ts';
import type { CoverageAnswer } from './testing-coverage.ts';
import type { TestingRow } from './testing-tree-projection.ts';

export interface TestingRowPorts {
  readonly running: boolean;
  /** Undefined while the host is being asked. */
  readonly coverage: CoverageAnswer | undefined;
  readonly toggle: () => void;
  readonly open: () => void;
  readonly run: (options: TestRunOptions) => void;
}

export function createTestingRow({ node, level, expanded }: TestingRow, ports: TestingRowPorts): HTMLElement {
  const isBranch = node.children.length > 0;
  const onclick = (event: MouseEvent): void => {
    // Clicks on the buttons bubble up to the row. Without this check, starting a test would also
    // toggle or open its node.
    if ((event.target as Element).closest('.testing-node-actions')) return;
    if (isBranch) ports.toggle();
    else ports.open();
  };
  // A file row shows the last part of its path, with the folder behind it: src/a/b.test.ts gives
  // b.test.ts and src/a. Without a slash lastIndexOf gives -1, the slice starts at 0, and no
  // folder is added because both names are equal.
  const name = node.kind === 'file' ? node.name.slice(node.name.lastIndexOf('/') + 1) : node.name;
  return element(
    'div',
    {
      class: `testing-node ${node.kind}`,
      role: 'treeitem',
      'data-id': node.id,
      'data-test-state': node.state,
      'aria-level': level,
      'aria-expanded': isBranch ? expanded : undefined,
      '--depth': level - 1,
      onclick,
    },
    twistie(isBranch),
    stateIcon(node.state),
    element(
      'button',
      { type: 'button', class: 'testing-node-name', tabindex: -1, title: node.name },
      name,
      name !== node.name && element('span', { class: 'testing-node-folder' }, node.name.slice(0, -name.length - 1)),
    ),
    meta(node),
    element('span', { class: 'testing-node-actions' }, ...actions(node, ports)),
  );
}

function meta({ continuous, flaky, coveragePercent = null, durationMs }: TestTreeNode): HTMLElement {
  const label = t('tests.continuous');
  // Rounding down keeps 99.9 at 99%, so 100% appears only for full coverage. A coverage of 0 still
  // shows, since the text 0% is not empty.
  const texts = [
    flaky && t('tests.flaky'),
    coveragePercent !== null && `${Math.floor(coveragePercent)}%`,
    durationText(durationMs),
  ];
  return element(
    'span',
    { class: 'testing-node-meta' },
    continuous && element('span', { role: 'img', 'aria-label': label, title: label }, icon('zap')),
    texts.filter(Boolean).join(' · '),
  );
}

/** A runner can be asked for a file or for one test, but not for a suite. */
function actions({ kind }: TestTreeNode, { running, coverage, open, run }: TestingRowPorts): HTMLElement[] {
  if (kind === 'project' || kind === 'suite') return [];
  // A refusal does two things: it disables the button and becomes its title, which tells the user
  // why. A running test disables the button without one.
  const start = (label: string, name: IconName, options: TestRunOptions, refusal?: string) =>
    kitButton({
      label,
      icon: name,
      title: refusal,
      disabled: running || refusal !== undefined,
      onClick: () => run(options),
    });
  // No answer yet reads as still checking, and an answer is turned into its failure text. The text
  // is used only when coverage is not available.
  const whyNot = coverage ? testingFailureText(coverage.reason ?? '') : t('tests.coverageChecking');
  return [
    start(t('tests.run'), 'play', {}),
    start(t('tests.debug'), 'bug', { debug: true }),
    start(t('tests.runWithCoverage'), 'shield', { coverage: true }, coverage?.available ? undefined : whyNot),
    ...(kind === 'file' ? [kitButton({ label: t('tests.openFile'), icon: 'file', onClick: open })] : []),
  ];
}
