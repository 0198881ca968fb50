/*
 * Keeps at most one search current for each window and folder: a new one aborts the one before it.
 * A page object leads to a map from root to the controller of its search, held weakly so that it
 * can go with the page. The signal passed on fires with the window's own or with that controller.
 */
import type { SearchAnswer, SearchOptions } from '#contracts/shared/channels/search.ts';
import type { SearchControl } from './file-search.ts';
import type { WalkPolicy } from './walk-exclusions.ts';

type Search = (root: string, query: string, opts: SearchOptions, control: SearchControl) => Promise<SearchAnswer>;

/** Who asked: what identifies the window, and the signal that ends with it. */
export interface SearchingWindow {
  readonly page: object;
  readonly signal: AbortSignal;
}

export interface LatestWorkspaceSearch {
  /** Searches a folder and cancels the search of it that the same window began before. */
  search(
    window: SearchingWindow,
    root: string,
    query: string,
    opts: SearchOptions,
    policy?: WalkPolicy,
  ): Promise<SearchAnswer>;
  cancel(window: Pick<SearchingWindow, 'page'>, root: string): void;
}

export function createLatestWorkspaceSearch(search: Search): LatestWorkspaceSearch {
  const running = new WeakMap<object, Map<string, AbortController>>();
  const cancel = (page: object, root: string): void => running.get(page)?.get(root)?.abort();
  return {
    cancel: ({ page }, root) => cancel(page, root),
    async search({ page, signal }, root, query, opts, policy) {
      cancel(page, root);
      const controller = new AbortController();
      const searches = running.get(page) ?? new Map<string, AbortController>();
      running.set(page, searches.set(root, controller));
      try {
        return await search(root, query, opts, { signal: AbortSignal.any([signal, controller.signal]), policy });
      } finally {
        // An aborted search can settle after its successor has put its own controller under the
        // same root; deleting without this check would put the successor out of reach of `cancel`.
        if (searches.get(root) === controller) searches.delete(root);
      }
    },
  };
}
