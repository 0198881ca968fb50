import { isPosixPath, withSlashes } from './path-relation.ts';

/** Where a file is after the folder that held it, or itself, was renamed. */
export function retargetPath(filePath: string, oldPath: string, newPath: string): string {
  const suffix = withSlashes(filePath).slice(withoutEnd(withSlashes(oldPath)).length);
  const moved = withoutEnd(withSlashes(newPath)) + suffix;
  return !isPosixPath(newPath) && newPath.includes('\\') ? moved.replaceAll('/', '\\') : moved;
}

function withoutEnd(path: string): string {
  return path.replace(/\/+$/, '');
}
