/*
 * Shows a project's tests as a tree with filters, toolbar, coverage and summary, and starts runs
 * from it. `connect` subscribes to the workflow and its model, and their changes lead to `render`,
 * which collects the inputs and hands them to the presentation. A finished projection comes back
 * through `publish`, is stored, and `#present` draws the parts from it. The collapsed branches
 * live here and not in the model, with a version that rises at each change. When the project root
 * changes, the old tree is forgotten before anything new is prepared.
 */
import type { TestResultNode } from '#contracts/shared/developer/test/results.ts';
import type { TestSourceLocation } from '#contracts/shared/developer/test/runs.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { CooperativeTask } from '#core/shared/lifecycle/cooperative-task.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import {
  absolutePath,
  isFailure,
  isUnderWay,
  type TestingAssistant,
  type TestRunOptions,
  type TestTreeNode,
  type TestWorkflow,
} from '../../../model/developer/test/contract.ts';
import { TREE_SLICE_STEPS } from '../../../model/developer/test/limits.ts';
import { element } from '../../kit/element.ts';
import { icon } from '../../kit/icon.ts';
import type { WorkbenchView } from '../../panels/contract.ts';
import { EmptyState } from '../../views/empty-state.ts';
import { playwrightControls } from './playwright-controls.ts';
import { TestingCoverage } from './testing-coverage.ts';
import { TestingPresentation } from './testing-presentation.ts';
import { createTestingRow } from './testing-row.ts';
import { renderTestingEmptyState, renderTestingFooter, renderTestingOverview } from './testing-sections.ts';
import { renderTestingActions } from './testing-toolbar.ts';
import type { TestingProjection, TestingRow } from './testing-tree-projection.ts';
import { TestingTreeViewport } from './testing-tree-viewport.ts';
import './testing.css';

export interface TestingViewPorts {
  /** `place` is where the test stands now. */
  readonly peekFailure: (result: TestResultNode, place: TestSourceLocation) => Promise<unknown>;
  readonly openLocation: (location: TestSourceLocation) => Promise<unknown>;
  /** Of the file in front, relative to the project. */
  readonly activePath: () => string | null;
  /**
   * Gets what an action started through `#run` throws or rejects with.
   */
  readonly failure: (error: unknown) => void;
}

/**
 * The first of each pair becomes the `state` of the projection, so it has to be a value that the
 * projection's matching knows.
 */
const STATE_FILTERS = [
  ['', 'tests.allStates'],
  ['failed', 'tests.failedOnly'],
  ['passed', 'tests.nodeStatus.passed'],
  ['running', 'tests.status.running'],
  ['skipped', 'tests.nodeStatus.skipped'],
  ['not-run', 'tests.notRun'],
  ['flaky', 'tests.flaky'],
] as const;

