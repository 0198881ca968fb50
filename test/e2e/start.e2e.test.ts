/** Starts in every surrounding: in folders that can't be written, without a display, with what an earlier version stored. */
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import {
  chmodSync,
  cpSync,
  existsSync,
  globSync,
  readdirSync,
  readFileSync,
  realpathSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { startDisplay } from '#shell/testing/display.ts';
import { type Application, startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeProject } from '../driver/fixture.ts';
import { Person } from '../driver/person.ts';
import { storedSession } from '../driver/plugins.ts';
import { endProcesses, processesWith } from '../driver/processes.ts';
import { xdotool } from '../driver/xdotool.ts';
import { bundleSamplePlugin } from '../plugins/bundle.ts';

/**
 * Goes two levels up from this test's folder, so it names the folder that holds `bin`, `dist` and
 * `test`, wherever the tests are called from.
 */
const root = fileURLToPath(new URL('../..', import.meta.url));
/** Root may write anywhere, so its tests start as a number that no account has. */
const stranger = process.getuid?.() === 0 ? { uid: 54_321, gid: 54_321 } : undefined;

// Blocks until set-up has ended, so no test here meets a half-made build. The limit is ten
// minutes, and what set-up prints goes straight to the output of the test run.
beforeAll(() => void spawnSync(process.execPath, [join(root, 'bin/setup.mjs')], { stdio: 'inherit' }), 600_000);

/**
 * The mode is set by `chmodSync` after the folder is made, because a mode given at creation would
 * be cut by the umask. With 0o777 the number without an account may write there too; with 0o555
 * the folder can be read and entered, but nothing can be made in it.
 */
function folderWithMode(mode: number): string {
  const folder = makeProject();
  chmodSync(folder, mode);
  return folder;
}

/**
 * Runs a script to its end and returns its status, followed by one element for each line of its
 * error output. An expectation of `[1, text]` therefore also proves that there was a single line:
 * "a\nb\n" would give `[1, 'a', 'b']` and fail.
 */
function start(script: string, home: string, cwd = root): readonly [status: number | null, ...string[]] {
  // This is the whole environment, not an addition to that of the test run, so a setting such as
  // XDG_CONFIG_HOME can't lead the script to another folder than `home`.
  const env = { HOME: home, PATH: process.env['PATH'], DISPLAY: ':0', VORN_BROWSER: '/no/browser' };
  // A warning from Node about experimental features would be a further line of error output and
  // break the count of sentences.
  const switches = ['--disable-warning=ExperimentalWarning', script];
  const { status, stderr } = spawnSync(process.execPath, switches, { cwd, env, encoding: 'utf8', ...stranger });
  return [status, ...stderr.trim().split('\n')];
}

/** Runs `npm start` as a person does in a folder. */
function npmStart(home: string, display: string | undefined, ...parameters: string[]) {
  // Node leaves out variables whose value is undefined. So INIT_CWD, which npm sets when the tests
  // themselves run through it, is not passed on, and an undefined `display` really means none.
  const environment = { ...process.env, HOME: home, XDG_CONFIG_HOME: home, INIT_CWD: undefined, DISPLAY: display };
  const npm = spawn('npm', ['start', '--', ...parameters], { cwd: root, env: environment });
  // Looked up by the home folder when the test is over, so processes further down than npm are
  // found as well, also after a failure. It needs a running test, so `npmStart` can't be called
  // outside of one.
  onTestFinished(() => endProcesses(processesWith(home)));
  let output = '';
  for (const stream of [npm.stdout, npm.stderr]) stream.on('data', (text) => (output += text));
  // Handed back inside an object and not awaited, so a test can work with the window while npm
  // still runs. The listener is there from the start, so an early exit is not missed.
  return { ended: once(npm, 'exit').then(([status]) => ({ status: status as number, output })) };
}

const host = join(root, 'dist/host/main.js');

test('a missing home gives one sentence, and is not made', () => {
  // The parent can be written by everyone, so the missing folder could have been made. That it
  // still isn't there afterwards is then a decision of the program.
  const home = join(folderWithMode(0o777), 'missing');
  expect(start(host, home)).toEqual([1, expect.stringContaining(`${home} does not exist`)]);
  expect(existsSync(home)).toBe(false);
});

test('a home that can’t be written gives one sentence', () => {
  const home = folderWithMode(0o555);
  expect(start(host, home)).toEqual([1, expect.stringContaining(`cannot write its data to ${home}`)]);
});

// Needs the number without an account, for which the system knows no home folder either. With an
// ordinary account there might be one to fall back on.
test.runIf(stranger)('an empty HOME does not stand for the folder of the start', () => {
  const here = folderWithMode(0o777);
  expect(start(host, '', here)).toEqual([1, expect.stringContaining('no home folder')]);
  // The script started in this folder and could write to it. Data placed relative to an empty path
  // would show up here.
  expect(readdirSync(here)).toEqual([]);
});

test('a clone that needs set-up and can’t be written gives one sentence', () => {
  const clone = makeProject();
  for (const part of ['bin', 'test/programs.mjs', 'package-lock.json'])
    cpSync(join(root, part), join(clone, part), { recursive: true });
  // Only after the copying, which would fail in a read-only folder as well.
  chmodSync(clone, 0o555);
  const said = start(join(clone, 'bin/start.mjs'), folderWithMode(0o777));
  // Given back before the expectation, so that a failing one doesn't leave a folder whose contents
  // can't be deleted.
  chmodSync(clone, 0o700);
  expect(said).toEqual([1, expect.stringContaining(`cannot write to ${clone}`)]);
});

test('npm start opens a folder in a window without browser controls, and ends with it', async () => {
  const home = makeProject({ 'project/a.txt': '' });
  const display = await startDisplay();
  onTestFinished(() => display.end());
  const person = new Person(display.name);
  const { ended } = npmStart(home, display.name, `${home}/project`);
  // Throws unless there is exactly one window, so `vi.waitFor` can repeat it until that holds and
  // then gets the window's name from it.
  const onlyWindow = async (): Promise<string> => {
    const windows = await person.windows();
    expect(windows).toHaveLength(1);
    return windows[0] as string;
  };
  await vi.waitFor(onlyWindow, 60_000);
  // The page isn't there yet: these would open more windows of the browser.
  await person.press('ctrl+n', 'ctrl+shift+i');
  // Any such window has come by the time the window names the folder.
  await vi.waitFor(() => xdotool(display.name, 'search', '--onlyvisible', '--name', 'project'), 60_000);
  // Counted again after the keys have had their time: a second window would keep this from
  // succeeding.
  await person.close(await vi.waitFor(onlyWindow, 60_000));
  expect(await ended).toMatchObject({ status: 0 });
});

test('without a display npm start says in one sentence how to get one', async () => {
  const { status, output } = await npmStart(makeProject(), undefined).ended;
  expect(status).toBe(1);
  // With the `m` flag the sentence has to fill a line of its own, while npm may print other lines
  // around it.
  expect(output).toMatch(/^Vorn needs a display .*xvfb-run.*$/m);
});

const PROJECT = { 'a.ts': 'const one = 1;\n', 'b.txt': 'two\n', 'sub/c.md': '# three\n' };

/** As a version before plugins left it: light, with two groups, and two unsaved texts. */
function earlierHome(folder: string): string {
  const home = makeProject();
  const userData = join(home, '.config/Vorn');
  // The folder's own name and the first 24 hex digits of the hash of its path. Another spelling of
  // the same path would give another key, which is why the test passes the real path.
  const key = `${basename(folder)}-${createHash('sha256').update(folder).digest('hex').slice(0, 24)}`;
  const profile = join(import.meta.dirname, 'early-profile');
  // `last.json` goes to `workspaces/`, names with "settings" or "window" go to the top of the user
  // data, and the rest goes to the folder of this one workspace.
  const placeOf = (name: string): string =>
    name === 'last.json' ? `workspaces/${name}` : /settings|window/.test(name) ? name : `workspaces/${key}/${name}`;
  for (const name of globSync('**/*.{json,txt}', { cwd: profile })) {
    const target = join(userData, placeOf(name));
    cpSync(join(profile, name), target);
    const text = readFileSync(target, 'utf8').replaceAll('{{folder}}', folder);
    // By these it knows a folder that was moved.
    const { dev, ino } = statSync(folder);
    // Replaces the first number of each kind, and leaves a file without them as it is.
    writeFileSync(target, text.replace(/"dev": \d+/, `"dev": ${dev}`).replace(/"ino": \d+/, `"ino": ${ino}`));
  }
  return home;
}

async function showsSession(application: Application): Promise<void> {
  const { page } = application;
  const editing = new Editing(application);
  // The last one in its group was a terminal, which is not kept.
  await editing.tab('Untitled 1, unsaved').click();
  await page.getByText('a note').waitFor();
  expect(await page.locator('html').getAttribute('data-theme')).toBe('light');
  expect(await page.locator('.editor-group').count()).toBe(2);
  for (const name of ['b.txt', 'c.md']) await editing.tab(name).waitFor();
  await editing.tab('a.ts, unsaved').click();
  await page.getByText('unsaved const one').waitFor();
}

test(
  'a profile from before plugins opens with its session, also without plugins, when their tabs keep unsaved text',
  { timeout: 300_000 },
  async () => {
    const folder = realpathSync(makeProject(PROJECT));
    const sample = await bundleSamplePlugin('almanac', makeProject(), { capabilities: [] });
    await using application = await startApplication({
      home: earlierHome(folder),
      builtinPackages: [sample.folder],
    });
    const { person } = application;
    const editing = new Editing(application);
    const placeOfWindow = async () => person.placeOf((await person.windows())[0]!);
    // However often it is closed, the window comes back where it was.
    async function startAnew(...parameters: string[]): Promise<void> {
      // The place is read before closing, as there is no window to ask later. The query must be in
      // the stored session at each closing, also after the run without plugins, where its tab
      // can't show it.
      const place = await placeOfWindow();
      expect(await application.close()).toBe(0);
      expect(storedSession(application)).toContain('select tides');
      await application.kill();
      await application.start(...parameters);
      await expect.poll(placeOfWindow).toEqual(place);
    }

    await showsSession(application);
    await application.takePicture('earlier-profile');
    await editing.run('Almanac: Open query');
    await application.page.locator('.plugin-pane .cm-content').getByText('select').click();
    await application.page.keyboard.press('End');
    await application.page.keyboard.type('tides');
    // Waits for the text to be stored, so that the closing that follows tests the return and not
    // the speed of storing.
    await expect.poll(() => storedSession(application)).toContain('select tides');
    // Beyond what a small display would have room for.
    await person.place((await person.windows())[0]!, { x: 500, y: 160, width: 1000, height: 700 });
    await startAnew('--disable-plugins');

    await showsSession(application);
    await editing.open('b.txt');
    await editing.type('typed ');
    // The typing lands before the old content, "two". It is never saved to the file, so it has to
    // be found among the stored texts.
    await expect.poll(() => application.storedTexts()).toContain('typed two\n');
    await application.takePicture('without-plugins');
    await startAnew();

    await editing.tab(/Query/).click();
    await application.page.locator('.plugin-pane .cm-content').getByText('select tides').waitFor();
  },
);
