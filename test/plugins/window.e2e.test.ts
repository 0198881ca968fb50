/** What plugins declare and do in the window's frame, in its editors and with tools, in the whole application. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PluginContainerCapacityReport } from '#contracts/plugin-api/workers/container-reports.ts';
import { isProcessAlive } from '#core/main/platform/process/process-alive.ts';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeFolder, makeProject } from '../driver/fixture.ts';
import { switchPlugin } from '../driver/plugins.ts';
import { projectsInTurn } from '../driver/projects.ts';
import { program } from '../program.ts';
import { BRIDGED, bundleBridges, prepareBridged } from './bridges/package.ts';
import { bundleSamplePlugin } from './bundle.ts';
import { PATIENT } from './processes/waiting.ts';

/**
 * Evaluated as text in the page, so it can use nothing from this module. The event goes to
 * whatever element has focus, so the editor must be focused first. The file holds the four
 * characters ".PNG", which is the 4 in the expected "Pasted image/png 4".
 */
const PASTE_IMAGE = `{
  const clipboardData = new DataTransfer();
  clipboardData.items.add(new File(['.PNG'], 'shot.png', { type: 'image/png' }));
  document.activeElement.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
}`;

/** Ships the samples "chrome", "editor" and "bridges"; "commands" is installed, and off. */
const openProject = projectsInTurn(async (project) => {
  const bundled = (name: string, changes?: Parameters<typeof bundleSamplePlugin>[2]) =>
    bundleSamplePlugin(name, makeFolder(), changes);
  // The sample is bundled twice: once to read the activation events in its manifest, then again
  // with 'onStartup' added to them. Spreading the list keeps the sample's own events beside the
  // new one.
  const { activationEvents = [] } = (await bundled('commands')).manifest;
  const [chrome, editor, bridges, commands] = await Promise.all([
    bundled('chrome'),
    bundled('editor'),
    bundleBridges(makeFolder()),
    bundled('commands', { activationEvents: [...activationEvents, 'onStartup'] }),
  ]);
  // SHELL is set to bash so that the terminals don't depend on the shell of whoever runs the
  // tests.
  return startApplication({
    folder: project,
    builtinPackages: [chrome.folder, editor.folder, bridges.folder],
    installedPackages: [commands.folder],
    environment: { SHELL: program('bash') },
  });
});

/**
 * `says` waits until a status item of a plugin contains the text, so it serves as both assertion
 * and synchronisation. It matches a part of the text: "Counted 1" would also be found in "Counted
 * 10". Two matching items at once make the wait fail, since the locator is strict.
 */
async function begin(...project: Parameters<typeof openProject>) {
  const { application, folder } = await openProject(...project);
  const { page } = application;
  const says = (text: string) => page.locator('#status-plugins .status-item', { hasText: text }).waitFor();
  return { application, page, folder, says, editing: new Editing(application) };
}

