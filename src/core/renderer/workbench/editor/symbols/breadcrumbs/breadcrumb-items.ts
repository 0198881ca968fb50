import { stableSortSteps } from '#core/shared/collections/stable-sort.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { CooperativePreparation } from '../../../../model/symbols/cooperative-preparation.ts';
import { MAX_QUICK_PICK_ITEMS } from '../../../../ui/quick-pick/limits.ts';
import { SEARCH_STEP_COMPARISONS } from '../limits.ts';

export interface BreadcrumbItem {
  readonly label: string;
  readonly detail?: string | undefined;
  /** It stands for the crumb itself. */
  readonly current: boolean;
  icon(): Element;
  /** Acts, and answers the list to show next; nothing closes the picker. */
  choose(): BreadcrumbList | undefined;
}

export interface BreadcrumbList {
  items(signal: AbortSignal): Promise<readonly BreadcrumbItem[]>;
}

/** Sorts and projects in slices. Rejects as soon as the signal aborts or the listing is no longer current. */
export async function prepareBreadcrumbItems<Value>(
  values: readonly Value[],
  project: (value: Value) => BreadcrumbItem,
  signal: AbortSignal,
  compare?: (left: Value, right: Value) => number,
  current: () => boolean = () => true,
): Promise<BreadcrumbItem[]> {
  function* steps(): Steps<BreadcrumbItem[]> {
    const items: BreadcrumbItem[] = [];
    for (const value of compare ? yield* stableSortSteps(values, compare) : values) {
      items.push(project(value));
      yield;
    }
    return items;
  }
  const prepared = await new CooperativePreparation(steps(), () => !signal.aborted && current(), MessageChannel).done;
  signal.throwIfAborted();
  if (!prepared) throw new DOMException('Breadcrumb listing changed', 'AbortError');
  return prepared.value;
}

/** The items whose label holds the query, and which of them to select. */
export function* filterBreadcrumbItems(
  items: readonly BreadcrumbItem[],
  query: string,
  selectCurrent: boolean,
): Steps<{ readonly visible: readonly BreadcrumbItem[]; readonly index: number }> {
  const needle = query.trim().toLowerCase();
  const prefix = yield* prefixSteps(needle);
  const visible: BreadcrumbItem[] = [];
  let isSeeking = selectCurrent && needle === '';
  let currentIndex = 0;
  for (const [index, item] of items.entries()) {
    if (isSeeking && item.current) {
      currentIndex = index;
      isSeeking = false;
    }
    if (visible.length < MAX_QUICK_PICK_ITEMS) {
      if (yield* includesSteps(needle, prefix, item.label)) visible.push(item);
    } else if (!isSeeking) {
      break;
    }
    yield;
  }
  return { visible, index: Math.max(0, Math.min(currentIndex, visible.length - 1)) };
}

/** A Knuth-Morris-Pratt search in lower case, which can pause inside a long label. */
export function* includesSteps(needle: string, prefix: readonly number[], candidate: string): Steps<boolean> {
  const text = candidate.toLowerCase();
  let matched = 0;
  for (let at = 0, comparisons = 1; at < text.length && matched < needle.length; comparisons++) {
    if (text[at] === needle[matched]) [at, matched] = [at + 1, matched + 1];
    else if (matched > 0) matched = prefix[matched - 1]!;
    else at += 1;
    if (comparisons % SEARCH_STEP_COMPARISONS === 0) yield;
  }
  return matched === needle.length;
}

/** For each place in the needle, how long a beginning of it also ends there. */
function* prefixSteps(needle: string): Steps<number[]> {
  const prefix = [0];
  for (let matched = 0, comparisons = 1; prefix.length < needle.length; comparisons++) {
    if (needle[prefix.length] === needle[matched]) prefix.push(++matched);
    else if (matched > 0) matched = prefix[matched - 1]!;
    else prefix.push(0);
    if (comparisons % SEARCH_STEP_COMPARISONS === 0) yield;
  }
  return prefix;
}
