import { getSearchQuery, SearchQuery, setSearchQuery } from '@codemirror/search';
import { EditorState, type Extension, type Text } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import { runWorkerJob, type CreateWorker } from '../jobs/worker-job.ts';
import { MAX_PATTERN_MS, PATTERN_TRIAL_MS } from './limits.ts';

export interface PatternTrial {
  readonly text: Text;
  readonly pattern: string;
  readonly caseSensitive: boolean;
}

/** The editor component looks for no invalid query, and no command of it runs one. */
class HeldQuery extends SearchQuery {
  override readonly valid = false;
}

/** A query that a worker has run over the text in good time. */
class TriedQuery extends SearchQuery {
  readonly text: Text;

  constructor(query: SearchQuery, text: Text) {
    super(configOf(query));
    this.text = text;
  }
}

/**
 * Keeps patterns that may run for ever from the editor component, which looks for them in the window: with each text
 * they wait until `tryHeldPattern` has let them through.
 */
export const holdPatterns: Extension = EditorState.transactionExtender.of((transaction) => {
  const { docChanged, effects, newDoc, startState } = transaction;
  const set = effects.findLast((effect) => effect.is(setSearchQuery))?.value as SearchQuery | undefined;
  if (!set && !docChanged) return null;
  const query = set ?? getSearchQuery(startState);
  if (!query.regexp || !query.valid || !mayRunLong(query.search)) return null;
  if (query instanceof TriedQuery && query.text === newDoc) return null;
  return { effects: setSearchQuery.of(new HeldQuery(configOf(query))) };
});

export function isHeld(state: EditorState): boolean {
  return getSearchQuery(state) instanceof HeldQuery;
}

/** The query as the person gave it. */
export function givenQuery(state: EditorState): SearchQuery {
  return new SearchQuery(configOf(getSearchQuery(state)));
}

/** Runs the held pattern in a worker first. Answers whether it came to an end in time, and is the editor's now. */
export async function tryHeldPattern(
  view: EditorView,
  createWorker: CreateWorker,
  signal: AbortSignal,
): Promise<boolean> {
  const query = givenQuery(view.state);
  const { doc: text } = view.state;
  const trial: PatternTrial = { text, pattern: query.search, caseSensitive: query.caseSensitive };
  const inTime = AbortSignal.any([signal, AbortSignal.timeout(PATTERN_TRIAL_MS)]);
  const isDone = await runWorkerJob(createWorker, { ...trial }, inTime).then(
    (duration) => (duration as number) <= MAX_PATTERN_MS,
    () => false,
  );
  if (!isDone || signal.aborted) return false;
  view.dispatch({ effects: setSearchQuery.of(new TriedQuery(query, text)) });
  return true;
}

/**
 * Whether something repeats that can itself match in several ways: where such a pattern fails, each further character
 * may double the ways that are tried.
 */
export function mayRunLong(pattern: string): boolean {
  /** For each open group, and the pattern itself, whether it can match in several ways. */
  const groups = [false];
  let isAfterSuch = false;
  for (const [token] of pattern.matchAll(/\\.|\[(?:\\.|[^\]\\])*\]|\(\??|[^]/gu)) {
    const isRepeat = /^[*+{]$/.test(token);
    if (isRepeat && isAfterSuch) return true;
    isAfterSuch = token === ')' && groups.length > 1 && groups.pop() === true;
    if (token.startsWith('(')) groups.push(false);
    else if (isRepeat || isAfterSuch || token === '?' || token === '|') groups[groups.length - 1] = true;
  }
  return false;
}

function configOf({ test, ...query }: SearchQuery): ConstructorParameters<typeof SearchQuery>[0] {
  return test ? { ...query, test } : query;
}
