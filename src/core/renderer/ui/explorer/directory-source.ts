import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import { compileExclusionSteps, enabledPatterns, type ExclusionMatcher } from '#core/shared/files/exclusions.ts';
import { relativeWithin } from '#core/shared/files/path-relation.ts';
import { CooperativeTask } from '#core/shared/lifecycle/cooperative-task.ts';
import type { ExplorerHost, TreeDirectorySource, TreeEntry, WorkControl } from './contract.ts';
import { LISTING_SLICE_STEPS } from './limits.ts';
import { sortTreeEntrySteps } from './sort-entries.ts';
import { drain } from './steps.ts';

/** Folders as the host lists them. */
export function hostTreeDirectorySource(host: Pick<ExplorerHost, 'readDir'>): TreeDirectorySource {
  return {
    // A folder that can't be read, or is gone by now, is marked in the tree; its reason says nothing more.
    read: (directory) => host.readDir(directory).catch(() => null),
  };
}

export type ListingPreferences = Pick<SettingsSnapshot, 'files.exclude' | 'explorer.sortOrder'>;

interface PreferencePorts {
  readonly roots: () => readonly string[];
  readonly preferences: () => ListingPreferences;
}

/** Folders without what the person excluded, in the person's order. */
export function preferenceDirectorySource(inner: TreeDirectorySource, ports: PreferencePorts): TreeDirectorySource {
  let compiled: { readonly from: ListingPreferences['files.exclude']; readonly matcher: ExclusionMatcher } | undefined;

  function* arrangeSteps(
    directory: string,
    entries: readonly TreeEntry[],
  ): Generator<unknown, readonly TreeEntry[], void> {
    const { 'files.exclude': exclude, 'explorer.sortOrder': order } = ports.preferences();
    if (compiled?.from !== exclude) {
      compiled = { from: exclude, matcher: yield* compileExclusionSteps(enabledPatterns(exclude)) };
    }
    const { matcher } = compiled;
    const root = ports.roots().find((each) => relativeWithin(each, directory) !== null);
    const kept: TreeEntry[] = [];
    for (const entry of entries) {
      const path = root === undefined ? null : relativeWithin(root, entry.path);
      if (path === null || !(yield* matcher.matchSteps(path))) kept.push(entry);
      yield;
    }
    return yield* sortTreeEntrySteps(kept, order);
  }

  return {
    async read(directory, control) {
      const entries = await inner.read(directory, control);
      if (entries === null || control?.current() === false) return null;
      if (control) return (await drain(arrangeSteps(directory, entries), control)) ?? null;
      const task = new CooperativeTask(LISTING_SLICE_STEPS, MessageChannel);
      const own: WorkControl = { current: () => true, checkpoint: () => task.checkpoint() };
      try {
        return (await drain(arrangeSteps(directory, entries), own)) ?? null;
      } finally {
        task.close();
      }
    },
  };
}
