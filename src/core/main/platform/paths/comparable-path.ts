import path from 'node:path';

/** The path rules of a platform, its separator among them. */
export function pathForPlatform(platform: NodeJS.Platform = process.platform): typeof path.posix {
  return platform === 'win32' ? path.win32 : path.posix;
}

/** The absolute form in which host paths are compared. Letter case counts everywhere but on Windows. */
export function comparableFsPath(target: string, platform: NodeJS.Platform = process.platform): string {
  const absolute = pathForPlatform(platform).resolve(target);
  return platform === 'win32' ? absolute.toLowerCase() : absolute;
}

/** The form of a path that may be stored as a key: it must never change from one version to the next. */
export function normalizeFsPath(target: string): string {
  return comparableFsPath(target);
}

/** The one equality test for host paths. */
export function isSameFsPath(left: string, right: string): boolean {
  return comparableFsPath(left) === comparableFsPath(right);
}

/** Whether a path is the root itself or lies below it. Links are not followed: pass real paths. */
export function isInsideFsPath(target: string, root: string, platform: NodeJS.Platform = process.platform): boolean {
  const inner = comparableFsPath(target, platform);
  const outer = comparableFsPath(root, platform);
  if (inner === outer) return true;
  const { sep } = pathForPlatform(platform);
  return inner.startsWith(outer.endsWith(sep) ? outer : outer + sep);
}
