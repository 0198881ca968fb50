/** A sample plugin in the whole application: listed by the host, started by its command, run in a container. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeProject } from '../driver/fixture.ts';
import { bundleSamplePlugin } from './bundle.ts';

test('a command from the palette starts its plugin and runs; one that throws says so; the window closes', async () => {
  const packages = mkdtempSync(join(tmpdir(), 'vorn-samples-'));
  onTestFinished(() => rmSync(packages, { recursive: true }));
  const sample = await bundleSamplePlugin('commands', packages);
  await using application = await startApplication({
    folder: makeProject({ 'a.txt': 'one\n' }),
    builtinPackages: [sample.folder],
  });
  const { page } = application;
  const editing = new Editing(application);
  const notice = (text: string) => page.locator('.status-notice', { hasText: text }).waitFor();
  await page.getByRole('treeitem', { name: 'a.txt' }).waitFor();

  await editing.run('Sample: Greet');
  await notice('Commands: Hello from the sample');
  await editing.run('Sample: Sum in a compute worker');
  await editing.run('Sample: Fail');
  await notice('The sample fails on purpose');

  await application.person.close((await application.person.windows())[0] as string);
  expect(await application.ended()).toBe(0);
});