test('a plugin that a file in the project starts draws into editors, answers them and changes their text', async () => {
  const window = await begin({ 'deep/a.notes': 'one two\ntwo\n', 'b.txt': '' });
  const { page, editing, folder, says } = window;
  // Reads what the editor shows, line by line, and not the file on disk, which differs until a
  // save.
  const lines = () => editing.text.locator('.cm-line').allTextContents();
  await says('Editor sample runs');
  await editing.open('a.notes');
  await says('Mirror: one two');

  await page.locator('.cm-plugin-gutter').getByText('◆').last().click();
  await says('Gutter click 2');
  // The angle brackets are looked for literally. Had the label been parsed as markup, its visible
  // text would be just "tag" and nothing would match.
  await editing.text.getByText('<i>tag</i>').click();
  await says('Label kept 7');
  // Keys go to the focused element, so the text takes focus again after work elsewhere. The same
  // step comes back after commands for this reason.
  await editing.text.focus();
  await page.keyboard.press('Alt+m');
  await says('Gutter key 1');
  await editing.text.hover({ position: { x: 14, y: 12 } });
  await page.locator('.cm-tooltip-plugin-hover', { hasText: 'A number' }).waitFor();
  await editing.run('Problems');
  await page.getByText('Two is too many').waitFor();

  await editing.text.focus();
  await page.keyboard.press('Control+End');
  await page.keyboard.type('z');
  await page.getByRole('option', { name: 'zebra' }).click();
  // By now the text is "one two", "two" and the accepted completion "zebra()". The command turns
  // "one" into "ONE", a line break and "1", which makes four lines of three.
  await editing.run('Sample: Replace');
  await expect.poll(lines).toEqual(['ONE', '1 two', 'two', 'zebra()']);
  await editing.text.focus();
  // One undo has to take back the whole replacement while the completion stays. The caret must
  // also be between the brackets again, as the "!" typed next lands there and gives "zebra(!)".
  await page.keyboard.press('Control+z');
  await page.keyboard.type('!');
  await expect.poll(lines).toEqual(['one two', 'two', 'zebra(!)']);
  // Selects from the caret back to the start of the line, "zebra(!", so the next command has a
  // selection and the first two lines must stay in lower case.
  await page.keyboard.press('Shift+Home');
  await says('|20');
  await editing.run('Sample: Shout');
  await expect.poll(lines).toEqual(['one two', 'two', 'ZEBRA(!)']);

  // The first attempt has to be turned down, because the tab holds text that isn't on disk yet.
  // After the save the same command goes through.
  await editing.run('Sample: Write');
  await says('a.notes has unsaved changes');
  await editing.text.focus();
  await page.keyboard.press('Control+s');
  const onDisk = () => readFileSync(join(folder, 'deep/a.notes'), 'utf8');
  // The save finishes some time after the key press. Without this wait the second write could
  // still meet unsaved changes.
  await expect.poll(onDisk).toContain('ZEBRA');
  await editing.run('Sample: Write');
  await says('Write done');
  // Both are read once, without polling: when "Write done" appears, the disk and the editor must
  // already agree. The final line break of "written\n" shows as an empty second line.
  expect([onDisk(), await lines()]).toEqual(['written\n', ['written', '']]);

  await editing.run('Sample: Suggest inline');
  await says('Inline');
  await editing.text.focus();
  // The caret goes to the empty last line, so "z" starts a word there. The plugin's text offers
  // the remaining "ebra", and Tab accepts it; the bar in "zebra(|)" is an ordinary character of
  // the inserted text.
  await page.keyboard.press('Control+End');
  await page.keyboard.type('z');
  await page.locator('.cm-inline-completion', { hasText: 'ebra' }).waitFor();
  await page.keyboard.press('Tab');
  await expect.poll(lines).toEqual(['written', 'zebra(|)']);

  await page.evaluate(PASTE_IMAGE);
  await says('Pasted image/png 4');
  // a.notes is open already and b.txt is not, hence "Opened 1, kept 1". The command goes on only
  // after the person has agreed in the dialog.
  await editing.run('Sample: Restore tabs');
  await page.locator('.app-modal').getByRole('button', { name: 'Keep them open' }).click();
  await says('Opened 1, kept 1, sealed string');
  await Promise.all([editing.tab('a.notes').waitFor(), editing.tab('b.txt').waitFor()]);
});

/**
 * The final line break leaves an empty second line, where the test types its completion.
 */
const KITCHEN = { 'soup.recipe': 'boil water\n' };

/** The window with the plugin's declared chrome, before anything has started the plugin. */
async function chromeAtRest() {
  const window = await begin(KITCHEN);
  // Off comes first to stop a plugin that an earlier test left running, with its count; on then
  // brings back what it declares. The order matters, and each switch is awaited before the next.
  for (const isOn of [false, true]) await switchPlugin(window.application, 'sample.chrome', isOn);
  await window.says('<b>Not counted</b>');
  return window;
}

test('declared chrome is there before its plugin runs, and every piece runs the command once', async () => {
  const { page, editing, says } = await chromeAtRest();
  await page.locator('style[data-plugin="sample.chrome"]').waitFor({ state: 'attached' });
  // Pressed before the recipe is open, the shortcut must do nothing. The check for "Not counted"
  // further down would fail if it had run the command.
  await page.keyboard.press('Control+Alt+u');
  await editing.open('soup.recipe');
  await page.locator('#statusbar').getByText('Recipe', { exact: true }).waitFor();

  await page.keyboard.press('Control+End');
  await page.keyboard.type('ste');
  await page.getByRole('option', { name: 'step' }).click();
  await page.keyboard.type('hot');
  await page.keyboard.press('Tab');
  await page.keyboard.type('tea');
  // "hot" was typed first but stands last, so Tab moves through the fields in the snippet's own
  // order and not from left to right. textContent joins the lines without a break, which puts
  // "#{a}" right after "water".
  await expect.poll(() => editing.text.textContent()).toBe('boil water#{a} \\{ tea: hot!');
  await says('<b>Not counted</b>');

  // Returns a function, so the right click happens when its turn comes and not while the list is
  // built.
  const fromMenu = (target: ReturnType<typeof page.locator>) => async () => {
    await target.click({ button: 'right' });
    expect(await page.getByRole('menuitem', { name: 'Sample: Ask' }).count()).toBe(0);
    await page.getByRole('menuitem', { name: 'Sample: Count' }).click();
  };
  const ways = [
    () => page.keyboard.press('Control+Alt+u'),
    () => page.keyboard.press('Control+Alt+y'),
    () => editing.run('Sample: Count'),
    () => page.locator('#status-plugins').getByRole('button').click(),
    ...['toolbar', 'title bar', 'rail'].map((place) => () => page.getByLabel(`Count from the ${place}`).click()),
    fromMenu(editing.text),
    fromMenu(editing.tab('soup.recipe')),
    fromMenu(page.getByRole('treeitem', { name: 'soup.recipe' })),
  ];
  // There are ten ways, taken strictly in turn, so the last must show "Counted 10". The first
  // finds the plugin not yet running and still has to count once. A way that ran the command twice
  // would put the following numbers out of step.
  for (const [index, way] of ways.entries()) {
    await way();
    await says(`Counted ${index + 1}`);
  }

  await editing.run('Settings');
  await page.locator('select', { hasText: 'Moss' }).selectOption('sample-moss');
  // Reads the inline style of the root element, so an accent that came from a style sheet alone
  // would not satisfy it.
  await expect.poll(() => page.evaluate("document.documentElement.style.getPropertyValue('--accent')")).toBe('#4c9a52');
});

