import { ensureSyntaxTree, language, syntaxTreeAvailable } from '@codemirror/language';
import { ViewPlugin } from '@codemirror/view';
import { PARSE_IDLE_TIMEOUT_MS, PARSE_SLICE_MS } from './limits.ts';

/**
 * Reads a long text as far as it is in view whenever the page has time. The editor component itself gives up after three
 * seconds in half a minute: the end of a long file would stay without colours, and every key typed there would go on
 * with the reading.
 */
export const parseToView = ViewPlugin.define((view) => {
  let waiting = 0;
  const isBehind = (): boolean =>
    view.state.facet(language) !== null && !syntaxTreeAvailable(view.state, view.viewport.to);
  const schedule = (): void => {
    if (waiting === 0 && isBehind()) waiting = requestIdleCallback(read, { timeout: PARSE_IDLE_TIMEOUT_MS });
  };
  const read = (deadline: IdleDeadline): void => {
    const time = deadline.didTimeout ? PARSE_SLICE_MS : Math.min(deadline.timeRemaining(), PARSE_SLICE_MS);
    const isThere = ensureSyntaxTree(view.state, view.viewport.to, time);
    // An empty transaction has what was read drawn. What is still missing then waits for a language that is being loaded.
    if (isThere) view.dispatch({});
    waiting = 0;
    if (!isThere) schedule();
  };
  schedule();
  return {
    update: schedule,
    destroy: () => cancelIdleCallback(waiting),
  };
});
