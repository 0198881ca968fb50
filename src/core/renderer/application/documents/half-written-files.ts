import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { DocumentContent } from './read-document.ts';

/** So long a file stays empty while a program works out what to write. */
const EMPTY_MS = 2_000;
/** And so long it pauses between two pieces. */
const PIECE_MS = 500;
/** By then a file is taken as it is: a log may begin anew, and change all the time. */
const MOST_MS = 10_000;
/** Programs write less at a time only when they have no more. */
const PIECE_UNITS = 4_096;

interface Unfinished {
  readonly revision: string;
  readonly since: number;
  /** When it counts as finished, if it stays as it is. */
  readonly until: number;
}

/**
 * Finds files that a program writes anew where they are, piece by piece. An editor that followed each piece would lose all
 * places in its text: the caret would stand at the top, and so would folds and breakpoints.
 */
export class HalfWrittenFiles {
  readonly #clock: Clock;
  readonly #files = new Map<string, Unfinished>();

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  /** How long to wait before looking at the file again, or 0 for one to be taken as it is. */
  waitFor(tabId: string, shownUnits: number, { text, revision }: Pick<DocumentContent, 'text' | 'revision'>): number {
    const known = this.#files.get(tabId);
    const isCut = text.length === 0 ? shownUnits > 0 : shownUnits > PIECE_UNITS && 2 * text.length < shownUnits;
    if (!known && !isCut) return 0;
    const now = this.#clock.monotonic();
    const since = known?.since ?? now;
    const until = known?.revision === revision ? known.until : now + (text.length === 0 ? EMPTY_MS : PIECE_MS);
    const wait = Math.min(until, since + MOST_MS) - now;
    if (wait > 0) this.#files.set(tabId, { revision, since, until });
    else this.#files.delete(tabId);
    return Math.max(wait, 0);
  }

  forget(tabId: string): void {
    this.#files.delete(tabId);
  }
}
