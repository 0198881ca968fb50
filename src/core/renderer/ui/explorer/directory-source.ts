/*
 * Turns the host's raw listing of one folder into sorted tree entries, working in steps so that a
 * large folder doesn't hold up the page. A read asks the host first, filters the listing by the
 * exclusion patterns, may hand a sorted beginning to the caller, and sorts the whole at the end.
 * The compiled patterns are shared by the reads of one source, while roots and preferences are
 * asked for anew through the ports. A null answer means that the folder couldn't be read or the
 * read is no longer wanted.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { readDirectoryListing } from '#contracts/shared/files/directory-listing.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import { compileExclusionSteps, enabledPatterns, type ExclusionMatcher } from '#core/shared/files/exclusions.ts';
import { relativeWithin } from '#core/shared/files/path-relation.ts';
import { CooperativeTask } from '#core/shared/lifecycle/cooperative-task.ts';
import type { TreeDirectorySource, TreeEntry, WorkControl } from './contract.ts';
import { ENTRIES_PER_STEP, FIRST_ENTRIES, LISTING_SLICE_STEPS } from './limits.ts';
import { joinPath } from './paths.ts';
import { firstTreeEntrySteps, sortTreeEntrySteps } from './sort-entries.ts';
import { drain } from './steps.ts';

export type ListingPreferences = Pick<SettingsSnapshot, 'files.exclude' | 'explorer.sortOrder'>;

interface DirectorySourcePorts {
  readonly readDir: HostApi['readDir'];
  readonly roots: () => readonly string[];
  readonly preferences: () => ListingPreferences;
}

/** Folders as the host lists them, without what the person excluded, in the person's order. */
export function hostTreeDirectorySource(ports: DirectorySourcePorts): TreeDirectorySource {
  // Kept with the object it was compiled from and compared by identity: changed patterns have to
  // arrive as a new object, or the old matcher stays in use.
  let compiled: { readonly from: ListingPreferences['files.exclude']; readonly matcher: ExclusionMatcher } | undefined;

  function* entriesSteps(directory: string, listing: string): Generator<unknown, readonly TreeEntry[], void> {
    const { 'files.exclude': exclude } = ports.preferences();
    if (compiled?.from !== exclude) {
      compiled = { from: exclude, matcher: yield* compileExclusionSteps(enabledPatterns(exclude)) };
    }
    const { matcher } = compiled;
    const root = ports.roots().find((each) => relativeWithin(each, directory) !== null);
    const within = root === undefined ? null : relativeWithin(root, directory);
    // Patterns see paths relative to the root: in /p/src below /p, a.ts is matched as src/a.ts. In
    // the root itself the relative path is empty, so the name is matched alone.
    const prefix = within ? `${within}/` : '';
    const start = joinPath(directory, '');
    const entries: TreeEntry[] = [];
    let read = 0;
    for (const { name, type } of readDirectoryListing(listing)) {
      const isExcluded = within !== null && (yield* matcher.matchSteps(prefix + name));
      if (!isExcluded) entries.push({ name, path: start + name, type });
      read += 1;
      // Excluded entries count too, so a folder where much is hidden still pauses after 64 of
      // them.
      if (read % ENTRIES_PER_STEP === 0) yield;
    }
    return entries;
  }

  return {
    async read(directory, control, showFirst) {
      // A folder that can't be read, or is gone by now, is marked in the tree; its reason says nothing more.
      const listing = await ports.readDir(directory).catch(() => null);
      if (listing === null || control?.current() === false) return null;
      const task = new CooperativeTask(LISTING_SLICE_STEPS, MessageChannel);
      const own: WorkControl = control ?? { current: () => true, checkpoint: () => task.checkpoint() };
      try {
        const entries = await drain(entriesSteps(directory, listing), own);
        const { 'explorer.sortOrder': order } = ports.preferences();
        if (entries && showFirst && entries.length > FIRST_ENTRIES) {
          const first = await drain(firstTreeEntrySteps(entries, order, FIRST_ENTRIES), own);
          if (first) await showFirst(first);
        }
        // An empty folder gives an empty array, which is truthy and gets through; a drain that
        // left no entries ends as null.
        return (entries && (await drain(sortTreeEntrySteps(entries, order), own))) ?? null;
      } finally {
        task.close();
      }
    },
  };
}
