import { escapePattern } from '../../files/text-search.ts';

/** A text, or the source of a part that only a run knows. */
export type TitlePart = string | { readonly source: string };
export type TestTitle = readonly TitlePart[];

/** One test that a file's text declares. Lines count from 1. */
export interface TestCandidate {
  readonly name: string;
  readonly selector: string;
  readonly startLine: number;
  readonly endLine: number;
  /** Of its suites, then its own, where a text can tell. */
  readonly titles?: readonly TestTitle[];
  /** The line that a runner gives it, where that may be another. */
  readonly callLine?: number;
}

const BETWEEN_TITLES = '\0';

export function isPlain(titles: readonly TestTitle[]): boolean {
  return titles.every((title) => title.every((part) => typeof part === 'string'));
}

export function titlePattern(title: TestTitle): string {
  const parts = title.map((part) => (typeof part === 'string' ? escapePattern(part).replaceAll('\n', '\\n') : '[^]*'));
  return parts.join('').replaceAll(/(?:\[\^\]\*)+/g, '[^]*');
}

export function namePatternOf(titles: readonly TestTitle[], separator: string): string {
  return titles.map(titlePattern).join(separator);
}

/** Finds what declares a test that a run has named. Of several with one name, each further call means the next. */
export function declarationFinder<Candidate extends TestCandidate>(
  candidates: readonly Candidate[],
): (titles: readonly string[], line?: unknown) => Candidate | undefined {
  const plain = new Map<string, Candidate[]>();
  const patterns: { readonly candidate: Candidate; readonly pattern: RegExp }[] = [];
  for (const candidate of candidates) {
    const { titles, name } = candidate;
    if (titles && isPlain(titles)) {
      const key = titles.map((title) => title.join('').trimEnd()).join(BETWEEN_TITLES);
      plain.set(key, [...(plain.get(key) ?? []), candidate]);
    } else {
      // Without titles the name is that of a function, which may have parameters or parts of its own.
      const source = titles
        ? `^${namePatternOf(titles, BETWEEN_TITLES)}$`
        : `(?:^|\0)${escapePattern(name).replaceAll(' > ', BETWEEN_TITLES)}(?![\\p{L}\\p{N}_])`;
      patterns.push({ candidate, pattern: new RegExp(source, titles ? '' : 'u') });
    }
  }
  // The one that says most comes first.
  patterns.sort((left, right) => right.pattern.source.length - left.pattern.source.length);
  return (titles, line) => {
    const name = titles.map((title) => title.trimEnd()).join(BETWEEN_TITLES);
    const named = plain.get(name);
    const found = named ?? patterns.filter(({ pattern }) => pattern.test(name)).map(({ candidate }) => candidate);
    const standing = found.find(({ startLine, callLine }) => line === callLine || line === startLine);
    return standing ?? (named && named.length > 1 ? named.shift() : found[0]);
  };
}
