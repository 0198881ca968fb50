/*
 * Draws the suites and tests of one run as a keyboard-operable tree. A new result resets the row
 * limit and rebuilds all rows, while collapsing a suite only toggles a class on its group of
 * children. The collapsed ids outlive both, so a suite with the same id stays closed in the next
 * run. Clicks on tests go to the callback from the constructor, and key presses are caught on the
 * root element and turned into a click or a move of focus.
 */
import type { TestResultNode, TestRunResult } from '#contracts/shared/developer/test/results.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { isFailure } from '../../../model/developer/test/contract.ts';
import { element, type ElementChild } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';
import { RESULT_ROWS_STEP } from './limits.ts';
import { durationText, stateIcon, twistie } from './test-labels.ts';
import { ROW, treeKeyEffect } from './testing-tree-navigation.ts';

/** The suites and tests of one result, with what each failure said. */
export class TestResultTree {
  readonly el = element('div', {
    class: 'test-results-tree',
    role: 'tree',
    onkeydown: (event) => this.#onTreeKeydown(event),
  });
  readonly #openTest: (node: TestResultNode, result: TestRunResult) => void;
  /** By node id, which is the same in the next run. */
  readonly #collapsed = new Set<string>();
  #result: TestRunResult | null = null;
  /**
   * Rows that may be drawn before the rest is cut off. Failures get twice as many.
   */
  #rowLimit = RESULT_ROWS_STEP;

  constructor(openTest: (node: TestResultNode, result: TestRunResult) => void) {
    this.#openTest = openTest;
  }

  show(result: TestRunResult | null): void {
    // The panel calls this at every refresh. Skipping the same object keeps focus, scroll position
    // and a raised row limit.
    if (result === this.#result) return;
    this.#result = result;
    this.#rowLimit = RESULT_ROWS_STEP;
    this.draw();
  }

  draw(): void {
    const result = this.#result;
    this.el.ariaLabel = t('tests.resultsLabel');
    if (!result) return this.el.replaceChildren();
    let rows = 0;
    let isCut = false;
    // Walks depth first and shares one row counter across all levels. With a limit of 100, a
    // passed node is dropped once 100 rows exist, a failed one only at 200. A dropped suite takes
    // its children with it, since they are reached only through it.
    const drawAll = (nodes: readonly TestResultNode[], depth: number): HTMLElement[] =>
      nodes.flatMap((node) => {
        // A failure is never hidden behind thousands of passed tests.
        if (rows >= this.#rowLimit * (isFailure(node.status) ? 2 : 1)) {
          isCut = true;
          return [];
        }
        // Counted before the children are visited, so that a suite uses up its own row first. The
        // detail blocks do not count.
        rows += 1;
        if (node.children.length === 0) return [this.#testRow(node, result, depth), ...details(node, depth)];
        const children = element('div', { class: 'test-result-children', role: 'group' }, ...details(node, depth));
        for (const child of drawAll(node.children, depth + 1)) children.append(child);
        return [this.#suiteRow(node, children, depth), children];
      });
    this.el.replaceChildren(...drawAll(result.roots, 0));
    // Rows are created with tabindex -1, so one must get 0 or the Tab key could not enter the
    // tree. After each redraw that is the first row again.
    this.el.querySelector(ROW)?.setAttribute('tabindex', '0');
    const more = (): void => {
      // Doubling reaches the end of a long result in few clicks: a limit of 100 becomes 200, then
      // 400. The tree is drawn anew, not extended.
      this.#rowLimit *= 2;
      this.draw();
    };
    if (isCut) this.el.append(kitButton({ label: t('tests.showMore'), variant: 'ghost', onClick: more }));
  }

  #testRow(node: TestResultNode, result: TestRunResult, depth: number): HTMLElement {
    const row = resultRow(node, depth);
    // A failed test can be opened even without a location; any other test needs one.
    if (node.location || isFailure(node.status)) row.onclick = () => this.#openTest(node, result);
    else row.ariaDisabled = 'true';
    return row;
  }

  #suiteRow(node: TestResultNode, children: HTMLElement, depth: number): HTMLElement {
    const row = resultRow(node, depth);
    // Reads the state from the set instead of keeping its own, so the same function serves the
    // first drawing and each later click.
    const follow = (): void => {
      row.ariaExpanded = String(!this.#collapsed.has(node.id));
      children.classList.toggle('hidden', this.#collapsed.has(node.id));
    };
    row.dataset['nodeId'] = node.id;
    row.onclick = () => {
      // delete answers false when the id was not in the set, which makes this line a toggle.
      if (!this.#collapsed.delete(node.id)) this.#collapsed.add(node.id);
      follow();
    };
    follow();
    return row;
  }

  #onTreeKeydown(event: KeyboardEvent): void {
    const row = (event.target as HTMLElement).closest<HTMLElement>(ROW);
    if (!row) return;
    // Hidden rows are needed as well, because their tabindex has to be reset below.
    const all = Array.from(this.el.querySelectorAll<HTMLElement>(ROW));
    // The row of a suite stands before its group and not inside it. A collapsed suite therefore
    // stays reachable, while everything nested under it drops out at any depth.
    const visibleRows = all.filter((each) => !each.closest('.test-result-children.hidden'));
    const effect = treeKeyEffect(event.key, row, visibleRows.indexOf(row), visibleRows.length);
    if (effect === undefined) return;
    event.preventDefault();
    if (effect === 'activate') return row.click();
    // Here the effect is an index into the visible rows. Resetting the others leaves a single tab
    // stop in the tree.
    for (const each of all) each.tabIndex = each === visibleRows[effect] ? 0 : -1;
    visibleRows[effect]?.focus();
  }
}

function resultRow({ name, status, durationMs, flaky, children }: TestResultNode, depth: number): HTMLElement {
  const meta = [flaky && t('tests.flaky'), durationText(durationMs)].filter(Boolean).join(' · ');
  return element(
    'div',
    {
      class: 'test-result-row',
      role: 'treeitem',
      tabindex: -1,
      'aria-level': depth + 1,
      'data-test-state': status,
      '--depth': depth,
    },
    twistie(children.length > 0),
    stateIcon(status),
    element('span', { class: 'test-result-name', title: name }, name),
    element('span', { class: 'test-result-meta' }, meta),
  );
}

/**
 * Empty and absent texts yield no block. The kind serves both as the end of the message key and as
 * the end of the class name.
 */
function details({ message, assertion, output }: TestResultNode, depth: number): HTMLElement[] {
  const texts = [
    ['message', message],
    ['expected', assertion?.expected],
    ['actual', assertion?.actual],
    ['output', output],
  ] as const;
  return texts.flatMap(([kind, value]) => (value ? [detail(kind, t(`tests.${kind}`), value, depth)] : []));
}

function detail(kind: string, label: ElementChild, value: string, depth: number): HTMLElement {
  const attributes = { class: `test-result-detail test-result-${kind}`, '--depth': depth };
  return element('div', attributes, label, element('pre', {}, value));
}
