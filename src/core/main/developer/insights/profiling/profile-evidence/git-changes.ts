import { isCommitId, type PerformanceGitChange } from '#contracts/shared/developer/profiling/evidence.ts';
import type { SnapshotGit } from '../../../../platform/process/tools/snapshot-git.ts';
import { GIT_CHANGE_LIMITS as LIMITS } from '../limits.ts';

/** The repository's own settings could change the shape of a patch, or have a signature checked by any program. */
const PLAIN_OUTPUT = {
  'log.showSignature': 'false',
  'color.ui': 'false',
  'color.diff': 'false',
  'core.quotePath': 'true',
  'diff.noprefix': 'false',
  'diff.dstPrefix': 'b/',
  'diff.interHunkContext': '0',
};
const ESCAPES: Readonly<Record<string, string>> = { a: '\x07', b: '\b', f: '\f', n: '\n', r: '\r', t: '\t', v: '\v' };

/** Git ends a name that has a space with a tab, and writes an unusual one as C would, byte by byte. */
function headerPath(header: string): string {
  const name = header.replace(/\t$/, '');
  if (!name.startsWith('"')) return name;
  const bytes = name
    .slice(1, -1)
    .replaceAll(/\\([0-7]{3}|.)/g, (_, escape: string) =>
      escape.length === 3 ? String.fromCharCode(Number.parseInt(escape, 8)) : (ESCAPES[escape] ?? escape),
    );
  return Buffer.from(bytes, 'latin1').toString('utf8');
}

function* addedLines(commit: string, patch: string): Generator<PerformanceGitChange> {
  let file = '';
  let line = 0;
  for (const row of patch.split('\n')) {
    if (row.startsWith('+++ ')) {
      const named = headerPath(row.slice(4));
      if (named.startsWith('b/')) file = named.slice(2);
    } else if (row.startsWith('@@')) {
      line = Number(/\+(\d+)/.exec(row)?.[1] ?? 0);
    } else if (row.startsWith('+') && file !== '' && line > 0) {
      yield { commit, file, line, text: row.slice(1, 1 + LIMITS.textChars) };
      line += 1;
    }
  }
}

/** The lines that the commits after `before`, up to `after`, have added; the newest commit first. */
export async function performanceGitChanges(
  git: Pick<SnapshotGit, 'run'>,
  root: string,
  before: string,
  after: string,
  current: () => void,
): Promise<PerformanceGitChange[]> {
  if (!isCommitId(before) || !isCommitId(after)) throw new Error('Performance git evidence requires exact commit IDs');
  const ask = async (args: readonly string[], maxBytes: number): Promise<string> => {
    const output = await git.run(args, { cwd: root, maxBytes, timeoutMs: LIMITS.timeoutMs, config: PLAIN_OUTPUT });
    current();
    return new TextDecoder().decode(output);
  };
  current();
  const range = `${before}..${after}`;
  const log = await ask(['log', '--format=%H', '-n', String(LIMITS.commits), range, '--'], LIMITS.logBytes);
  const changes: PerformanceGitChange[] = [];
  for (const commit of log.trim().split('\n').filter(isCommitId)) {
    if (changes.length === LIMITS.changes) break;
    const show = ['show', '--format=', '--no-ext-diff', '--no-textconv', '--unified=0', commit, '--'];
    changes.push(...addedLines(commit, await ask(show, LIMITS.patchBytes)).take(LIMITS.changes - changes.length));
  }
  return changes;
}