/** The project's tests beside the editors. While it is hidden it does nothing. */
export class TestingView implements WorkbenchView {
  readonly #toolbar = element('div', { class: 'testing-toolbar', role: 'toolbar' });
  readonly #overview = element('div', { class: 'testing-overview' });
  readonly #filter = element('input', { class: 'v-input', spellcheck: false, oninput: () => this.render() });
  readonly #stateFilter = element('select', { class: 'v-select v-auto', onchange: () => this.render() });
  readonly #tree = element('div', { class: 'testing-tree', role: 'tree' });
  readonly #noMatches = element('div', { class: 'testing-no-matches', hidden: true });
  readonly #summary = element('div', { class: 'testing-summary' });
  readonly #empty = new EmptyState({ messageKey: 'tests.noDiscoveredTests' });
  readonly #playwright = playwrightControls({
    // The row that had the focus last goes before the file in front, provided that it is a
    // Playwright file.
    file: () => this.#testFile([this.#selectedPath, this.#ports?.activePath()], 'playwright'),
    workflow: () => this.#workflow,
    failure: (error) => this.#ports?.failure(error),
  });
  readonly #body = element(
    'div',
    { class: 'testing-body' },
    this.#toolbar,
    this.#overview,
    element(
      'div',
      { class: 'testing-filters' },
      element('label', { class: 'v-search' }, icon('filter'), this.#filter),
      this.#stateFilter,
    ),
    this.#noMatches,
    this.#tree,
    this.#playwright.el,
    this.#summary,
  );
  readonly el = element('div', { class: 'testing-view' }, this.#empty.el, this.#body);

  /**
   * Its last callback uses `#coverage`, which is set only by the next field. That works because
   * the viewport's constructor doesn't render.
   */
  readonly #viewport: TestingTreeViewport = new TestingTreeViewport(
    this.#tree,
    (row) => this.#createRow(row),
    () => this.#coverage.reconcile(),
  );
  readonly #coverage: TestingCoverage = new TestingCoverage({
    mountedKeys: () => new Set(this.#viewport.mountedRows().map(({ node }) => this.#coverageKey(node))),
    workflow: () => this.#workflow,
    // Coverage belongs to a file and its runner, so each mounted row with that key is made anew,
    // and no other.
    changed: (key) => this.#viewport.refresh(({ node }) => this.#coverageKey(node) === key),
  });
  readonly #presentation = new TestingPresentation({
    createTask: () => new CooperativeTask(TREE_SLICE_STEPS, MessageChannel),
    // True only while the workflow and the root are still those that the work was started for.
    current: ({ workflow, root }) => workflow === this.#workflow && root === workflow.model.projectRoot(),
    busy: (isBusy) => this.#tree.setAttribute('aria-busy', String(isBusy)),
    publish: (projection, collapsed) => {
      this.#projection = projection;
      // A set comes along when all branches were to be collapsed. Clearing the roots marks that
      // request as done, so the next projection doesn't repeat it.
      if (collapsed) [this.#collapsed, this.#collapseRoots] = [collapsed, null];
      this.#present();
    },
    failure: (error) => this.#ports?.failure(error),
    catchup: () => this.render(true),
  });

  #workflow: TestWorkflow | null = null;
  #ports: TestingViewPorts | undefined;
  #subscriptions: readonly Subscription[] = [];
  #ai: TestingAssistant | null = null;
  #projection: TestingProjection | null = null;
  /** What all rows on screen were made for. */
  #painted: { readonly running: boolean } | null = null;
  /**
   * Lets `render` notice a new status even if the tree is the same.
   */
  #presentedStatus = '';
  /**
   * The rows hold paths relative to this root, and `#fileOf` makes them absolute with it.
   */
  #presentationRoot: string | null = null;
  #coverageIdentity = '';
  /**
   * Replaced and not changed in place, so that a projection under way keeps the set it was given.
   */
  #collapsed = new Set<string>();
  /**
   * Set while a collapse of all branches is still to be worked out from these roots.
   */
  #collapseRoots: readonly TestTreeNode[] | null = null;
  /**
   * Stands for the collapsed set when projections are compared, as comparing a number is enough
   * then.
   */
  #expansionVersion = 0;
  /** Of the row that had the focus last. */
  #selectedPath: string | null = null;

  constructor() {
    // Fills the state filter too, and without a workflow its rendering shows the empty state.
    this.refreshLabels();
  }

  connect(workflow: TestWorkflow, ports: TestingViewPorts): void {
    // Connecting a second time must not leave the former workflow's subscriptions behind.
    this.#disconnect();
    this.#workflow = workflow;
    this.#ports = ports;
    const changed = (): void => this.render(true);
    this.#subscriptions = [workflow.model.onChange(changed), workflow.onDidChange(changed)];
    // Comes before the discovery, so that what the model already knows shows without waiting for
    // it.
    this.render();
    this.#run(() => workflow.refreshDiscovery());
  }

  attachAi(ai: TestingAssistant | null): void {
    this.#ai = ai;
    this.render();
  }

  refresh(): void {
    this.render();
  }

  focus(): void {
    this.#filter.focus();
  }

  /**
   * `dataOnly` is true for changes of the model or the workflow and for catching up, and false for
   * what the person or the owner of the view asks for.
   */
  render(dataOnly = false): void {
    const workflow = this.#workflow;
    // Being hidden also ends work that is under way, so a new call is needed once the view shows
    // again. A view that isn't in the page yet doesn't count as hidden.
    if (this.el.isConnected && this.el.closest('.hidden, [hidden]')) return this.#presentation.cancel();
    if (!workflow) return this.#present();
    const { model, environmentGeneration: environment } = workflow;
    const root = model.projectRoot();
    // Rows of the former project would otherwise have their paths resolved against the new root.
    if (root !== this.#presentationRoot) this.#forgetTree();
    this.#presentationRoot = root;
    // Coverage holds for one root and one generation of the environment. When either changes,
    // clearing `#painted` also makes all rows anew, so that none keeps old figures.
    if (this.#coverageIdentity !== `${root}:${environment}`) {
      this.#coverageIdentity = `${root}:${environment}`;
      this.#coverage.invalidate();
      this.#painted = null;
    }
    // All that a projection depends on, as it stands now. With `previous`, an unchanged tree can
    // keep its former projection.
    const input = {
      workflow,
      model,
      root,
      epoch: model.projectEpoch,
      environment,
      term: this.#filter.value.trim().toLocaleLowerCase(),
      state: this.#stateFilter.value,
      expansion: this.#expansionVersion,
      collapsed: this.#collapsed,
      collapseRoots: this.#collapseRoots,
      previous: this.#projection,
    };
    // A change of status alone, such as from 'exited' to 'running', has to redraw the toolbar and
    // the rows as well.
    if (this.#presentation.prepare(input, dataOnly) || this.#presentedStatus !== statusOf(workflow)) this.#present();
  }

  refreshLabels(): void {
    // Replacing the options resets the choice, so it is read before and set again after.
    const selected = this.#stateFilter.value;
    // The rows carry translated texts too, so the next drawing has to make them all anew.
    this.#painted = null;
    this.#empty.refreshLabels();
    this.#playwright.refreshLabels();
    this.#filter.placeholder = this.#filter.ariaLabel = t('tests.filterText');
    this.#stateFilter.ariaLabel = t('tests.filterState');
    this.#tree.ariaLabel = t('tests.treeLabel');
    this.#toolbar.ariaLabel = t('tests.moreActions');
    this.#stateFilter.replaceChildren(...STATE_FILTERS.map(([value, key]) => element('option', { value }, t(key))));
    this.#stateFilter.value = selected;
    this.render();
  }

  dispose(): void {
    // Comes first because it still uses the viewport and the coverage, which are disposed of next.
    this.#disconnect();
    this.#viewport.dispose();
    this.#coverage.dispose();
    this.#empty.dispose();
    this.el.remove();
  }

  #present(): void {
    const [workflow, projection, ai] = [this.#workflow, this.#projection, this.#ai];
    this.#empty.el.hidden = workflow !== null;
    this.#body.hidden = workflow === null;
    this.#noMatches.hidden = true;
    if (!workflow) return;
    this.#presentedStatus = statusOf(workflow);
    const snapshot = workflow.snapshot();
    const running = isUnderWay(snapshot);
    const files = workflow.model.paths();
    // Until there is a projection, the model's own list of files decides.
    const hasFiles = (projection?.stats.files ?? files.length) > 0;
    this.#playwright.el.hidden = !files.some(({ runner }) => runner === 'playwright');
    renderTestingActions(this.#toolbar, {
      workflow,
      running,
      hasFiles,
      hasTree: projection !== null && hasFiles,
      hasFailed: Boolean(projection?.stats.failed.length),
      continuous: workflow.model.hasContinuous(),
      activeFilePath: () => this.#testFile([this.#ports?.activePath()]),
      run: (action) => this.#run(action),
      // Passes the current set along with the roots. The collapsed ids are worked out with the
      // next projection and come back through `publish`.
      collapse: () => this.#changeExpansion(this.#collapsed, this.#projection?.roots ?? null),
      expand: () => this.#changeExpansion(new Set(), null),
      affected: ai?.enabled('affected') ? () => ai.runAffected() : undefined,
    });
    // The toolbar above already works by now; only the tree and its figures have to wait.
    if (!projection) {
      this.#overview.replaceChildren();
      this.#summary.textContent = t('tests.treePreparing');
      return;
    }
    renderTestingOverview(this.#overview, projection.stats, workflow.model.filesLeftOut);
    // The rows are drawn differently during a run, so a start or an end forces all of them to be
    // made anew.
    const isCurrent = this.#painted?.running === running;
    // Set before the update, because `#createRow` reads it while the rows are made.
    this.#painted = { running };
    this.#viewport.update(projection, !isCurrent);
    if (projection.rows.length === 0) {
      const discover = (): void => this.#run(() => workflow.refreshDiscovery());
      renderTestingEmptyState(this.#noMatches, hasFiles, running, () => this.#resetFilters(), discover);
    }
    renderTestingFooter(this.#summary, projection.stats, snapshot, projection.roots[0]?.id, (node) => this.#open(node));
  }

  #createRow(row: TestingRow): HTMLElement {
    const { node } = row;
    const file = this.#fileOf(node);
    // Asked for only when a row is made, so files that nobody scrolls to cost nothing. Once the
    // coverage changes, the rows of that file are refreshed and look it up again.
    if (file !== undefined && node.runner) this.#coverage.request(file, node.runner);
    const el = createTestingRow(row, {
      running: this.#painted?.running === true,
      coverage: file !== undefined && node.runner ? this.#coverage.lookup(file, node.runner) : undefined,
      // Adds the id if it is missing and removes it if it is there, in a new set: b turns {a, b}
      // into {a}, and c turns it into {a, b, c}. The null also drops a collapse of all branches
      // that is still pending.
      toggle: () => this.#changeExpansion(this.#collapsed.symmetricDifference(new Set([node.id])), null),
      open: () => this.#open(node),
      run: (options) => this.#run(() => this.#runNode(node, options)),
    });
    el.addEventListener('focusin', () => (this.#selectedPath = node.path));
    return el;
  }

  async #runNode(node: TestTreeNode, asked: TestRunOptions): Promise<void> {
    const { path, line, runner, selector } = node;
    const options = { ...asked, selector };
    const file = this.#fileOf(node);
    // A node without a path, or without an open project, has nothing to run.
    if (path === null || file === undefined) return;
    // Coverage reaches the editors only from a run whose file is open.
    if (options.coverage) await this.#ports?.openLocation({ path, line });
    // Without a line the whole file is run, otherwise the test at that line. The node's selector
    // goes along in both cases.
    await (line === null
      ? this.#workflow?.runFile(file, runner, options)
      : this.#workflow?.runCursor(file, line, runner, options));
  }

  #open({ path, line, result, state }: TestTreeNode): void {
    const ports = this.#ports;
    if (!ports || path === null) return;
    const place = { path, line };
    // A failed test that has a result shows its failure. Everything else, including a failed
    // branch without a result of its own, opens the source.
    this.#run(() => (result && isFailure(state) ? ports.peekFailure(result, place) : ports.openLocation(place)));
  }

  #run(action: () => unknown): void {
    // The async function turns a plain throw into a rejection, so that both kinds of failure reach
    // the same port.
    const attempt = async (): Promise<unknown> => action();
    attempt().catch((error: unknown) => this.#ports?.failure(error));
  }

  #changeExpansion(collapsed: Set<string>, collapseRoots: readonly TestTreeNode[] | null): void {
    this.#collapsed = collapsed;
    this.#collapseRoots = collapseRoots;
    // Without a new version the projection would be taken for unchanged and the old rows would
    // stay.
    this.#expansionVersion += 1;
    this.render();
  }

  #resetFilters(): void {
    // Setting a value by script fires no input or change event, hence the explicit rendering.
    this.#filter.value = this.#stateFilter.value = '';
    this.render();
    this.#filter.focus();
  }

  /** The first of the paths that is a test file, of this runner if one is named. */
  #testFile(paths: readonly (string | null | undefined)[], runner?: string): string | undefined {
    // Paths that the model doesn't know drop out, while the order stays, so the caller lists the
    // preferred path first.
    const files = paths.flatMap((path) => this.#workflow?.model.file(path ?? '') ?? []);
    const file = files.find((each) => runner === undefined || each.runner === runner);
    return file && this.#fileOf(file);
  }

  #fileOf({ path }: { readonly path: string | null }): string | undefined {
    return path === null || this.#presentationRoot === null ? undefined : absolutePath(this.#presentationRoot, path);
  }

  #coverageKey(node: TestTreeNode): string {
    return node.runner ? TestingCoverage.key(this.#fileOf(node) ?? '', node.runner) : '';
  }

  /**
   * Leaves the collapsed ids alone, but drops a pending collapse, whose roots belong to the old
   * tree.
   */
  #forgetTree(): void {
    this.#viewport.update(null, true);
    this.#projection = this.#painted = this.#collapseRoots = null;
  }

  #disconnect(): void {
    for (const subscription of this.#subscriptions) subscription.dispose();
    // Set before the cancelling, so that `current` refuses whatever still arrives. The ports stay,
    // so an action that fails later can still be reported.
    this.#workflow = null;
    this.#presentation.cancel();
    this.#coverage.invalidate();
    this.#forgetTree();
  }
}

/**
 * For comparison only: 'exited:false' turns into 'exited:true' when continuous running is switched
 * on.
 */
function statusOf(workflow: TestWorkflow): string {
  return `${workflow.snapshot().status}:${workflow.model.hasContinuous()}`;
}
