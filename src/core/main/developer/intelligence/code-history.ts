/** What git tells of lines. No query runs a program that the project's repository names. */
import path from 'node:path';
import { NO_PARTNER } from '#contracts/shared/diff/common-items.ts';
import { matchLines } from '#contracts/shared/diff/line-diff.ts';
import type { ChurnedLines, FileChurn, HistoryFact } from '#contracts/shared/intelligence/history.ts';
import { CHURN_DAYS } from '#contracts/shared/intelligence/limits.ts';
import type { IntelligenceSymbol } from '#contracts/shared/intelligence/semantic-index.ts';
import { GIT_EXEC_CONFIG, GIT_EXEC_ENVIRONMENT } from '#core/shared/plugin-api/git/runs.ts';
import { readAuthorizedFileBounded } from '../../filesystem/reads/authorized-read.ts';
import type { Authorize } from '../../filesystem/reads/read-control.ts';
import type { Environment } from '../../platform/process/environment.ts';
import type { ExecuteProcess } from '../../platform/process/process-execution.ts';
import {
  BLAMED_LINES,
  GIT_TIMEOUT_MS,
  HISTORY_COMMITS,
  HISTORY_FILE_BYTES,
  MAX_AUTHOR_CHARS,
  MAX_SUMMARY_CHARS,
} from './limits.ts';

export interface CodeHistoryPorts {
  /** Canonical. */
  readonly root: string;
  readonly execute: ExecuteProcess;
  readonly environment: Environment;
  readonly authorize: Authorize;
  readonly signal: AbortSignal;
  /** Throws once the window shows another project. */
  readonly assertCurrent: () => void;
}

const DAY_MS = 86_400_000;
const OBJECT_NAME = /^[0-9a-f]{40,64}$/;
const BLAME_HEADER = /^([0-9a-f]{40,64}) \d+ (\d+)(?: (\d+))?$/;
const NOT_COMMITTED = /^0+$/;

/** The commits that a symbol's lines come from; null where git knows nothing of the file. */
export async function symbolHistory(
  ports: CodeHistoryPorts,
  { filePath, range }: IntelligenceSymbol,
  unsaved?: string,
): Promise<readonly HistoryFact[] | null> {
  const relative = relativePath(ports, filePath);
  const lines = await committedLines(ports, filePath, relative, unsaved);
  if (!lines) return null;
  const own = lines.flatMap((current, committed) =>
    current !== NO_PARTNER && current >= range.start.line && current <= range.end.line ? [committed + 1] : [],
  );
  // Nobody has committed any of it yet.
  if (own.length === 0) return [];
  const [first, last] = [own[0]!, own.at(-1)!];

  const log = await git(ports, [
    'log',
    '--no-show-signature',
    '--no-ext-diff',
    '--no-textconv',
    '-n',
    String(HISTORY_COMMITS),
    '--format=%H%x00%s',
    '-L',
    `${first},${last}:${relative}`,
  ]);
  const blamed = `${first},${Math.min(last, first + BLAMED_LINES - 1)}`;
  const blame = await git(ports, ['blame', '--no-textconv', '--line-porcelain', '-L', blamed, 'HEAD', '--', relative]);
  if (log === null && blame === null) return null;
  return [...factsOfBlame(blame ?? '', filePath), ...factsOfLog(log ?? '', filePath)];
}

/** A file as a commit has it, in the form in which it is stored. */
export async function fileAtCommit(ports: CodeHistoryPorts, commit: string, filePath: string): Promise<string | null> {
  const relative = relativePath(ports, filePath);
  // Another file may have had the present name then.
  const name = (await nameAtCommit(ports, commit, relative)) ?? `./${relative}`;
  return await git(ports, ['cat-file', 'blob', `${commit}:${name}`]);
}

/** What a file was called, from the repository's root, when a commit changed it. */
async function nameAtCommit(ports: CodeHistoryPorts, commit: string, relative: string): Promise<string | undefined> {
  const back = ['-c', 'diff.relative=false', 'log', '--follow', '--cc', '-z', '--name-only', '--format=%x01%H'];
  const entries = await git(ports, [...back, 'HEAD', '--not', `${commit}^@`, '--', relative]);
  const own = entries?.split('\u0001').find((entry) => entry.startsWith(commit.toLowerCase()));
  // A merge has an empty one before its names.
  const names = own?.split('\0').slice(1) ?? [];
  return names.map((name) => name.replace(/^\n/, '')).find(Boolean);
}

export async function fileChurn(ports: CodeHistoryPorts, filePath: string): Promise<FileChurn | null> {
  const relative = relativePath(ports, filePath);
  const since = `--since=${CHURN_DAYS}.days`;
  const count = await git(ports, ['rev-list', '--count', since, 'HEAD', '--', relative]);
  if (count === null) return null;
  const commits = Number(count) || 0;
  if (commits === 0) return { days: CHURN_DAYS, commits, lines: [] };
  const lines = await committedLines(ports, filePath, relative);
  const blame =
    lines && (await git(ports, ['blame', '--no-textconv', '--root', '--porcelain', since, 'HEAD', '--', relative]));
  return { days: CHURN_DAYS, commits, lines: blame ? recentLines(blame, lines) : [] };
}

