import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import type { TaskOf } from './messages.ts';
import { readEntries } from './walk.ts';
import { compileWalkExclusions } from './walk-exclusions.ts';

/** Lists the files of a workspace folder, the last changed first. Reads none of them. */
export function listFiles({ root, limit, policy }: TaskOf<'list'>): string[] {
  const exclusions = compileWalkExclusions(root, policy);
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
      } else if (entry.isFile() && files.length < limit) {
        const changedAt = changeTimeOf(path);
        if (changedAt !== undefined) files.push({ path, changedAt });
      }
    }
  }
  return files.sort((left, right) => right.changedAt - left.changedAt).map(({ path }) => path);
}

function changeTimeOf(path: string): number | undefined {
  try {
    return lstatSync(path).mtimeMs;
  } catch {
    return undefined;
  }
}
