import { relativeWithin, withSlashes } from '#core/shared/files/path-relation.ts';

/** The shortest way to name a file of the open folders, with "/" between its parts; else its whole path. */
export function relativeTo(filePath: string, folders: readonly string[]): string {
  let shortest = withSlashes(filePath);
  for (const folder of folders) {
    const rest = relativeWithin(folder, filePath);
    if (rest && rest.length < shortest.length) shortest = rest;
  }
  return shortest;
}
