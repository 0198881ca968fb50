import type { PlatformId } from '../platform/workspace-path.ts';

/** The path of a file below a root, with "/" and in the file's own spelling; null for one elsewhere. */
export function workspaceRelativeDocumentPath(
  workspaceRoot: string,
  filePath: string,
  platform: PlatformId,
): string | null {
  const root = workspaceRoot.replaceAll('\\', '/').replace(/\/+$/, '');
  const file = filePath.replaceAll('\\', '/');
  const comparable = (path: string): string =>
    platform === 'win32' || platform === 'darwin' ? path.toLowerCase() : path;
  const isBelow = root !== '' && comparable(file.slice(0, root.length + 1)) === comparable(`${root}/`);
  return (isBelow && file.slice(root.length + 1)) || null;
}
