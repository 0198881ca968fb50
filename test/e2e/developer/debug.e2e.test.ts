import { readFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../../driver/application.ts';
import { debugging } from '../../driver/debugging.ts';
import { makeProject } from '../../driver/fixture.ts';
import { parentOf } from '../../driver/processes.ts';
import { projectsInTurn } from '../../driver/projects.ts';
import { lacks, program } from '../../program.ts';

const TIDES = `function heightAt(hour: number) {
  const station = { id: 'brest', depth: 7 };
  let height = hour * 2;
  height += station.depth;
  height = Math.round(height);
  return height;
}
const level = heightAt(3);
process.stdout.write('level ' + level + '\\n');
`;

test.each([
  ['tides.js', TIDES.replace(': number', '')],
  ['tides.ts', TIDES],
])('F5 stops in %s without a launch file; variables, steps, hover, watch and console work', async (name, text) => {
  await using application = await startApplication({ folder: makeProject({ [name]: text }) });
  const { page, editing, panel, output, line, breakAt, stoppedAt, variable, evaluate } = debugging(application);
  await editing.open(name);
  await breakAt('height += station');
  await page.keyboard.press('F5');
  await stoppedAt('height += station');
  await page.locator('.cm-breakpoint-on').waitFor();
  await panel.locator('.debug-frame-row.current', { hasText: `${name}:4` }).waitFor();
  await variable('height').getByText('6').waitFor();
  await variable('station').click();
  await variable('id').getByText("'brest'").waitFor();
  await panel.getByRole('textbox', { name: 'Expression to watch' }).fill('height * 10');
  await page.keyboard.press('Enter');
  await panel.locator('.debug-watch').getByText('60').waitFor();
  await page.locator('#bottompanel-tab-running').click();
  await page.locator('.running-row', { hasText: name }).getByText('Paused').waitFor();
  await page.locator('#bottompanel-tab-debug-console').click();

  await page.keyboard.press('F10');
  await stoppedAt('Math.round');
  await variable('height').getByText('13').waitFor();
  await variable('id').waitFor();
  await panel.locator('.debug-watch').getByText('130').waitFor();
  await line('Math.round').locator('.cm-debug-value.changed').getByText('height = 13').waitFor();

  await evaluate('nope');
  await output.getByText('ReferenceError: nope is not defined').waitFor();
  await variable('height').locator('.debug-value').dblclick();
  await page.keyboard.type('40');
  await page.keyboard.press('Enter');
  await panel.locator('.debug-watch').getByText('400').waitFor();
  await line('Math.round').getByText('height = 40').waitFor();
  await variable('height').getByText('40').waitFor();
  await evaluate('station');
  await output.getByText('Expand result').click();
  await output.getByText('depth: 7', { exact: true }).waitFor();
  await line('height += station').getByText('depth', { exact: true }).hover();
  await page.locator('.cm-debug-hover-value').getByText('7', { exact: true }).waitFor();
  await application.takePicture(`debug-${name}`);

  await page.keyboard.press('Shift+F11');
  await editing.text.locator('.cm-debug-line', { hasText: 'level' }).waitFor();
  await page.keyboard.press('F5');
  await panel.getByRole('status').getByText(`${name} has ended`).waitFor();
  await output.getByText('level 40').waitFor();
  expect(await page.locator('.cm-debug-line, .cm-debug-values').count()).toBe(0);
});

const openProject = projectsInTurn((folder) => {
  const python = lacks('systemPython') ? [] : [dirname(program('systemPython'))];
  const PATH = [...python, process.env['PATH']].join(delimiter);
  return startApplication({ folder, environment: { PATH }, settings: { languageServers: [] } });
});

test('a condition outlives the application; a launch file from the template stops there and at an exception', async () => {
  const main =
    'for (let hour = 0; hour < 9; hour++) {\n  globalThis.last = hour;\n}\nthrow new RangeError("no water");\n';
  const { application, folder } = await openProject({ 'main.js': main });
  {
    const { page, editing } = debugging(application);
    await editing.open('main.js');
    await page.locator('.cm-breakpoint-gutter > .cm-gutterElement').nth(1).click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Add conditional breakpoint' }).click();
    await page.getByRole('textbox', { name: 'Condition' }).fill('hour === 5');
    await application.takePicture('debug-condition');
    await page.keyboard.press('Enter');
    await page.locator('.cm-breakpoint-on').waitFor();
    await page.keyboard.press('Control+Shift+D');
    await page.getByRole('button', { name: 'Create a launch file' }).waitFor();
    await application.takePicture('debug-ready');
    await page.getByRole('button', { name: 'Create a launch file' }).click();
    await page.getByRole('option', { name: 'Node.js' }).click();
    await editing.tab('launch.json').waitFor();
    expect(readFileSync(join(folder, '.vscode/launch.json'), 'utf8')).toContain('"program": "${file}"');
  }
  await application.person.close((await application.person.windows())[0] as string);
  await application.ended();
  await application.kill();
  await application.start();

  const { page, editing, output, stoppedAt, variable, evaluate } = debugging(application);
  await editing.open('main.js');
  await page.keyboard.press('F5');
  await stoppedAt('globalThis.last');
  await variable('hour').getByText('5').waitFor();
  await page.getByRole('tab', { name: 'Debug', exact: true }).click();
  const panel = page.locator('.debug-panel:not(.compact)');
  await panel.getByRole('checkbox', { name: 'Uncaught Exceptions' }).click();
  await expect.poll(() => page.getByRole('checkbox', { name: 'Uncaught Exceptions', checked: true }).count()).toBe(2);
  await panel.getByRole('button', { name: 'Continue' }).click();
  await page.locator('.cm-debug-exception', { hasText: 'no water' }).waitFor();
  await panel.locator('.debug-content').evaluate((content) => content.scrollTo(0, 0));
  await application.takePicture('debug-exception');

  await page.keyboard.press('Control+Shift+F5');
  await stoppedAt('globalThis.last');
  await page.getByRole('tab', { name: 'Debug console' }).click();
  await evaluate('"process " + process.pid');
  const processId = Number(/\d+/.exec(await output.getByText(/^'process \d+'$/).innerText())?.[0]);
  expect(parentOf(processId)).toBeDefined();
  await page.keyboard.press('Shift+F5');
  await output.getByText('has ended').waitFor();
  await expect.poll(() => parentOf(processId)).toBeUndefined();
});

test.skipIf(lacks('debugpy', 'systemPython'))(
  'a compound builds first, stops in Node and in Python, and ends as one',
  async () => {
    const launch = {
      configurations: [
        { name: 'Server', type: 'node', request: 'launch', program: '${workspaceFolder}/server.js' },
        { name: 'Job', type: 'python', request: 'launch', program: '${workspaceFolder}/job.py' },
      ],
      compounds: [{ name: 'Both', configurations: ['Server', 'Job'], stopAll: true, preLaunchTask: 'build' }],
    };
    const build = { label: 'build', type: 'process', command: process.execPath, args: ['build.js'] };
    const { application } = await openProject({
      '.vscode/launch.json': JSON.stringify(launch),
      '.vscode/tasks.json': JSON.stringify({ version: '2.0.0', tasks: [build] }),
      'build.js': "require('node:fs').writeFileSync('built.json', '42');\n",
      'server.js': "const built = require('./built.json');\nconsole.log(built);\n",
      'job.py': 'depth = 7\nprint(depth)\n',
    });
    const { page, editing, panel, breakAt, stoppedAt, variable } = debugging(application);
    await editing.open('job.py');
    await breakAt('print(depth)');
    await editing.open('server.js');
    await breakAt('console.log');
    await page.keyboard.press('F5');
    await page.getByRole('option', { name: 'Both' }).click();

    const sessions = panel.getByRole('combobox', { name: 'Debug session' });
    await sessions.selectOption({ label: 'Job · Stopped' });
    await stoppedAt('print(depth)');
    await variable('depth').first().getByText('7').waitFor();
    await application.takePicture('debug-compound');
    await sessions.selectOption({ label: 'Server · Stopped' });
    await stoppedAt('console.log');
    await variable('built').getByText('42').waitFor();
    expect(await panel.getByText('not verified').count()).toBe(0);
    await page.keyboard.press('Shift+F5');
    await panel.getByRole('status').getByText('has ended').waitFor();
  },
);
