/** A path with "/" between its parts. In one that begins with a single slash, a backslash is part of a name. */
export function withSlashes(path: string): string {
  return isPosixPath(path) ? path : path.replaceAll('\\', '/');
}

/** Whether an absolute path is neither a drive's nor a share's. */
export function isPosixPath(path: string): boolean {
  return path.startsWith('/') && !path.startsWith('//');
}

/**
 * A path relative to a root, with "/" between its parts: empty for the root itself, null for a path
 * outside it. Drive paths are compared without regard to case and answered in the target's own.
 */
export function relativeWithin(root: string, target: string): string | null {
  const written = withSlashes(root);
  const base = written.replace(/\/+$/, '');
  const subject = withSlashes(target);
  const ignoreCase = /^[a-z]:\//i.test(written);
  const isSame = (left: string, right: string): boolean =>
    ignoreCase ? left.toLowerCase() === right.toLowerCase() : left === right;
  if (isSame(subject, base)) return '';
  if (subject.charAt(base.length) !== '/' || !isSame(subject.slice(0, base.length), base)) {
    return null;
  }
  return subject.slice(base.length + 1);
}

/** Whether a path lies on the way to, or inside, one of some directories given by their parts. */
export function withinIncludedDirectory(path: string, directories: readonly (readonly string[])[]): boolean {
  const parts = path.toLowerCase().split('/').filter(Boolean);
  if (parts.length === 0) return false;
  return directories.some(
    (directory) =>
      directory.length > 0 &&
      directory.slice(0, parts.length).every((part, index) => part.toLowerCase() === parts[index]),
  );
}
