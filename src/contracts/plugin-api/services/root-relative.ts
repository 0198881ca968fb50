export const MAX_ROOT_RELATIVE_LENGTH = 4096;

/**
 * The segments of a path below a root, or null when its text alone could leave the root. Both slashes separate on every
 * platform. Symbolic links are for the caller to resolve.
 */
export function rootRelativeSegments(path: unknown): string[] | null {
  if (typeof path !== 'string' || path.length > MAX_ROOT_RELATIVE_LENGTH || path.includes('\0')) return null;
  if (/^(?:[/\\]|[A-Za-z]:)/.test(path)) return null;
  const segments = path.split(/[/\\]+/).filter((segment) => segment !== '' && segment !== '.');
  return segments.length === 0 || segments.includes('..') ? null : segments;
}
