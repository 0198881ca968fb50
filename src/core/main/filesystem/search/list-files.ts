import { realpathSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { compilePathFilter } from '#core/shared/files/path-filter.ts';
import { relativeWithin } from '#core/shared/files/path-relation.ts';
import { realPathOrParent } from '../../platform/paths/real-path.ts';
import type { ListTask } from './messages.ts';
import { readEntries, walkCandidatePaths } from './walk.ts';
import { compileWalkExclusions } from './walk-exclusions.ts';

/** Lists the files of a workspace folder, and its links to them, the last changed first. Reads none of them. */
export function listFiles({ root, limit, policy }: ListTask): string[] {
  const exclusions = compileWalkExclusions(root, policy);
  const realRoot = realPathOrParent(root);
  const files: { readonly path: string; readonly changedAt: number }[] = [];
  const directories = [{ directory: root, prefix: '' }];
  for (let place = directories.pop(); place && files.length < limit; place = directories.pop()) {
    const { directory, prefix } = place;
    for (const entry of readEntries(directory)) {
      const relative = prefix + entry.name;
      if (exclusions.hidden(relative)) continue;
      const path = join(directory, entry.name);
      if (entry.isDirectory()) {
        const isDot = exclusions.skipsDotDirectories && entry.name.startsWith('.');
        if (!isDot && !exclusions.skipped(relative)) directories.push({ directory: path, prefix: `${relative}/` });
      } else if (files.length < limit && (entry.isFile() || (entry.isSymbolicLink() && leadsInto(realRoot, path)))) {
        const changedAt = changeTimeOf(path);
        if (changedAt !== undefined) files.push({ path, changedAt });
      }
    }
  }
  return files.sort((left, right) => right.changedAt - left.changedAt).map(({ path }) => path);
}

/** Lists the files that people write: none that the ignore rules leave out, and no links. Directory by directory. */
export function listSourceFiles({ root, limit, policy }: ListTask): string[] {
  const options = { exclusions: compileWalkExclusions(root, policy), filter: compilePathFilter() };
  const files: string[] = [];
  for (const { shownAs, names } of walkCandidatePaths(root, options, { stopped: false })) {
    files.push(...names.slice(0, limit - files.length).map((name) => join(shownAs, name)));
    if (files.length === limit) break;
  }
  return files;
}

/** What lies elsewhere is no file of the folder, and the list tells nothing of it. */
function leadsInto(realRoot: string, link: string): boolean {
  try {
    return relativeWithin(realRoot, realpathSync.native(link)) !== null;
  } catch {
    return false;
  }
}

/** Undefined for what is no file. */
function changeTimeOf(path: string): number | undefined {
  try {
    const status = statSync(path);
    return status.isFile() ? status.mtimeMs : undefined;
  } catch {
    return undefined;
  }
}
