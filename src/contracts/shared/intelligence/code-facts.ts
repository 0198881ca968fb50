/** What is known about a place in the code, and where that comes from. The checks never throw. */
import { isPlainRecord } from '../channels/checks.ts';

/** In the order in which they are listed everywhere. */
export const CODE_FACT_KINDS = ['coverage', 'cpu', 'failure', 'owner', 'review', 'churn'] as const;

/**
 * This and the bounds below count UTF-16 units, since `isText` compares `length`.
 */
const MAX_ID_LENGTH = 512;
const MAX_REVISION_LENGTH = 256;
const MAX_LABEL_LENGTH = 2048;
/** For paths and addresses: the longest path that any system has. */
const MAX_TEXT_LENGTH = 32_768;
/**
 * The anchors make the whole text count: `ABCdef0` passes with seven digits, while `abcdef` is too
 * short and `--output` is no hash.
 */
const COMMIT = /^[0-9a-f]{7,64}$/i;

/** Both count from 0. */
export interface IntelligencePosition {
  readonly line: number;
  readonly character: number;
}

/**
 * The end never lies before the start in a checked range, but may equal it.
 */
export interface IntelligenceRange {
  readonly start: IntelligencePosition;
  readonly end: IntelligencePosition;
}

/**
 * `kind` decides which other members `isFactSource` requires.
 */
export type FactSource =
  | { readonly kind: 'location'; readonly filePath: string; readonly range: IntelligenceRange }
  | { readonly kind: 'commit'; readonly commit: string; readonly filePath: string }
  | { readonly kind: 'artifact'; readonly id: string; readonly filePath: string }
  | { readonly kind: 'knowledge'; readonly id: string }
  | { readonly kind: 'task'; readonly taskId: string }
  | { readonly kind: 'rule'; readonly url: string };

export interface CodeFact {
  readonly id: string;
  readonly kind: (typeof CODE_FACT_KINDS)[number];
  readonly filePath: string;
  /** Of the document that the fact was found in. */
  readonly revision: string;
  readonly label: string;
  readonly range: IntelligenceRange;
  /** From 0 to 100. */
  readonly value?: number;
  /** It is also shown as a code lens. */
  readonly lens?: boolean;
  readonly source: FactSource;
}

export function isIntelligenceRange(value: unknown): value is IntelligenceRange {
  if (!isPlainRecord(value)) return false;
  const { start, end } = value;
  if (!isPosition(start) || !isPosition(end)) return false;
  // Characters matter only within one line: 3:5 to 4:0 is in order, 3:5 to 3:4 is not.
  return start.line < end.line || (start.line === end.line && start.character <= end.character);
}

/**
 * Looks only at the members that the kind needs; others may be present with any value.
 */
export function isFactSource(value: unknown): value is FactSource {
  if (!isPlainRecord(value)) return false;
  // Members of all kinds are read together. One that is absent is undefined, which fails its check
  // below.
  const { kind, filePath, range, commit, id, taskId, url } = value;
  switch (kind) {
    case 'location':
      return isText(filePath) && isIntelligenceRange(range);
    case 'commit':
      return isText(commit) && COMMIT.test(commit) && isText(filePath);
    case 'artifact':
      return isText(id, MAX_ID_LENGTH) && isText(filePath);
    case 'knowledge':
      return isText(id, MAX_ID_LENGTH);
    case 'task':
      return isText(taskId, MAX_ID_LENGTH);
    case 'rule':
      return isText(url) && isRuleAddress(url);
    default:
      return false;
  }
}

export function isCodeFact(fact: unknown): fact is CodeFact {
  if (!isPlainRecord(fact)) return false;
  const { id, kind, filePath, revision, label, range, value, lens, source } = fact;
  // An optional member may be undefined but not null. NaN needs no test of its own, because both
  // comparisons with it are false.
  return (
    isText(id, MAX_ID_LENGTH) &&
    CODE_FACT_KINDS.some((each) => each === kind) &&
    isText(filePath) &&
    isText(revision, MAX_REVISION_LENGTH) &&
    isText(label, MAX_LABEL_LENGTH) &&
    isIntelligenceRange(range) &&
    (value === undefined || (typeof value === 'number' && value >= 0 && value <= 100)) &&
    (lens === undefined || typeof lens === 'boolean') &&
    isFactSource(source)
  );
}

function isPosition(value: unknown): value is IntelligencePosition {
  // `isSafeInteger` answers false for fractions, NaN and anything that isn't a number, so the
  // comparison behind the cast sees numbers only.
  const isOffset = (offset: unknown): boolean => Number.isSafeInteger(offset) && (offset as number) >= 0;
  return isPlainRecord(value) && isOffset(value['line']) && isOffset(value['character']);
}

/**
 * An empty text counts as absent and is refused; a length of exactly `max` passes.
 */
function isText(value: unknown, max = MAX_TEXT_LENGTH): value is string {
  return typeof value === 'string' && value !== '' && value.length <= max;
}

function isRuleAddress(text: string): boolean {
  const url = URL.parse(text);
  // `URL.parse` answers null for a malformed text instead of throwing. The first comparison is
  // then false, and the other two are not reached.
  return url?.protocol === 'https:' && url.username === '' && url.password === '';
}