test('a plugin asks only when the person just acted, fills the bars and guards the close', async () => {
  const { application, page, editing } = await chromeAtRest();
  const dialog = page.locator('.app-modal');
  await editing.run('Sample: Ask');
  await dialog.getByText('Plum').click();
  await dialog.getByText('How many?').waitFor();
  // The question has to name the plugin that asks it.
  expect(await dialog.textContent()).toContain('Chrome');
  await page.keyboard.type('3');
  await page.keyboard.press('Enter');
  await dialog.getByRole('button', { name: 'Continue' }).click();
  // The notice gathers the results in order: the typed 3, the chosen plum, true for the
  // confirmation, and the code of a refusal.
  await page.locator('.status-notice', { hasText: '3 plum true consent_required' }).waitFor();

  await editing.run('Sample: Fill the bars');
  await page.locator('.titlebar-plugin-item.accent', { hasText: 'Deploy' }).click();
  await dialog.getByRole('button', { name: 'Continue' }).click();
  await page.locator('.titlebar-plugin-item', { hasText: 'Deployed' }).waitFor();

  // This call has to return while the question about closing is still open, since the answer is
  // given in the steps after it. "Stay" keeps the window for the tests that follow.
  await application.person.close((await application.person.windows())[0] as string);
  await page.getByText('Chrome: still deploying').waitFor();
  await dialog.getByRole('button', { name: 'Stay' }).click();
  // Otherwise it would guard the next project too.
  await switchPlugin(application, 'sample.chrome', false);
});

