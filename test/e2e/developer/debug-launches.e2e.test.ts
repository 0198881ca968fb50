import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, realpathSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startApplication } from '../../driver/application.ts';
import { debugging } from '../../driver/debugging.ts';
import { makeProject } from '../../driver/fixture.ts';
import { parentOf, processesWith } from '../../driver/processes.ts';
import { lacks } from '../../program.ts';

const TICKS = 'setInterval(() => {\n  const answer = 42;\n  globalThis.last = answer;\n}, 50);\n';
const COMPILER = join(import.meta.dirname, '../../../node_modules/.bin/tsc');

const launchFile = (configuration: object) => ({
  '.vscode/launch.json': JSON.stringify({ configurations: [{ name: 'App', type: 'node', ...configuration }] }),
});

test('a build with errors asks first; once mended, the stop is in the source and the dotenv file holds', async () => {
  const source = (value: string) =>
    `declare var process: any;\nconst depth: number = ${value};\nconst word = process.env.WORD + depth;\nprocess.title = word;\n`;
  const build = { label: 'build', type: 'process', command: COMPILER, problemMatcher: '$tsc' };
  const folder = makeProject({
    ...launchFile({
      request: 'launch',
      program: '${workspaceFolder}/dist/a.js',
      envFile: '${workspaceFolder}/.env',
      preLaunchTask: 'build',
    }),
    '.vscode/tasks.json': JSON.stringify({ version: '2.0.0', tasks: [build] }),
    'tsconfig.json': JSON.stringify({ compilerOptions: { sourceMap: true, rootDir: 'src', outDir: 'dist' } }),
    'src/a.ts': source('"deep"'),
    '.env': 'WORD=fathoms',
  });
  await using application = await startApplication({ folder });
  const { page, editing, line, breakAt, stoppedAt, variable } = debugging(application);
  await editing.open('a.ts');
  await breakAt('process.title');
  await page.keyboard.press('F5');
  await page.getByRole('button', { name: 'Show errors' }).click();
  await page.locator('.problems-message', { hasText: 'is not assignable' }).first().waitFor();

  writeFileSync(join(folder, 'src/a.ts'), source('7'));
  await editing.tab('a.ts').click();
  await line('number = 7').click();
  await page.keyboard.press('F5');
  await stoppedAt('process.title');
  await editing.tab('a.ts').and(page.locator('[aria-selected=true]')).waitFor();
  await variable('word').getByText('fathoms7').waitFor();
});

test.skipIf(lacks('npm'))('a breakpoint hits in the child of npm, and Stop leaves no process', async () => {
  const folder = makeProject({
    ...launchFile({ request: 'launch', runtimeExecutable: 'npm', runtimeArgs: ['run', 'dev'] }),
    'ticks.js': TICKS,
  });
  const script = join(realpathSync(folder), 'ticks.js');
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ scripts: { dev: `node ${script}` } }));
  await using application = await startApplication({ folder });
  const { page, editing, output, breakAt, stoppedAt } = debugging(application);
  await editing.open('ticks.js');
  await breakAt('globalThis.last');
  await page.keyboard.press('F5');
  await stoppedAt('globalThis.last');
  expect(processesWith(script)).not.toEqual([]);
  await page.keyboard.press('Shift+F5');
  await output.getByText('has ended').waitFor();
  await expect.poll(() => processesWith(script)).toEqual([]);
});

test.each(['port', 'process'])('an attach asks for its %s, and the program runs on after Stop', async (target) => {
  const folder = makeProject({
    ...launchFile({ request: 'attach', ...(target === 'process' && { processId: '${command:pickProcess}' }) }),
    'ticks.js': `${TICKS}process.stdin.on('data', () => require('node:fs').writeFileSync('alive', ''));\nconsole.log(require('node:inspector').url());\n`,
  });
  const running = spawn(process.execPath, [...(target === 'port' ? ['--inspect=0'] : []), 'ticks.js'], { cwd: folder });
  onTestFinished(() => void running.kill('SIGKILL'));
  const address = String(await once(running.stdout, 'data'));
  await using application = await startApplication({ folder });
  const { page, editing, output, breakAt, stoppedAt } = debugging(application);
  await editing.open('ticks.js');
  await breakAt('globalThis.last');
  await page.keyboard.press('F5');
  if (target === 'port') {
    await expect.poll(() => page.locator('input:focus').inputValue()).toBe('9229');
    await page.locator('input:focus').fill(new URL(address).port);
    await page.keyboard.press('Enter');
  } else {
    await page.getByPlaceholder('Choose the process to attach to').waitFor();
    await page.keyboard.type(String(running.pid));
    await page.getByRole('option', { name: new RegExp(`PID ${running.pid}\\b`) }).click();
  }
  await stoppedAt('globalThis.last');
  await page.keyboard.press('Shift+F5');
  await output.getByText('has ended').waitFor();
  running.stdin.write('\n');
  await expect.poll(() => existsSync(join(folder, 'alive'))).toBe(true);
  expect(parentOf(running.pid!)).toBe(process.pid);
});