function relativePath({ root, authorize }: CodeHistoryPorts, filePath: string): string {
  const relative = path.relative(root, authorize(filePath)).replaceAll('\\', '/');
  if (relative === '..' || relative.startsWith('../') || path.isAbsolute(relative)) {
    throw new Error('History symbol escaped project');
  }
  return relative;
}

/** Null when git fails, is not there or takes too long. */
async function git(ports: CodeHistoryPorts, args: readonly string[]): Promise<string | null> {
  const { execute, environment, root, signal, assertCurrent } = ports;
  const { code, stdout } = await execute('git', [...GIT_EXEC_CONFIG, ...args], {
    cwd: root,
    env: {
      ...environment,
      ...GIT_EXEC_ENVIRONMENT,
      // A partial clone would fetch what it lacks, with a program that its configuration names. Old versions know only the second.
      GIT_NO_LAZY_FETCH: '1',
      GIT_ALLOW_PROTOCOL: 'none',
      // A route's file may be called "[id].ts", which is no pattern.
      GIT_LITERAL_PATHSPECS: '1',
    },
    timeoutMs: GIT_TIMEOUT_MS,
    signal,
  });
  signal.throwIfAborted();
  assertCurrent();
  return code === 0 ? stdout : null;
}

/**
 * Git counts the lines of the last commit, and the person those on disk or not saved yet. Answers for each line of the
 * commit, by its index, the one there that it has become.
 */
async function committedLines(
  ports: CodeHistoryPorts,
  filePath: string,
  relative: string,
  unsaved?: string,
): Promise<readonly number[] | null> {
  const onDisk = async (): Promise<string> =>
    (await readAuthorizedFileBounded(filePath, ports.authorize, HISTORY_FILE_BYTES)).bytes.toString('utf8');
  const current = unsaved ?? (await onDisk());
  ports.assertCurrent();
  const committed = await git(ports, ['cat-file', 'blob', `HEAD:./${relative}`]);
  if (committed === null || committed.length > HISTORY_FILE_BYTES) return null;
  const withLineFeeds = (text: string): string => text.replaceAll('\r\n', '\n');
  return [...matchLines(withLineFeeds(committed), withLineFeeds(current), false).partners];
}

function factsOfBlame(output: string, filePath: string): HistoryFact[] {
  const facts = new Map<string, HistoryFact>();
  let commit = '';
  let author = '';
  for (const line of output.split('\n')) {
    const header = BLAME_HEADER.exec(line);
    if (header) {
      commit = header[1]!;
      author = '';
    } else if (line.startsWith('author ')) {
      author = line.slice('author '.length, 'author '.length + MAX_AUTHOR_CHARS);
    } else if (line.startsWith('summary ') && !NOT_COMMITTED.test(commit) && !facts.has(commit)) {
      const summary = line.slice('summary '.length).slice(0, MAX_SUMMARY_CHARS);
      facts.set(commit, { text: `${author || 'Git blame'}: ${summary}`, source: { kind: 'commit', commit, filePath } });
    }
  }
  return [...facts.values()];
}

/** The lines between are the changes themselves. */
function factsOfLog(output: string, filePath: string): HistoryFact[] {
  return output.split('\n').flatMap((line) => {
    const [commit = '', subject = ''] = line.split('\0', 2);
    if (!OBJECT_NAME.test(commit) || subject === '') return [];
    return [{ text: subject.slice(0, MAX_SUMMARY_CHARS), source: { kind: 'commit' as const, commit, filePath } }];
  });
}

interface BlamedCommit {
  summary: string;
  /** In seconds. */
  time: number;
  /** Git only knows that the lines are older than it was asked to look. */
  isOlder: boolean;
}

function recentLines(blame: string, lines: readonly number[]): ChurnedLines[] {
  const commits = new Map<string, BlamedCommit>();
  const byLine = new Map<number, string>();
  let current: BlamedCommit | undefined;
  for (const line of blame.split('\n')) {
    const [, commit, first, count] = BLAME_HEADER.exec(line) ?? [];
    if (commit) {
      current = commits.get(commit) ?? { summary: '', time: 0, isOlder: false };
      commits.set(commit, current);
      for (let index = 0; index < Number(count ?? 0); index += 1) {
        const onDisk = lines[Number(first) - 1 + index] ?? NO_PARTNER;
        if (onDisk !== NO_PARTNER) byLine.set(onDisk, commit);
      }
    } else if (!current) continue;
    else if (line.startsWith('author-time ')) current.time = Number(line.slice('author-time '.length));
    else if (line.startsWith('summary ')) current.summary = line.slice('summary '.length).slice(0, MAX_SUMMARY_CHARS);
    else if (line === 'boundary') current.isOlder = true;
  }
  const runs: ChurnedLines[] = [];
  for (const [line, commit] of [...byLine].toSorted(([one], [other]) => one - other)) {
    const { summary, time, isOlder } = commits.get(commit)!;
    const age = Math.max(0, Math.floor((Date.now() - time * 1000) / DAY_MS));
    if (isOlder || age > CHURN_DAYS) continue;
    const last = runs.at(-1);
    if (last?.commit === commit && last.to === line - 1) runs[runs.length - 1] = { ...last, to: line };
    else runs.push({ from: line, to: line, commit, summary, age });
  }
  return runs;
}
