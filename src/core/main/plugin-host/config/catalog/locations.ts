import { lstatSync, realpathSync } from 'node:fs';
import path from 'node:path';
import { isInsideFsPath, isSameFsPath } from '../../../platform/paths/comparable-path.ts';
import type { ConfigRuntimeBinding } from './descriptors.ts';

/** The file that holds a target now, or null: a project's file never lies outside the project, whatever links say. */
export function resolveDescriptorConfigLocation(
  { descriptor }: ConfigRuntimeBinding,
  homeDir: string,
  projectRoot: string | null,
): string | null {
  if (!descriptor) return null;
  const { scope, relativeFile, projectFile } = descriptor;
  if (scope === 'home') return path.join(homeDir, ...relativeFile);
  if (projectRoot === null || !path.isAbsolute(projectRoot) || !projectFile) return null;
  try {
    const root = realpathSync.native(projectRoot);
    if (isSameFsPath(root, realpathSync.native(homeDir))) return null;
    const file = path.join(root, ...projectFile);
    return isInsideFsPath(nearestRealDirectory(path.dirname(file)), root) ? file : null;
  } catch {
    return null;
  }
}

/** Of the deepest directory on the way that exists. Throws for a link that leads nowhere. */
function nearestRealDirectory(directory: string): string {
  const isThere = lstatSync(directory, { throwIfNoEntry: false }) !== undefined;
  return isThere ? realpathSync.native(directory) : nearestRealDirectory(path.dirname(directory));
}
