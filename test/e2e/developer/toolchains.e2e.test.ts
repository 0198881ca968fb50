/*
 * Runs the application on a project with three Python environments and follows one choice of
 * toolchain through the places that depend on it. Two are real venvs made with the system Python,
 * while the third is a shell script posing as an interpreter. The chosen one must show in the
 * editor's diagnostics, in a new terminal and, after a kill and restart, in the picker. Results
 * from the shell come back through files in the project folder, which are polled.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, readFileSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type Application, startApplication } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { makeProject } from '../../driver/fixture.ts';
import { program } from '../../program.ts';

/**
 * A missing file reads as empty text, so a poll can start before the shell has written it.
 */
const read = (folder: string, name: string): string =>
  existsSync(join(folder, name)) ? readFileSync(join(folder, name), 'utf8') : '';

async function openPythonPicker({ page }: Application): Promise<void> {
  await page.locator('#statusbar').getByText('Toolchains ▾').click();
  await page.getByRole('option', { name: /Python/ }).click();
  await page.getByPlaceholder('Choose a toolchain').waitFor();
}

/**
 * Takes the last terminal input on the page as the new one. It waits for `attached` because xterm
 * keeps this textarea out of sight, and the trailing newline submits the line.
 */
async function runInNewTerminal(application: Application, line: string): Promise<void> {
  await new Editing(application).run('New terminal');
  const input = application.page.locator('.xterm-helper-textarea').last();
  await input.waitFor({ state: 'attached' });
  await input.focus();
  await application.page.keyboard.type(`${line}\n`);
}

test('a venv is selected in the status bar, serves terminals and the Python server, and is back after a restart', async () => {
  // The expected prefixes below are built from this path, so symlinks in it are resolved first.
  const folder = realpathSync(
    makeProject({
      'main.py': 'import only_in_b\nimport nowhere\nprint(only_in_b, nowhere)\n',
      'cloned/.venv/bin/python': '#!/bin/sh\ntouch "$0.ran"\necho Python 3.12.0\n',
      'cloned/.venv/pyvenv.cfg': 'version = 3.12.0\n',
    }),
  );
  // Being executable, the script would leave `python.ran` beside itself if anything started it;
  // the last assertion looks for that file.
  chmodSync(join(folder, 'cloned/.venv/bin/python'), 0o755);
  for (const name of ['a', 'b'])
    execFileSync(program('systemPython'), ['-m', 'venv', '--without-pip', join(folder, name, '.venv')]);
  // Opening for writing creates an empty module, which is enough for the import to resolve, and
  // running b's own interpreter puts it in b's site-packages.
  const addModule = 'import site; open(site.getsitepackages()[0] + "/only_in_b.py", "w")';
  execFileSync(join(folder, 'b/.venv/bin/python'), ['-c', addModule]);

  await using application = await startApplication({ folder });
  const { page } = application;
  await new Editing(application).open('main.py');
  const underlined = () => page.locator('.cm-line:has(.cm-lsp-diagnostic)').allTextContents();
  await expect.poll(underlined).toEqual(['import only_in_b', 'import nowhere']);

  await openPythonPicker(application);
  await page.getByRole('option', { name: /Python 3\.12\.0 \(cloned\/\.venv\)/ }).waitFor();
  await application.takePicture('toolchain-picker');
  await page.getByRole('option', { name: /b\/\.venv/ }).click();
  // `nowhere` must stay underlined: an empty list could also mean that diagnostics had stopped.
  await expect.poll(underlined).toEqual(['import nowhere']);
  await runInNewTerminal(application, 'python -c "import sys; print(sys.prefix)" > prefix.txt');
  await expect.poll(() => read(folder, 'prefix.txt')).toBe(`${folder}/b/.venv\n`);

  await application.kill();
  await application.start();
  // Nothing is selected again after the restart, so the variable has to come from the stored
  // choice.
  await runInNewTerminal(application, 'echo $VIRTUAL_ENV > again.txt');
  await expect.poll(() => read(folder, 'again.txt')).toBe(`${folder}/b/.venv\n`);
  await openPythonPicker(application);
  await application.page.getByRole('option', { name: /✓.*b\/\.venv/ }).waitFor();
  await application.page.getByRole('option', { name: 'Clear the selection' }).click();
  await application.page.locator('#statusbar [title*="Python: not selected"]').waitFor();
  expect(existsSync(join(folder, 'cloned/.venv/bin/python.ran'))).toBe(false);
});
