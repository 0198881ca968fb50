/*
 * Checks the history queries against real git repositories, each built in a temporary folder of
 * its own. A shared helper supplies the folder, a git runner and the ports, and each test then
 * commits, renames or merges to reach the state it needs. The queries run git through the real
 * process execution, so the expectations depend on git's actual output. Line numbers given to the
 * queries count from zero and refer to the text on disk or the unsaved text.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { createProcessExecution } from '../../platform/process/process-execution.ts';
import { type CodeHistoryPorts, fileAtCommit, fileChurn, symbolHistory } from './code-history.ts';
import { program } from '#test/program.ts';

const { executeProcess } = createProcessExecution();

/**
 * Does not run git init. Each test does that itself, which lets one of them leave it out.
 */
function repository() {
  const root = temporaryFolder();
  // With HOME in the new folder and the system configuration off, settings of the machine cannot
  // change the results. The queries get the same environment.
  const env = { PATH: process.env['PATH'], HOME: root, GIT_CONFIG_NOSYSTEM: '1' };
  const git = (...args: string[]): string =>
    execFileSync(program('git'), ['-c', 'user.name=Ada', '-c', 'user.email=a@b', ...args], {
      cwd: root,
      env,
      encoding: 'utf8',
    });
  const write = (text: string): void => writeFileSync(path.join(root, 'a.ts'), text);
  // Stages everything, so other files written beforehand land in the same commit. Returns the full
  // object name.
  const commit = (text: string, subject: string): string => {
    write(text);
    git('add', '.');
    git('commit', '-qm', subject);
    return git('rev-parse', 'HEAD').trim();
  };
  const ports: CodeHistoryPorts = {
    root,
    execute: executeProcess,
    environment: env,
    authorize: path.resolve,
    signal: new AbortController().signal,
    // The project never changes during these tests, so there is nothing to throw.
    assertCurrent() {},
  };
  const filePath = path.join(root, 'a.ts');
  // Only the lines of the range matter to the history; the other fields complete the type.
  const symbolAt = (from: number, to = from) => ({
    filePath,
    name: 'one',
    kind: 12,
    revision: '1',
    range: { start: { line: from, character: 0 }, end: { line: to, character: 0 } },
  });
  return { root, git, write, commit, ports, filePath, symbolAt };
}

test('the history is that of the symbol’s own lines, also below lines that nobody has committed', async () => {
  const { git, write, commit, ports, symbolAt, filePath } = repository();
  git('init', '-q');
  const first = commit('one\ntwo\n', 'First');
  const second = commit('one\ntwo!\n', 'Second');
  write('new\nnew\nnew\none\ntwo!\n');
  // The first fact comes from blame and has the author, the second from the log of the same line.
  expect(await symbolHistory(ports, symbolAt(3))).toEqual([
    { text: 'Ada: First', source: { kind: 'commit', commit: first, filePath } },
    { text: 'First', source: { kind: 'commit', commit: first, filePath } },
  ]);
  // Blame knows only the last change to the line, while the log goes back to the first commit.
  expect((await symbolHistory(ports, symbolAt(4)))?.map(({ text }) => text)).toEqual([
    'Ada: Second',
    'Second',
    'First',
  ]);
  // These lines are all new. That gives an empty list, whereas null would mean that git does not
  // know the file.
  expect(await symbolHistory(ports, symbolAt(0, 2))).toEqual([]);
  // The unsaved text takes the place of the file on disk. It has one line on top, so "one" is now
  // at index 1.
  expect(await symbolHistory(ports, symbolAt(1), 'typed\none\ntwo!\n')).toHaveLength(2);

  expect(await fileAtCommit(ports, first, filePath)).toBe('one\ntwo\n');
  expect(await fileAtCommit(ports, 'f'.repeat(40), filePath)).toBeNull();
  expect(await fileChurn(ports, filePath)).toEqual({
    days: 90,
    commits: 2,
    lines: [
      { from: 3, to: 3, commit: first, summary: 'First', age: 0 },
      { from: 4, to: 4, commit: second, summary: 'Second', age: 0 },
    ],
  });
});

