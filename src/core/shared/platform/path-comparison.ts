import { withSlashes } from '../files/path-relation.ts';
import { canonicalWorkspacePath, isInsideCanonicalWorkspace } from './workspace-path.ts';

/** How a window compares paths: by the same rules as its host. */
export interface PathComparison {
  /** The same text for every spelling of one path. */
  readonly comparable: (path: string) => string;
  readonly isSame: (left: string, right: string) => boolean;
  /** Whether a path is the root itself or lies below it. */
  readonly isInside: (path: string, root: string) => boolean;
}

export function pathComparison(platform: string): PathComparison {
  const comparable = (path: string): string => withSlashes(canonicalWorkspacePath(path, platform));
  return {
    comparable,
    isSame: (left, right) => left === right || comparable(left) === comparable(right),
    isInside: (path, root) => isInsideCanonicalWorkspace(path, root, platform),
  };
}
