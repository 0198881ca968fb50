/*
 * Finds the root that holds an absolute path, and the slash-separated path below it. Each root is
 * compared by its spelling first and by its resolved path second, so a path that leads in through
 * a link can still match. Longer spellings go first, and a root whose remainder is not acceptable
 * as a relative path gives way to the next.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginRootLocation } from '#contracts/plugin-api/resources/records.ts';
import { pluginRootHostSpelling } from '#contracts/plugin-api/resources/root-facts.ts';
import { rootRelativeSegments } from '#contracts/plugin-api/services/root-relative.ts';
import { isInsideFsPath, pathForPlatform } from '../../../platform/paths/comparable-path.ts';
import { realPathOrParent } from '../../../platform/paths/real-path.ts';
import { refOf } from '../ref-table.ts';

export interface SpelledRoot extends PluginRef {
  readonly realPath: string;
  readonly spelling?: string;
}

export function hostSpellingOf({ spelling, realPath }: SpelledRoot): string {
  return pluginRootHostSpelling(spelling ?? realPath);
}

/** The innermost of the roots around an absolute path; of two with one spelling, the earlier. */
export function locateInRoots(
  roots: readonly SpelledRoot[],
  candidate: unknown,
  platform: NodeJS.Platform = process.platform,
): PluginRootLocation | null {
  const written = pluginRootHostSpelling(candidate);
  // Requires a leading slash, with or without a drive: "C:/x" passes, while "data" and "C:x" give
  // null.
  if (!/^(?:[A-Za-z]:)?\//.test(written)) return null;
  const comparable = (text: string): string => (platform === 'win32' ? text.toLowerCase() : text);
  const realPath = realPathOrParent(written);
  const paths = pathForPlatform(platform);

  function pathBelow(root: SpelledRoot): string | null {
    const spelling = hostSpellingOf(root);
    if (comparable(written) === comparable(spelling)) return '';
    // The closing slash keeps siblings apart: "/a" becomes "/a/", which does not match "/ab". A
    // root of "/" stays "/" rather than "//".
    const prefix = `${spelling.replace(/\/$/, '')}/`;
    // Cut from the path as written, so its letter case survives a match that ignored case.
    if (comparable(written.slice(0, prefix.length)) === comparable(prefix)) return written.slice(prefix.length);
    if (!isInsideFsPath(realPath, root.realPath, platform)) return null;
    return paths.relative(root.realPath, realPath).replaceAll(paths.sep, '/');
  }

  for (const root of roots.toSorted((left, right) => hostSpellingOf(right).length - hostSpellingOf(left).length)) {
    const relativePath = pathBelow(root);
    if (relativePath === null || (relativePath !== '' && !rootRelativeSegments(relativePath))) continue;
    return { root: refOf(root), relativePath };
  }
  return null;
}
