import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { SLICE_ROWS } from '../limits.ts';
import type { TextLogRow } from './ingestion.ts';
import { firstSequence, present, type LogContent } from './log-document.ts';

/** The rows of a log that hold the query, in any case of letters, and the one that the person has stepped to. */
export class LogMatches {
  /** The sequence of the current match. */
  current: number | undefined;
  readonly #content: () => LogContent;
  /** Of complete rows. */
  readonly #sequences = new Set<number>();
  #query = '';

  constructor(content: () => LogContent) {
    this.#content = content;
  }

  get count(): number {
    const { pending } = this.#content();
    return this.#sequences.size + Number(pending !== null && this.isMatch(pending));
  }

  /** Forgets every match. */
  restart(query: string): void {
    this.#query = query.toLocaleLowerCase();
    this.#sequences.clear();
  }

  isMatch(row: TextLogRow): boolean {
    if (this.#query === '') return false;
    // Folded each time: a weak table of a full log's rows holds up the garbage collector for longer than that takes.
    return present(row, this.#content().timestamps).text.toLocaleLowerCase().includes(this.#query);
  }

  add(rows: readonly TextLogRow[]): void {
    const first = firstSequence(this.#content());
    for (const row of rows) if (row.sequence >= first && this.isMatch(row)) this.#sequences.add(row.sequence);
  }

  remove(rows: readonly TextLogRow[]): void {
    if (this.#sequences.size > 0) for (const { sequence } of rows) this.#sequences.delete(sequence);
  }

  /** Tests the rows that the log has now, but for those that are dropped meanwhile. */
  *search(): Steps {
    const { rows } = this.#content();
    for (let from = 0; from < rows.length; from += SLICE_ROWS) {
      if (from > 0) yield;
      this.add(rows.slice(from, from + SLICE_ROWS));
    }
  }

  /** Goes round at both ends. From no match, the first step forward is the first and backward the last. */
  advance(direction: number): number | undefined {
    const { pending } = this.#content();
    const all = [...this.#sequences].sort((one, other) => one - other);
    if (pending && this.isMatch(pending)) all.push(pending.sequence);
    if (all.length === 0 || direction === 0) return undefined;
    const index = this.current === undefined ? -1 : all.indexOf(this.current);
    const from = index < 0 && direction < 0 ? 0 : index;
    return (this.current = all.at((from + direction) % all.length));
  }
}
