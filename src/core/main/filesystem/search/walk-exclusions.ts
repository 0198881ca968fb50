import { resolve } from 'node:path';
import { compileExclusions, enabledPatterns, type GlobToggleMap } from '#core/shared/files/exclusions.ts';
import { relativeWithin } from '#core/shared/files/path-relation.ts';

/** What a project's settings keep out of its searches. */
export interface WalkPolicy {
  /** The workspace folder that the patterns are relative to. */
  readonly root: string;
  /** Entries that the project hides everywhere. */
  readonly filesExclude?: GlobToggleMap;
  /** Entries that only searches leave out. */
  readonly searchExclude?: GlobToggleMap;
  /** Honour ".gitignore" files. */
  readonly useIgnoreFiles?: boolean;
}

/** Decides on entries by their path relative to where the walk began. */
export interface WalkExclusions {
  hidden(path: string): boolean;
  /** Whether searches leave the entry out although it is shown elsewhere. */
  skipped(path: string): boolean;
  readonly skipsDotDirectories: boolean;
  readonly useIgnoreFiles: boolean;
}

const WITHOUT_POLICY: Omit<WalkPolicy, 'root'> = {
  filesExclude: { '.git': true, '.hg': true, '.svn': true, '.DS_Store': true, 'Thumbs.db': true },
  searchExclude: { node_modules: true, bower_components: true },
};

export function compileWalkExclusions(walkRoot: string, policy?: WalkPolicy): WalkExclusions {
  const { filesExclude = {}, searchExclude = {}, useIgnoreFiles = false } = policy ?? WITHOUT_POLICY;
  const hidden = compileExclusions(enabledPatterns(filesExclude));
  const skipped = compileExclusions(enabledPatterns(searchExclude));
  // A walk of a folder inside the workspace still answers to the workspace's patterns.
  const above = policy ? relativeWithin(resolve(policy.root), resolve(walkRoot)) : null;
  const prefix = above ? `${above}/` : '';
  return {
    hidden: (path) => hidden.matches(prefix + path),
    skipped: (path) => skipped.matches(prefix + path),
    skipsDotDirectories: policy !== undefined,
    useIgnoreFiles,
  };
}
