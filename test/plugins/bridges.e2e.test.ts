/*
 * Runs one sample plugin through the whole application, from a git folder prepared here to the
 * process it leaves behind. Most steps run a command and then read the JSON report that the plugin
 * writes into the .git folder, and compare it with what the window shows. The steps share one
 * application and build on each other: the terminal is closed before it is shown again, and the
 * sidecar's process id from the connection is needed at the end. Switching the plugin off comes
 * last, since it must take the process and the colours with it.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { isProcessAlive } from '#core/main/platform/process/process-alive.ts';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeFolder } from '../driver/fixture.ts';
import { switchPlugin } from '../driver/plugins.ts';
import { bundleSamplePlugin } from './bundle.ts';
import { HANDSHAKE, PROCESSES_FILES, PROCESSES_MANIFEST } from './processes/package.ts';
import { PATIENT } from './processes/waiting.ts';
import { program } from '../program.ts';

const { nativeOperations } = PROCESSES_MANIFEST;
/**
 * An operation that only prints the version of git; its output is looked for in a terminal further
 * down.
 */
const version = {
  id: 'version',
  tool: 'git',
  kind: 'pty',
  effect: 'read',
  cwd: 'none',
  argv: [{ literal: 'version' }],
};
/**
 * Copied at both levels, so the shared manifest keeps its own list of operations.
 */
const MANIFEST = {
  ...PROCESSES_MANIFEST,
  nativeOperations: { ...nativeOperations, operations: [...nativeOperations.operations, version] },
};

/** One red page with a word on it. A reader finds the objects also without their table. */
const PDF = `%PDF-1.4
1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 120 80] /Contents 4 0 R /Resources <</Font <</F 5 0 R>>>>>> endobj
4 0 obj <</Length 62>> stream
1 0 0 rg 0 0 120 80 re f 0 g BT /F 12 Tf 20 20 Td (Tide) Tj ET
endstream endobj
5 0 obj <</Type /Font /Subtype /Type1 /BaseFont /Helvetica>> endobj
trailer <</Root 1 0 R>>
%%EOF`;

test('a plugin colours the explorer from git, runs tools, launches terminals, gives its sidecar a typed secret and draws a PDF page', async () => {
  const folder = makeFolder({ 'kept.txt': '', 'changed.txt': '' });
  // Splits at every space, so no single argument may contain one.
  const git = (line: string) => execFileSync(program('git'), line.split(' '), { cwd: folder });
  git('init -q');
  git('add .');
  // The identity is given for this commit alone, as the machine may have none configured.
  git('-c user.name=Tester -c user.email=tester@example.test commit -qm first');
  git('remote add origin https://example.test/notes.git');
  // Changed after the commit, so git sees one modified and one untracked file. By default git
  // escapes a name like the second in its output, and the explorer must still find it.
  writeFileSync(join(folder, 'changed.txt'), 'changed');
  writeFileSync(join(folder, 'новый.txt'), '');
  // Files inside .git do not appear in the status, so neither these nor the reports disturb the
  // colours.
  writeFileSync(join(folder, '.git/handshake'), JSON.stringify(HANDSHAKE));
  writeFileSync(join(folder, '.git/page.pdf'), PDF);
  const sample = await bundleSamplePlugin('bridges', makeFolder({}), MANIFEST as Partial<PluginManifest>);
  // The programs and files that the manifest refers to must lie in the package before the
  // application starts.
  cpSync(makeFolder(PROCESSES_FILES), sample.folder, { recursive: true });
  await using application = await startApplication({ folder, builtinPackages: [sample.folder] });
  const { page } = application;
  const editing = new Editing(application);
  // Waits for the file, because a command returns before its work is done. Every step has a name
  // of its own, so an earlier report is not mistaken for a new one.
  const report = async (name: string): Promise<Record<string, unknown>> => {
    const file = join(folder, `.git/${name}.json`);
    await expect.poll(() => existsSync(file), { timeout: 60_000 }).toBe(true);
    return JSON.parse(readFileSync(file, 'utf8'));
  };
  const coloured = (mark: string) => page.locator(`.tree-row.git-${mark} .tree-name`).allTextContents();

  await editing.run('Sample: Show git status');
  expect(await report('status')).toEqual({
    shown: [false, true],
    remote: 'https://example.test/notes.git',
    problems: [],
  });
  // The untracked file is expected among the added ones.
  await expect
    .poll(() => Promise.all([coloured('modified'), coloured('added')]))
    .toEqual([['changed.txt'], ['новый.txt']]);

  await editing.run('Sample: Run tools');
  expect(await report('run')).toEqual({
    slept: -1,
    catEnded: 0,
    heard: 'purr',
    status: expect.stringContaining('changed.txt'),
    written: 'a line',
    hasGit: true,
  });

  await editing.run('Sample: Connect');
  const field = page.locator('.app-modal input[type=password]');
  // The secret is typed into the window and never passes through the test's files. The report has
  // it backwards, "emases nepo", which shows that it arrived whole.
  await field.fill('open sesame');
  await field.press('Enter');
  const connected = await report('connect');
  expect(connected).toEqual({
    isReady: true,
    draft: 'prompt-1',
    pid: expect.any(Number),
    backwards: 'emases nepo',
    unasked: expect.stringMatching(/consent_required|action_context/),
  });

  await editing.run('Sample: Launch a terminal');
  // The first launch opens its terminal; the second must be refused with one of the two codes.
  expect(await report('terminal')).toEqual({
    revealed: true,
    second: expect.stringMatching(/consent_required|action_context/),
  });
  const job = page.locator('.terminal-tab').getByText('job-42');
  await job.waitFor();
  // Closes the tab only, to see that the job's output is there again when the terminal is shown.
  await editing.tab('Sample job').getByTitle('Close').click();
  await editing.tab('Sample job').waitFor({ state: 'detached' });
  await editing.run('Sample: Show the terminal');
  expect(await report('reveal')).toBe(true);
  await job.waitFor();

  await editing.run('Sample: Type a line');
  expect(await report('line')).toBeNull();
  await page.locator('.terminal-tab').getByText('line-42').waitFor();
  // Starts the operation added to the manifest above, whose output begins with "git version".
  await editing.run('Sample: Launch an operation');
  expect(await report('operation')).toBeNull();
  await page.locator('.terminal-tab').getByText('git version').waitFor();

  await page.locator('[data-panel-key="bridges:page"]').click();
  // The canvas directly followed by the paragraph that repeats the text of the page.
  const canvas = page.locator('canvas:has(+ p)');
  // Waits for the word first, since the pixel below is read just once.
  await expect.poll(() => page.locator('canvas + p').textContent(), PATIENT).toBe('Tide');
  type Canvas = { getContext(kind: '2d'): { getImageData(...area: number[]): { data: Iterable<number> } } };
  const corner = await canvas.evaluate((node) => [
    ...(node as unknown as Canvas).getContext('2d').getImageData(2, 2, 1, 1).data,
  ]);
  // The page fills its whole 120 by 80 box with red before writing, and the word starts 20 points
  // in, so a pixel near the corner is pure, opaque red.
  expect(corner).toEqual([255, 0, 0, 255]);

  // Checked first, or the poll below would also pass for a process that had died earlier.
  expect(isProcessAlive(connected['pid'] as number)).toBe(true);
  await switchPlugin(application, 'bridges', false);
  await expect.poll(() => isProcessAlive(connected['pid'] as number), PATIENT).toBe(false);
  await expect.poll(() => coloured('modified')).toEqual([]);
});
