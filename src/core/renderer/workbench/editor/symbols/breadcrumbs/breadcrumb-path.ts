import { baseName } from '#core/shared/files/base-name.ts';
import type { PathComparison } from '#core/shared/platform/path-comparison.ts';
import { joinPath } from '../../../../ui/explorer/paths.ts';

export interface BreadcrumbPathSegment {
  readonly label: string;
  /** The full path up to and including it. */
  readonly path: string;
  readonly directory: boolean;
  /** The folder that holds it; empty for a workspace folder and a drive. */
  readonly parent: string;
}

/** From below the file's workspace folder down to the file. The folder itself is named only where there are several. */
export function breadcrumbPath(
  filePath: string,
  folders: readonly string[],
  paths: PathComparison,
): BreadcrumbPathSegment[] {
  const folder = folders
    .filter((each) => paths.isInside(filePath, each) && !paths.isSame(filePath, each))
    .toSorted((left, right) => right.length - left.length)[0];
  const names = namesOf(filePath);
  const segments: BreadcrumbPathSegment[] = [];
  const addRoot = (label: string, path: string): number => segments.push({ label, path, directory: true, parent: '' });
  const separator = filePath.includes('/') ? '/' : '\\';
  let path: string;
  if (folder !== undefined) {
    path = folder.replace(/(?<=[^:\\/])[\\/]+$/, '');
    names.splice(0, namesOf(folder).length);
    if (folders.length > 1) addRoot(baseName(path) || path, path);
  } else if (/^[a-z]:$/i.test(names[0] ?? '')) {
    const drive = names.shift()!;
    path = drive + separator;
    addRoot(drive, path);
  } else {
    // A network path begins with two.
    path = filePath.startsWith('\\\\') ? '\\\\' : separator;
  }
  for (const [index, label] of names.entries()) {
    const parent = path;
    path = joinPath(parent, label);
    segments.push({ label, path, directory: index < names.length - 1, parent });
  }
  return segments;
}

/** Below a root of "/" a backslash is part of a name. */
function namesOf(path: string): string[] {
  return path.split(path.startsWith('/') ? '/' : /[\\/]/).filter((name) => name !== '');
}
