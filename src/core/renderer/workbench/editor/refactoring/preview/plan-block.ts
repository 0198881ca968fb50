/*
 * Draws an agent's plan as a list of steps with checkboxes, and two lists of who calls whom,
 * before and after the edit. `update` is the way in: it hides the block without a plan, and
 * rebuilds it when the plan or the busy state is another one. Checks and fixes are passed to the
 * actions by step id, and the answer is expected as a later `update`. In between, the block
 * remembers the step that was used, so that the focus can return to it.
 */
import type { IdeDependencyGraph } from '#contracts/shared/ai-tasks/refactoring/values.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../../ui/kit/element.ts';
import { kitButton } from '../../../../ui/kit/kit-button.ts';
import type { IdePlanView, PlanGroup } from '../plan/contract.ts';

export interface PlanActions {
  check(id: string, isChecked: boolean): void;
  fix(id: string): void;
}

/** The steps of an agent's plan above its edit, and how the code hangs together before and after. */
export class PlanBlock {
  readonly #steps = element('ul', { class: 'review-plan-steps' });
  readonly #summary = element('summary');
  readonly #graphs = element('div', { class: 'review-plan-graphs' });
  readonly el = element(
    'section',
    { class: 'review-plan', hidden: true },
    this.#steps,
    element('details', {}, this.#summary, this.#graphs),
  );
  readonly #actions: PlanActions;
  /**
   * What is on screen now. The plan is compared by identity, so an update that brings the same
   * plan and busy state leaves the controls and their focus alone.
   */
  #drawn: { readonly plan: IdePlanView; readonly busy: boolean } | null = null;
  /** The step that the person worked on: its controls are off while the agent computes, and lose the focus. */
  #focusedStep: string | undefined;

  constructor(actions: PlanActions) {
    this.#actions = actions;
  }

  /** With `mayTakeFocus` the focus goes back to the step that had it. */
  update(plan: IdePlanView | undefined, busy: boolean, mayTakeFocus: boolean): void {
    this.el.hidden = !plan;
    if (!plan) {
      this.#drawn = null;
      this.#focusedStep = undefined;
      this.#steps.replaceChildren();
      this.#graphs.replaceChildren();
    } else if (plan !== this.#drawn?.plan || busy !== this.#drawn.busy) {
      this.#drawn = { plan, busy };
      this.redraw();
      // Disabled controls cannot take the focus, so the remembered step is kept until an update
      // that is no longer busy.
      if (busy) return;
      // If the step is gone, or none was used, the index is -1, there is no such child and the
      // focus stays where it is.
      const index = plan.groups.findIndex(({ id }) => id === this.#focusedStep);
      if (mayTakeFocus) this.#steps.children[index]?.querySelector('input')?.focus();
      this.#focusedStep = undefined;
    }
  }

  /**
   * Rebuilds everything from the last plan, also when nothing in it changed, as a change of
   * language needs. Without a plan it does nothing.
   */
  redraw(): void {
    if (!this.#drawn) return;
    const { plan, busy } = this.#drawn;
    this.el.setAttribute('aria-label', t('refactorPreview.plan.steps'));
    this.el.setAttribute('aria-busy', String(busy));
    this.#steps.replaceChildren(...plan.groups.map((group) => this.#step(group, plan.canFixStep, busy)));
    this.#summary.textContent = t('refactorPreview.plan.dependencies');
    this.#graphs.replaceChildren(
      graph(t('refactorPreview.plan.before'), plan.graphBefore),
      graph(t('refactorPreview.plan.after'), plan.graphAfter),
    );
  }

  #step(group: PlanGroup, canFix: boolean, busy: boolean): HTMLElement {
    const { id, label, explanation, checked, manual, semantic, failed, verificationSummary } = group;
    // The step is noted before the action runs, because the action may bring a busy update at
    // once, and that replaces the very control that was used.
    const act = (run: () => void): void => {
      this.#focusedStep = id;
      run();
    };
    // When `onchange` fires, `box.checked` already holds the new state, so that is what the action
    // gets. The box itself is replaced at the next redraw.
    const box = element('input', {
      type: 'checkbox',
      checked,
      disabled: busy,
      onchange: () => act(() => this.#actions.check(id, box.checked)),
    });
    const onClick = (): void => act(() => this.#actions.fix(id));
    return element(
      'li',
      { class: failed ? 'review-plan-step failed' : 'review-plan-step' },
      element(
        'div',
        { class: 'review-plan-head' },
        element('label', { class: 'v-check' }, box, label),
        manual && element('span', { class: 'v-badge' }, t('refactorPreview.plan.manual')),
        semantic && element('span', { class: 'v-badge' }, t('refactorPreview.plan.semantic')),
        failed && element('span', { class: 'v-badge v-warn' }, t('refactorPreview.plan.failed')),
        failed && canFix && kitButton({ label: t('refactorPreview.plan.fix'), disabled: busy, onClick }),
      ),
      element('p', {}, explanation),
      failed && element('p', { class: 'review-plan-report' }, verificationSummary),
    );
  }
}

/** Each symbol with those that it calls. */
function graph(title: string, { nodes, edges }: IdeDependencyGraph): HTMLElement {
  // Edges name their ends by id. A target that is not among the nodes has no label and is shown by
  // its id.
  const labels = new Map(nodes.map(({ id, label }) => [id, label]));
  // Edges from a to b and from a to c become one row, "a → b, c". A symbol that calls nothing
  // shows just its label, and edges that start outside the nodes are not drawn.
  const calls = Map.groupBy(edges, ({ from }) => from);
  const rows = nodes.map(({ id, label, path }) =>
    element(
      'li',
      {},
      element('span', { title: path }, label),
      ...(calls.get(id) ?? []).map(({ to, evidence }, index) =>
        element('span', { title: evidence }, index === 0 ? ' → ' : ', ', labels.get(to) ?? to),
      ),
    ),
  );
  const list = rows.length > 0 ? element('ul', {}, ...rows) : element('p', {}, t('refactorPreview.plan.noSymbols'));
  return element('div', { class: 'review-plan-graph' }, element('h4', {}, title), list);
}
