/*
 * Orders folder listings in generators that pause between pieces of work, so the caller can let
 * other work in or give up. Each sort first obtains a comparison for the chosen order, then sorts
 * everything or keeps only the leading entries.
 */
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import { SORT_STEP_ITEMS, stableSortSteps } from '#core/shared/collections/stable-sort.ts';
import type { TreeEntry } from './contract.ts';
import { splitName } from './paths.ts';

type TreeSortOrder = SettingsSnapshot['explorer.sortOrder'];

type Compare = (left: TreeEntry, right: TreeEntry) => number;

/**
 * Digits compare as numbers, so file2 comes before file10.
 */
const collator = new Intl.Collator(undefined, { numeric: true });
const byName: Compare = (left, right) => collator.compare(left.name, right.name);

/**
 * Puts one type ahead and leaves pairs of the same type to next.
 */
function first(type: TreeEntry['type'], next: Compare): Compare {
  return (left, right) => (left.type === right.type ? next(left, right) : left.type === type ? -1 : 1);
}

/** Sorts a listing. Entries that compare equal keep their order. */
export function* sortTreeEntrySteps(
  entries: readonly TreeEntry[],
  order: TreeSortOrder,
): Generator<void, readonly TreeEntry[], void> {
  return yield* stableSortSteps(entries, yield* comparisonSteps(entries, order));
}

/** The first entries of a sorted listing, in a fraction of the time that sorting takes. */
export function* firstTreeEntrySteps(
  entries: readonly TreeEntry[],
  order: TreeSortOrder,
  count: number,
): Generator<void, readonly TreeEntry[], void> {
  const compare = yield* comparisonSteps(entries, order);
  let first: TreeEntry[] = [];
  let candidates: TreeEntry[] = [];
  for (const [index, entry] of entries.entries()) {
    // Undefined until count entries are kept, and until then every entry is a candidate.
    const last = first[count - 1];
    if (!last || compare(entry, last) < 0) candidates.push(entry);
    if (candidates.length === count || index === entries.length - 1) {
      // Kept entries stand before the candidates, so the stable sort leaves equal ones in listing
      // order. With count 2 and d, c, b, a, the first batch keeps c, d and the second a, b.
      first = [...first, ...candidates].sort(compare).slice(0, count);
      candidates = [];
    }
    if (index % SORT_STEP_ITEMS === 0) yield;
  }
  return first;
}

function* comparisonSteps(entries: readonly TreeEntry[], order: TreeSortOrder): Generator<void, Compare, void> {
  switch (order) {
    case 'mixed':
      return byName;
    case 'filesFirst':
      return first('file', byName);
    case 'type': {
      // Extensions are worked out once per entry, since a sort compares each entry many times.
      const extensions = new Map<TreeEntry, string>();
      for (const entry of entries) {
        extensions.set(entry, splitName(entry.name)[1].toLowerCase());
        yield;
      }
      const byExtension: Compare = (left, right) =>
        collator.compare(extensions.get(left) ?? '', extensions.get(right) ?? '') || byName(left, right);
      return first('directory', byExtension);
    }
    default:
      return first('directory', byName);
  }
}
