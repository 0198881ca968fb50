/** How a runner that knows tests only by their names is made to run exactly one that a file declares. */
import { MAX_RUN_ARG_CHARS } from '#contracts/shared/developer/run-limits.ts';
import { isPlain, namePatternOf, type TestTitle, titlePattern } from '#core/shared/developer/test/candidates.ts';
import type { JavaScriptTest } from '#core/shared/developer/test/javascript-tests.ts';

type Titles = readonly TestTitle[];

export interface ChosenTest {
  /** Null for a name that only a run has told. */
  readonly declared: JavaScriptTest | null;
  readonly titles: Titles;
  /** Those of its file. */
  readonly all: readonly JavaScriptTest[];
}

/** Stands for what a run puts into a title. */
const UNKNOWN = '\u{FFFC}';

export function chosenTest(all: readonly JavaScriptTest[], selector: string): ChosenTest {
  const declared = all.find((test) => test.selector === selector) ?? null;
  return { declared, titles: declared?.titles ?? rowTitles(all, selector) ?? [[selector]], all };
}

/** A row of a table is known by its whole name, which the table's declaration divides into titles. */
function rowTitles(all: readonly JavaScriptTest[], selector: string): Titles | undefined {
  return all
    .values()
    .filter(({ titles }) => !isPlain(titles))
    .map(({ titles }) => new RegExp(`^${titles.map((title) => `(${titlePattern(title)})`).join(' ')}$`).exec(selector))
    .find((found) => found !== null)
    ?.slice(1)
    .map((title) => [title]);
}

/** Matches the test's name in full, but no name that another test of the file declares more narrowly. */
export function exactNamePattern({ declared, titles, all }: ChosenTest, separator: string): string {
  const own = namePatternOf(titles, separator);
  // Nothing tells where the titles of an unknown name end.
  if (!declared && titles.length === 1) return `^(?:${own.replaceAll(' ', `(?: |${separator})`)})$`;
  const narrower = isPlain(titles) ? [] : overlapping({ titles, all }, separator, false);
  const others = narrower.map((other) => namePatternOf(other.titles, separator)).join('|');
  const pattern = `^${others && `(?!(?:${others})$)`}(?:${own})$`;
  return pattern.length <= MAX_RUN_ARG_CHARS ? pattern : `^(?:${own})$`;
}

/** Whether the name takes no other test along. One that only a run knows might, also some that the text hides. */
export function isToldByName({ titles, all }: ChosenTest, separator: string): boolean {
  return isPlain(titles) && overlapping({ titles, all }, separator, true).length <= 1;
}

/** The tests whose names this one's pattern matches, and whose patterns match its own name or do not. */
function overlapping({ titles, all }: Omit<ChosenTest, 'declared'>, separator: string, mutually: boolean) {
  const expression = (of: Titles) => new RegExp(`^(?:${namePatternOf(of, separator)})$`);
  const sample = (of: Titles): string =>
    of.map((title) => title.map((part) => (typeof part === 'string' ? part : UNKNOWN)).join('')).join(separator);
  const own = expression(titles);
  return all.filter(
    (other) => own.test(sample(other.titles)) && expression(other.titles).test(sample(titles)) === mutually,
  );
}
