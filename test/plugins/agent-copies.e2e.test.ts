/** An agent's private copy of the project in the whole application, through the sample plugin. */
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApplication } from '../driver/application.ts';
import { makeFolder, makeProject } from '../driver/fixture.ts';
import { bundleAgentPlugin } from './agent/package.ts';

const PATIENT = { timeout: 60_000 };

/**
 * The identity goes with every call, so commits work whatever the machine's configuration says.
 * Trimming also takes the leading blank of the first line: ` M a.txt` comes back as `M a.txt`.
 */
function git(cwd: string, ...args: readonly string[]): string {
  const identity = ['-c', 'user.name=Ann', '-c', 'user.email=ann@example.org'];
  return execFileSync('git', [...identity, ...args], { cwd, encoding: 'utf8' }).trim();
}

/**
 * Drives the sample plugin's panel by its labels. The buttons put their outcome into one status
 * named Copy, with the button's name in front, and `says` waits for it there; so one action has to
 * be answered before the next is pressed.
 */
class Copies {
  readonly page: Page;

  constructor(page: Page) {
    this.page = page;
  }

  async open(): Promise<this> {
    await this.page.getByRole('button', { name: 'Agents', exact: true }).first().click(PATIENT);
    await this.page.getByRole('button', { name: 'Open copy' }).waitFor(PATIENT);
    return this;
  }

  async fill(field: string, text: string): Promise<void> {
    await this.page.getByLabel(field, { exact: true }).fill(text);
  }

  async press(name: string): Promise<void> {
    await this.page.getByRole('button', { name, exact: true }).click(PATIENT);
  }

  async says(text: string): Promise<void> {
    await expect
      .poll(() => this.page.getByRole('status', { name: 'Copy', exact: true }).textContent(), PATIENT)
      .toContain(text);
  }

  /**
   * Returns once the command has started, not when it has ended. Callers need a sign of their own
   * for the end, such as a file that the command writes last.
   */
  async run(command: string): Promise<void> {
    await this.fill('Command', command);
    await this.press('Run in copy');
    await this.says('Run in copy: started');
  }
}

test('an agent works in a copy, and its reviewed changes reach the project', { timeout: 300_000 }, async () => {
  const folder = makeProject({ 'a.txt': 'one\n', 'b.txt': 'b\n' });
  git(folder, 'init', '--quiet');
  git(folder, 'add', '--all');
  git(folder, 'commit', '--quiet', '--message', 'First');
  // The commit in the copy is made by the application, which doesn't get the `-c` options of `git`
  // above. It finds an identity in this home.
  const home = makeFolder({ '.gitconfig': '[user]\nname = Ann\nemail = ann@example.org\n' });
  const { folder: sample } = await bundleAgentPlugin(makeFolder());
  await using application = await startApplication({ folder, home, builtinPackages: [sample] });
  const copies = await new Copies(application.page).open();
  await copies.fill('Base commit', git(folder, 'rev-parse', 'HEAD'));
  await copies.press('Open copy');
  await copies.says('Open copy: ready');

  // It lies outside the copy, so it doesn't turn up among the changes to review. Since `pwd` comes
  // last in the command, its text also tells that the three changes before it are done.
  const done = join(home, 'done');
  await copies.run(`echo two > a.txt; echo new > new.txt; rm b.txt; pwd > ${done}`);
  await expect.poll(() => existsSync(done) && readFileSync(done, 'utf8'), PATIENT).toContain('agent-workspaces');
  // Empty output means that no tracked file differs and no new one has appeared: the command
  // touched the copy alone.
  expect(git(folder, 'status', '--porcelain')).toBe('');
  await copies.press('Scan');
  await copies.says('awaiting-review, replace a.txt, delete b.txt, create new.txt');

  // A commit leaves the person's files, index and branch alone.
  await copies.fill('Branch', 'agent/work');
  await copies.press('Commit');
  await expect.poll(() => git(folder, 'branch', '--list', 'agent/work'), PATIENT).toContain('agent/work');
  expect(git(folder, 'show', 'agent/work:new.txt')).toBe('new');
  expect(git(folder, 'status', '--porcelain')).toBe('');
  await copies.says('Commit: ');

  // Another window of the application's life finds the copy again.
  await application.kill();
  await application.start();
  // The page of the killed application is gone, so the panel has to be opened on the new one.
  const again = await new Copies(application.page).open();
  await again.press('Find copy');
  await again.says('Find copy: awaiting-review');
  await again.press('Apply');
  await application.answer('Cancel');
  // Declining leaves the copy open, which is why Apply can be pressed again below.
  await again.says('workspace_review_declined');
  writeFileSync(join(folder, 'a.txt'), 'saved by the person\n');
  await again.press('Apply');
  await application.answer('Apply');
  // The project's file is now neither the `one` that the copy began with nor the `two` that it
  // ends with. Applying would overwrite the person's text, so it is refused even though they
  // agreed.
  await again.says('workspace_input_stale');
  writeFileSync(join(folder, 'a.txt'), 'one\n');
  // With the text that the copy started from back in place, another scan makes the changes ready
  // for review again.
  await again.press('Scan');
  await again.says('Scan: awaiting-review');
  await again.press('Apply');
  await application.answer('Apply');
  await again.says('Apply: closed, applied');
  expect(readFileSync(join(folder, 'a.txt'), 'utf8')).toBe('two\n');
  // `git` has already trimmed the first line but not the others, so ` D b.txt` still has its
  // blank. Trimming each makes them alike. The changes arrive unstaged and uncommitted.
  expect(
    git(folder, 'status', '--porcelain')
      .split('\n')
      .map((line) => line.trim()),
  ).toEqual(['M a.txt', 'D b.txt', '?? new.txt']);
});
