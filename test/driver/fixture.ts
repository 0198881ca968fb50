import { execFileSync } from 'node:child_process';
import { appendFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { onTestFinished } from 'vitest';
import { program } from '../program.ts';

/** The folder of the application itself. */
export const APPLICATION = fileURLToPath(new URL('../..', import.meta.url));

export function writeFiles(folder: string, files: Readonly<Record<string, string>>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
}

/** Makes a folder with the files named, each with its text. It goes at the end of the run, if no test has removed it. */
export function makeFolder(files: Readonly<Record<string, string>> = {}, parent = tmpdir()): string {
  const folder = mkdtempSync(join(parent, 'vorn-'));
  const { VORN_MADE_FOLDERS: list } = process.env;
  // Benches have no such list.
  if (list !== undefined) appendFileSync(list, `${folder}\n`);
  writeFiles(folder, files);
  return folder;
}

/** Makes a folder that goes with the running test. */
export function makeProject(files: Readonly<Record<string, string>> = {}): string {
  const folder = makeFolder(files);
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  return folder;
}

/** A project under version control, since agents work in copies of one. */
export function makeRepository(files: Readonly<Record<string, string>>): string {
  return commitAll(makeProject(files));
}

/** Answers what Git prints, without the last line's end. */
export function git(folder: string, ...args: readonly string[]): string {
  const settings = ['user.name=Ann', 'user.email=ann@example.org', 'core.autocrlf=false', 'maintenance.auto=false'];
  return execFileSync(program('git'), [...settings.flatMap((each) => ['-c', each]), ...args], {
    cwd: folder,
    encoding: 'utf8',
  }).trim();
}

/** Makes the folder a repository with all that it holds. Answers the folder. */
export function commitAll(folder: string): string {
  git(folder, 'init', '-q');
  git(folder, 'add', '--all');
  git(folder, 'commit', '-q', '-m', 'First');
  return folder;
}
