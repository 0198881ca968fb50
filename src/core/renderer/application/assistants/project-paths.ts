import { fileUriOf } from '#core/shared/files/file-uri.ts';
import {
  canonicalWorkspacePath,
  isInsideCanonicalWorkspace,
  type PlatformId,
} from '#core/shared/platform/workspace-path.ts';

const MAX_RELATIVE = 8192;
// oxlint-disable-next-line no-control-regex
const CONTROL = /[\u0000-\u001f\u007f]/;

/** A file that an agent names by its path below an open folder; null for a path that could lead anywhere else. */
export function resolveProjectPath(
  folders: readonly string[],
  root: string,
  relative: string,
  platform: PlatformId,
): { readonly filePath: string; readonly uri: string } | null {
  if (!folders.includes(root) || relative === '' || relative.length > MAX_RELATIVE || CONTROL.test(relative))
    return null;
  const segments = relative.replaceAll('\\', '/').split('/');
  if (segments.some((segment) => ['', '.', '..'].includes(segment) || segment.includes(':'))) return null;
  const separator = platform === 'win32' ? '\\' : '/';
  const filePath = [root.replace(/[\\/]$/, ''), ...segments].join(separator);
  try {
    const [file, folder] = [filePath, root].map((path) => canonicalWorkspacePath(path, platform));
    return isInsideCanonicalWorkspace(file!, folder!, platform) ? { filePath, uri: fileUriOf(filePath) } : null;
  } catch {
    return null;
  }
}
