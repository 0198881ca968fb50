import type { IdePlanComputation, IdePlanOptions, IdePlanView, PlanOutline } from './contract.ts';

/**
 * The steps of an agent's plan in a pending review. A new computation counts only once it is adopted, so that the steps
 * shown are always those of the edit shown.
 */
export class IdePlanReviewState {
  readonly #options: IdePlanOptions;
  #current: IdePlanView;

  constructor(options: IdePlanOptions) {
    this.#options = options;
    this.#current = this.#viewOf(options);
  }

  /** The same object for as long as nothing changes. */
  current(): IdePlanView {
    return this.#current;
  }

  selected(): string[] {
    return checkedIds(this.#current);
  }

  /** Computes the selection with one step taken or left out. Null for an unknown step, and when no step is left. */
  async toggle(id: string, checked: boolean): Promise<IdePlanComputation | null> {
    if (!this.#has(id)) return null;
    const groups = this.#current.groups.map((group) => (group.id === id ? { ...group, checked } : group));
    const toggled = { ...this.#current, groups };
    const selected = checkedIds(toggled);
    if (selected.length > 0) return this.#options.compute(selected);
    this.#current = toggled;
    return null;
  }

  async recompute(): Promise<IdePlanComputation | null> {
    const selected = this.selected();
    return selected.length > 0 ? this.#options.compute(selected) : null;
  }

  async fix(id: string): Promise<IdePlanComputation | null> {
    const { fixStep } = this.#options;
    return fixStep && this.#has(id) ? fixStep(id) : null;
  }

  adopt(computed: IdePlanComputation): void {
    this.#current = this.#viewOf(computed);
    computed.adopted?.();
  }

  #has(id: string): boolean {
    return this.#current.groups.some((group) => group.id === id);
  }

  #viewOf({ groups, graphBefore, graphAfter }: PlanOutline): IdePlanView {
    const canFixStep = this.#options.fixStep !== undefined;
    return { groups: groups.map((group) => ({ ...group })), graphBefore, graphAfter, canFixStep };
  }
}

function checkedIds({ groups }: PlanOutline): string[] {
  return groups.filter(({ checked }) => checked).map(({ id }) => id);
}
