import { MAX_WATCH_EXPRESSIONS } from '../limits.ts';

/** The expressions that are evaluated at every stop. They outlive sessions. */
export class DebugWatchList {
  #expressions: readonly string[] = [];
  #values = new Map<string, string>();
  #refreshes = 0;

  get all(): readonly string[] {
    return this.#expressions;
  }

  get size(): number {
    return this.#expressions.length;
  }

  valueOf(expression: string): string {
    return this.#values.get(expression) ?? '';
  }

  /** Answers whether the list changed. */
  add(expression: string): boolean {
    if (!expression.trim() || this.all.includes(expression) || this.size >= MAX_WATCH_EXPRESSIONS) return false;
    this.#expressions = [...this.all, expression];
    return true;
  }

  remove(expression: string): boolean {
    const { size } = this;
    this.#expressions = this.all.filter((each) => each !== expression);
    this.#values.delete(expression);
    return this.size < size;
  }

  /** All values change at once, and only for the latest refresh of a stop that still lasts. */
  async refresh(evaluate: (expression: string) => Promise<string>, isCurrent: () => boolean): Promise<void> {
    const refresh = ++this.#refreshes;
    const values = new Map<string, string>();
    for (const expression of this.all) {
      values.set(expression, await evaluate(expression));
      if (refresh !== this.#refreshes || !isCurrent()) return;
    }
    this.#values = new Map([...values].filter(([expression]) => this.all.includes(expression)));
  }
}
