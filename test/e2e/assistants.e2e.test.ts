/** What the workbench asks of agents, with the sample plugin that runs them and a scripted agent. */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeFolder, makeProject } from '../driver/fixture.ts';
import { bundleAgentPlugin } from '../plugins/agent/package.ts';

const PATIENT = { timeout: 60_000 };

/** A repository, since agents work in copies of one. */
function makeRepository(files: Readonly<Record<string, string>>): string {
  const folder = makeProject(files);
  const identity = ['-c', 'user.name=Ann', '-c', 'user.email=ann@example.org', '-c', 'core.autocrlf=false'];
  for (const args of [
    ['init', '-q'],
    ['add', '--all'],
    ['commit', '-q', '-m', 'First'],
  ]) {
    execFileSync('git', [...identity, ...args], { cwd: folder });
  }
  return folder;
}

test('an agent changes the selected text of a file, and the person applies it', { timeout: 300_000 }, async () => {
  const text = 'const a = 1;\r\nconst b = a;\r\n';
  const folder = makeRepository({
    'a.txt': text,
    'agent-script.json': JSON.stringify({
      'inline-chat': {
        report: {
          schema: 'ide.inline-chat@1',
          revision: '$request.origin.revision',
          explanation: 'It is two now.',
          replacement: 'const a = 2;',
        },
        files: { 'a.txt': text.replace('1', '2') },
      },
    }),
  });
  const { folder: sample } = await bundleAgentPlugin(makeFolder());
  await using application = await startApplication({ folder, builtinPackages: [sample] });
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('a.txt');
  const offer = async (): Promise<void> => {
    await page.keyboard.press('Control+Home');
    await page.keyboard.press('Shift+End');
    await page.getByText('const a = 1;').click({ button: 'right', position: { x: 20, y: 5 } });
    await page.getByRole('menuitem', { name: 'AI', exact: true }).hover({ timeout: 2000 });
  };
  await expect
    .poll(
      () =>
        offer().then(
          () => true,
          () => page.keyboard.press('Escape'),
        ),
      PATIENT,
    )
    .toBe(true);
  await page.getByRole('menuitem', { name: 'Ask about the selection' }).click();
  const chat = page.getByRole('region', { name: 'Ask about the selection' });
  await chat.getByRole('textbox').fill('Make it two');
  await page.keyboard.press('Enter');
  await chat.getByText('It is two now.').waitFor(PATIENT);
  await chat.getByRole('button', { name: 'Review the change' }).click();
  const review = page.getByRole('button', { name: 'Apply without verification' });
  await review.waitFor();
  expect(readFileSync(join(folder, 'a.txt'), 'utf8')).toBe(text);
  await review.click();
  await page.getByRole('dialog').getByRole('button', { name: 'Apply without verification' }).click();
  await editing.text.getByText('const a = 2;').waitFor(PATIENT);
  await page.keyboard.press('Control+s');
  await expect.poll(() => readFileSync(join(folder, 'a.txt'), 'utf8'), PATIENT).toBe(text.replace('1', '2'));
});
