import { relativeWithin } from '#core/shared/files/path-relation.ts';

export function joinPath(directory: string, name: string): string {
  const separator = separatorOf(directory);
  return directory.endsWith(separator) ? directory + name : directory + separator + name;
}

/** The folder that holds a path below a root, never one above the root. */
export function parentInsideRoot(path: string, root: string): string {
  const parent = path.slice(0, path.lastIndexOf(separatorOf(root)));
  return relativeWithin(root, parent) ? parent : root;
}

/** Whether a path is the root itself or lies below it. */
export function isInside(path: string, root: string): boolean {
  return relativeWithin(root, path) !== null;
}

export function isBelow(path: string, root: string): boolean {
  return Boolean(relativeWithin(root, path));
}

/** The paths that don't lie in another one of them. */
export function outermostPaths(paths: Iterable<string>): string[] {
  const all = new Set(paths);
  const isCovered = (path: string): boolean => {
    const separator = separatorOf(path);
    for (let end = path.lastIndexOf(separator); end > 0; end = path.lastIndexOf(separator, end - 1)) {
      if (all.has(path.slice(0, end))) return true;
    }
    return false;
  };
  return [...all].filter((path) => !isCovered(path));
}

/** Cuts a name before its extension. A name that only begins with a dot has none. */
export function splitName(name: string): readonly [stem: string, extension: string] {
  const dot = name.lastIndexOf('.');
  return dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ''];
}

export function isSameList(left: readonly string[], right: readonly string[]): boolean {
  return left.length === right.length && left.every((path, at) => path === right[at]);
}

function separatorOf(path: string): '/' | '\\' {
  return /^([a-z]:)?\\|^[a-z]:$/i.test(path) ? '\\' : '/';
}
