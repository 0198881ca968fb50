/**
 * The operating-system family as the host reports it; "win32" selects the Windows rules, every other
 * value those of POSIX.
 */
export type PlatformId = string;

/**
 * The one form in which workspace folders are compared, whatever way they were written. Throws a
 * type error for a path that has none, such as a relative one.
 */
export function canonicalWorkspacePath(target: string, platform: PlatformId): string {
  if (platform === 'win32') return canonicalWindowsPath(target);
  if (!target.startsWith('/')) throw notAbsolute();
  return `/${normalizedSegments(target.split('/')).join('/')}`;
}

/** The lower-case form of a drive or share path; a bare drive or share ends with a backslash. */
export function canonicalWindowsPath(target: string): string {
  const path = withoutExtendedPrefix(target.replaceAll('/', '\\'));
  const drive = /^[a-z]:\\/i.exec(path)?.[0];
  if (drive) return (drive + normalizedSegments(path.slice(drive.length).split('\\')).join('\\')).toLowerCase();
  if (!path.startsWith('\\\\')) throw notAbsolute();
  const [server, share, ...rest] = path.split('\\').filter(Boolean);
  if (!server || !share) throw new TypeError('workspace UNC path must include server and share');
  return `\\\\${server}\\${share}\\${normalizedSegments(rest).join('\\')}`.toLowerCase();
}

/** Whether a path is a root or lies below it. Throws what `canonicalWorkspacePath` throws. */
export function isInsideCanonicalWorkspace(candidate: string, root: string, platform: PlatformId): boolean {
  const separator = platform === 'win32' ? '\\' : '/';
  const path = canonicalWorkspacePath(candidate, platform);
  const base = canonicalWorkspacePath(root, platform);
  return path === base || path.startsWith(base.endsWith(separator) ? base : base + separator);
}

/** How many folders a canonical path names. */
export function depthOf(canonicalPath: string): number {
  return canonicalPath.split(/[\\/]/).filter(Boolean).length;
}

function withoutExtendedPrefix(path: string): string {
  if (!path.startsWith('\\\\?\\')) return path;
  if (/^\\\\\?\\unc\\/i.test(path)) return `\\\\${path.slice(8)}`;
  if (/^\\\\\?\\[a-z]:\\/i.test(path)) return path.slice(4);
  throw new TypeError('workspace path uses an unsupported Windows device namespace');
}

/** Resolves "." and ".." without climbing above the start. */
function normalizedSegments(segments: readonly string[]): readonly string[] {
  const kept: string[] = [];
  for (const segment of segments) {
    if (segment === '..') kept.pop();
    else if (segment !== '' && segment !== '.') kept.push(segment);
  }
  return kept;
}

function notAbsolute(): TypeError {
  return new TypeError('workspace path must be absolute for the selected platform');
}
