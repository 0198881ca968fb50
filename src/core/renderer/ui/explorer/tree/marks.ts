import { pathComparison } from '#core/shared/platform/path-comparison.ts';

/** What version control says of the files in the tree. Without a report nothing is marked. */
export class TreeMarks {
  readonly #comparable: (path: string) => string;
  #ignored: ReadonlySet<string> = new Set();
  #modified: ReadonlySet<string> = new Set();
  #added: ReadonlySet<string> = new Set();

  constructor(platform: string) {
    this.#comparable = pathComparison(platform).comparable;
  }

  /** Answers whether anything changed. */
  setIgnoredPaths(paths: readonly string[]): boolean {
    const ignored = this.#keysOf(paths);
    if (isSameSet(ignored, this.#ignored)) return false;
    this.#ignored = ignored;
    return true;
  }

  /** Answers whether anything changed. */
  setGitStatus(modified: readonly string[], added: readonly string[]): boolean {
    const [nextModified, nextAdded] = [this.#keysOf(modified), this.#keysOf(added)];
    if (isSameSet(nextModified, this.#modified) && isSameSet(nextAdded, this.#added)) return false;
    this.#modified = nextModified;
    this.#added = nextAdded;
    return true;
  }

  /** Whether the path, or a folder that holds it, is ignored. */
  isIgnored(path: string): boolean {
    if (this.#ignored.size === 0) return false;
    let rest = this.#keyOf(path);
    while (rest !== '') {
      if (this.#ignored.has(rest)) return true;
      rest = rest.slice(0, Math.max(0, rest.lastIndexOf('/')));
    }
    return false;
  }

  /** The row classes of a path. */
  classesOf(path: string): readonly string[] {
    const comparable = this.#keyOf(path);
    const classes: string[] = [];
    if (this.isIgnored(path)) classes.push('ignored');
    if (this.#modified.has(comparable)) classes.push('git-modified');
    if (this.#added.has(comparable)) classes.push('git-added');
    return classes;
  }

  #keysOf(paths: readonly string[]): ReadonlySet<string> {
    return new Set(paths.map((path) => this.#keyOf(path)).filter((path) => path !== ''));
  }

  /** A report may name what is no absolute path; that marks nothing. */
  #keyOf(path: string): string {
    try {
      return this.#comparable(path);
    } catch {
      return '';
    }
  }
}

function isSameSet(left: ReadonlySet<string>, right: ReadonlySet<string>): boolean {
  return left.size === right.size && left.isSubsetOf(right);
}
