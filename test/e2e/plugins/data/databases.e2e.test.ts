import { execFileSync } from 'node:child_process';
import { readFileSync, readlinkSync, realpathSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeProject } from '../../../driver/fixture.ts';
import { commandLine, parentOf, processesWith } from '../../../driver/processes.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';
import { program } from '../../../program.ts';

const patience = { timeout: 90_000 };

function folderOf(processId: number): string | null {
  try {
    return readlinkSync(`/proc/${processId}/cwd`);
  } catch {
    return null;
  }
}

test(
  'a plugin fills a database and sums it in the selected Python; both end with the page',
  { timeout: 240_000 },
  async () => {
    program('ipykernel');
    const [python, folder] = [program('systemPython'), makeProject({ 'main.py': '' })];
    execFileSync(python, ['-m', 'venv', '--without-pip', '--system-site-packages', join(folder, '.venv')]);
    symlinkSync(makeProject(), join(folder, 'outside'));
    const sample = await bundleSamplePlugin('ledger', makeProject());
    await using application = await startApplication({ folder, builtinPackages: [sample.folder] });
    const { page } = application;
    await page.locator('#statusbar').getByText('Toolchains ▾').click(patience);
    await page.getByRole('option', { name: /Python/ }).click();
    await page.getByPlaceholder('Choose a toolchain').waitFor(patience);
    await page.getByRole('option').filter({ hasText: '.venv' }).first().click();
    await new Editing(application).run('Sample: Sum the ledger');

    await expect
      .poll(() => JSON.parse(readFileSync(join(folder, 'report.json'), 'utf8')), patience)
      .toEqual({ sum: '42', outside: 'root_escape', remote: 'plugin_principal_denied' });
    const kernels = processesWith('ipykernel_launcher').filter((pid) => folderOf(pid) === realpathSync(folder));
    const running = [...kernels, ...kernels.map((pid) => parentOf(pid)!)];
    expect(running).toHaveLength(2);
    await page.evaluate('void setTimeout(() => location.reload())');
    await expect.poll(() => running.map(commandLine).join(''), patience).toBe('');
  },
);