test('a commit from before a rename shows the file under the name that it had', async () => {
  const { root, git, commit, ports } = repository();
  git('init', '-q');
  const first = commit('one\ntwo\nthree\n', 'First');
  // Git quotes a name with such letters in its normal output, so this also covers reading names
  // separated by null characters.
  git('mv', 'a.ts', 'b é.ts');
  git('commit', '-qm', 'Renamed');
  const renamed = path.join(root, 'b é.ts');
  const range = { start: { line: 0, character: 0 }, end: { line: 0, character: 0 } };
  const facts = await symbolHistory(ports, { filePath: renamed, name: 'one', kind: 12, revision: '1', range });
  // The commit is found under the old name, but the fact carries the present path.
  expect(facts?.map(({ source }) => source)).toContainEqual({ kind: 'commit', commit: first, filePath: renamed });
  expect(await fileAtCommit(ports, first, renamed)).toBe('one\ntwo\nthree\n');
});

test('a commit shows the file itself, though another had its present name then', async () => {
  const { root, git, commit, ports } = repository();
  git('init', '-q', '-b', 'main');
  // Makes git print names relative to the current folder and leave out files outside it. The name
  // lookup has to override this, as a.ts lies outside sub.
  git('config', 'diff.relative', 'true');
  mkdirSync(path.join(root, 'sub'));
  // Holds the later name of a.ts in the first commit, so a lookup by the present path would return
  // "other".
  writeFileSync(path.join(root, 'sub/b.ts'), 'other\n');
  const first = commit('one\ntwo\nthree\n', 'First');
  git('checkout', '-qb', 'side');
  commit('one\nside\nthree\n', 'Side');
  git('checkout', '-q', 'main');
  commit('one\nmain\nthree\n', 'Main');
  // Stops before committing, so that the next commit becomes the merge with a text that neither
  // parent has. Only then does the combined diff list the file.
  git('merge', '-q', '--no-commit', '-s', 'ours', 'side');
  const merged = commit('one\nboth\nthree\n', 'Merged');
  git('rm', '-q', 'sub/b.ts');
  git('commit', '-qm', 'Gone');
  // Git removes a folder that it has emptied, so sub may be gone by now.
  mkdirSync(path.join(root, 'sub'), { recursive: true });
  git('mv', 'a.ts', 'sub/b.ts');
  git('commit', '-qm', 'Moved');
  const inside = { ...ports, root: path.join(root, 'sub') };
  const filePath = path.join(root, 'sub/b.ts');
  expect(await fileAtCommit(inside, first, filePath)).toBe('one\ntwo\nthree\n');
  expect(await fileAtCommit(inside, merged, filePath)).toBe('one\nboth\nthree\n');
});

test('a file whose name looks like a pattern has its own changes only', async () => {
  const { root, git, commit, ports } = repository();
  git('init', '-q');
  // Read as a pattern, this name would match a.ts too. Only a.ts changes in the second commit, so
  // the count would then be 2.
  writeFileSync(path.join(root, '[a].ts'), 'one\n');
  commit('one\n', 'First');
  commit('two\n', 'Second');
  expect(await fileChurn(ports, path.join(root, '[a].ts'))).toMatchObject({ commits: 1 });
});

test('outside a repository and outside the project there is no history', async () => {
  // There is no repository here, so git fails and the answer is null.
  const { write, ports, symbolAt } = repository();
  write('one\n');
  expect(await symbolHistory(ports, symbolAt(0))).toBeNull();
  // A path outside the root is an error of the caller and rejects, unlike a missing history.
  const outside = { ...symbolAt(0), filePath: path.join(temporaryFolder(), 'b.ts') };
  await expect(symbolHistory(ports, outside)).rejects.toThrow('History symbol escaped project');
});

test('no program of the repository’s choice runs', async () => {
  const { root, git, commit, ports, symbolAt, filePath } = repository();
  git('init', '-q');
  writeFileSync(path.join(root, '.gitattributes'), '*.ts diff=spy filter=spy');
  // Committed before the spies are configured, as the setup's own git add would otherwise run the
  // filter and leave the proof.
  const first = commit('one\n', 'First');
  const proof = path.join(root, 'ran');
  // Leaves a file behind when it runs, and passes its input through as a filter should.
  const spy = `sh -c 'touch ${proof}; cat'`;
  for (const key of ['core.fsmonitor', 'diff.spy.textconv', 'diff.external', 'filter.spy.clean', 'gpg.program']) {
    git('config', key, spy);
  }
  git('config', 'log.showSignature', 'true');
  // Two facts show that blame and log both worked. Otherwise the missing proof could just mean
  // that the queries had failed early.
  expect(await symbolHistory(ports, symbolAt(0))).toHaveLength(2);
  await fileChurn(ports, filePath);
  await fileAtCommit(ports, first, filePath);
  expect(existsSync(proof)).toBe(false);
});