test('a terminal starts the plugin that declares an advisor, and a "#" line gets its answer', async () => {
  const { page, editing, says } = await chromeAtRest();
  await editing.run('New terminal');
  // Waits for a prompt; keys typed before the shell is ready could be lost.
  await page.locator('.xterm-rows', { hasText: /[$#]/ }).waitFor();
  await page.keyboard.type('false\n');
  // "Counted 0" in place of "Not counted" shows that the plugin has started although nobody ran
  // its command. The "#" line is typed only after that.
  await says('Counted 0');
  await page.keyboard.type('# list files\n');
  await page.getByText('The sample heard: list files').waitFor();
});

test('a plugin colours the explorer from git, runs tools, launches terminals, gives its sidecar a typed secret and draws a PDF page', async () => {
  const { application, page, folder, editing } = await begin(BRIDGED, prepareBridged);
  // The commands leave their results as JSON inside .git, where they don't show up as changes in
  // the git status under test. The wait is for the file to exist and nothing removes it, so each
  // step needs a name of its own: asking for one again would return the old result at once.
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
  // The second name is not ASCII on purpose: git escapes such paths in its plain output by
  // default, and a name taken over in escaped form would match no row.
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
  await field.fill('open sesame');
  await field.press('Enter');
  const connected = await report('connect');
  // "emases nepo" is the typed "open sesame" reversed, so the secret must have reached code that
  // worked on it. `unasked` accepts either of two refusal codes. The pid is kept for the end of
  // the test.
  expect(connected).toEqual({
    isReady: true,
    draft: 'prompt-1',
    pid: expect.any(Number),
    backwards: 'emases nepo',
    unasked: expect.stringMatching(/consent_required|action_context/),
  });

  await editing.run('Sample: Launch a terminal');
  expect(await report('terminal')).toEqual({
    revealed: true,
    second: expect.stringMatching(/consent_required|action_context/),
  });
  const job = page.locator('.terminal-tab').getByText('job-42');
  await job.waitFor();
  await editing.tab('Sample job').getByTitle('Close').click();
  // The old tab must be gone before the terminal is shown again; otherwise the wait for "job-42"
  // could be met by the tab that is closing. Its return shows that closing the tab did not lose
  // the output.
  await editing.tab('Sample job').waitFor({ state: 'detached' });
  await editing.run('Sample: Show the terminal');
  expect(await report('reveal')).toBe(true);
  await job.waitFor();

  await editing.run('Sample: Type a line');
  // null is the content of the report, not a sign that it's absent: `report` waits until the file
  // is there.
  expect(await report('line')).toBeNull();
  await page.locator('.terminal-tab').getByText('line-42').waitFor();
  await editing.run('Sample: Launch an operation');
  expect(await report('operation')).toBeNull();
  await page.locator('.terminal-tab').getByText('git version').waitFor();

  await page.locator('[data-panel-key="bridges:page"]').click();
  const canvas = page.locator('canvas:has(+ p)');
  // The paragraph next to the canvas is awaited before a pixel is read, since the page takes time
  // to load and draw.
  await expect.poll(() => page.locator('canvas + p').textContent(), PATIENT).toBe('Tide');
  type Canvas = { getContext(kind: '2d'): { getImageData(...area: number[]): { data: Iterable<number> } } };
  // Takes the single pixel at (2, 2), which must be opaque red. The bytes are spread into a plain
  // array inside the page, because the result has to be serialised on its way to the test.
  const corner = await canvas.evaluate((node) => [
    ...(node as unknown as Canvas).getContext('2d').getImageData(2, 2, 1, 1).data,
  ]);
  expect(corner).toEqual([255, 0, 0, 255]);

  // Checked while the plugin is on, so that the later false means the switch ended the process and
  // not that it had died before.
  expect(isProcessAlive(connected['pid'] as number)).toBe(true);
  await switchPlugin(application, 'bridges', false);
  await expect.poll(() => isProcessAlive(connected['pid'] as number), PATIENT).toBe(false);
  await expect.poll(() => coloured('modified')).toEqual([]);
});

// The last one, since it closes the window.
test('an installed plugin starts when it is switched on and again after the loss of its page, and ends with its project', async () => {
  const { application, page, editing } = await begin({ 'a.txt': 'one\n' });
  const notice = (text: string) => page.locator('.status-notice', { hasText: text });
  const switchTo = (isOn: boolean) => switchPlugin(application, 'sample.commands', isOn);
  // The id of the process whose container lists the plugin, or null when none does. Null therefore
  // stands for "not running" in the polls below.
  async function processId(): Promise<number | null> {
    const { containers } = await page.evaluate<PluginContainerCapacityReport>('vorn.pluginContainerCapacity()');
    const isOwn = ({ pluginId }: { pluginId: string }): boolean => pluginId === 'sample.commands';
    return containers.find(({ plugins }) => plugins.some(isOwn))?.pid ?? null;
  }
  await switchTo(true);
  await expect.poll(processId).not.toBeNull();
  await editing.run('Sample: Sum in a compute worker');
  await editing.run('Sample: Fail');
  await notice('The sample fails on purpose').waitFor();
  const failure = page.getByText('The command commands.fail failed: The sample fails on purpose');
  // The same message may be shown in several places, so the first visible one is taken. The next
  // check wants it in the environment details too, where being attached is enough even if hidden.
  await failure.filter({ visible: true }).first().waitFor();
  await failure.and(page.locator('.environment-detail')).waitFor({ state: 'attached' });
  await notice('The sample fails on purpose').click();

  const logTab = page.getByRole('tab', { name: 'Plugin log' });
  // An earlier test may have left the panel open, when the command would close it.
  if (!(await logTab.isVisible())) await editing.run('Toggle problems');
  await logTab.click();
  const log = page.locator('.plugin-log-body');
  await expect.poll(() => log.textContent()).toContain('The sum is 42');

  // SIGKILL gives the process no chance to clean up. Once it's gone from the report, running a
  // command must bring the plugin back by itself.
  process.kill((await processId())!, 'SIGKILL');
  await expect.poll(processId).toBeNull();
  await editing.run('Sample: Greet');
  await notice('Commands: Hello from the sample').waitFor();
  await application.takePicture('plugin-command');
  await expect.poll(() => log.textContent()).toContain('Hello from the sample');

  await switchTo(false);
  // Waiting for null between the switches makes the next "not null" prove a fresh start and not a
  // process still on its way out.
  await expect.poll(processId).toBeNull();
  await switchTo(true);
  await expect.poll(processId).not.toBeNull();

  await application.changeProject(makeProject({ 'b.txt': 'two\n' }));
  await page.getByRole('treeitem', { name: 'b.txt' }).waitFor();
  // Opening another project ends the plugin, and here it is switched on again before it runs for
  // the new one.
  await expect.poll(processId).toBeNull();
  await switchTo(true);
  await expect.poll(processId).not.toBeNull();

  expect(await application.close()).toBe(0);
});
