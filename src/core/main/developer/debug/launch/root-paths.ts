import { isAbsolute, relative } from 'node:path';
import { isInsideFsPath } from '../../../platform/paths/comparable-path.ts';
import { realPathOrParent } from '../../../platform/paths/real-path.ts';

/**
 * "${workspaceFolder}/x" arrives as an absolute path, spelled as the window does. Inside the root it becomes relative,
 * and empty for the root itself; any other path stays as it is, for its reader to refuse.
 */
export function relativeInsideRoot(path: string, root: string | undefined): string {
  if (root === undefined || !isAbsolute(path)) return path;
  const real = realPathOrParent(path);
  return isInsideFsPath(real, root) ? relative(root, real) : path;
}
