import { posix } from 'node:path';
import type { TerminalLocationProvider } from './contract.ts';

/** Stands for a remote home folder whose path nobody has told. */
export const HOME_ALIAS = '~';

/** The path rules of every scheme that a plugin declares. */
export function posixRemoteProvider(scheme: string, { homeAlias = false } = {}): TerminalLocationProvider {
  const isAbsolute = (path: string): boolean => posix.isAbsolute(path);
  return {
    // Ids hold fewer signs than schemes do, and two schemes must not share one.
    id: `p${Buffer.from(scheme).toString('hex')}`.slice(0, 128),
    scheme,
    generation: 1,
    isAbsolute,
    canonicalize(path) {
      if (homeAlias && path === HOME_ALIAS) return path;
      return isAbsolute(path) ? posix.normalize(path) : null;
    },
    resolvePath(base, candidate) {
      if (isAbsolute(candidate)) return posix.normalize(candidate);
      return isAbsolute(base) ? posix.resolve(base, candidate) : null;
    },
  };
}
