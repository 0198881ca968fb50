/*
 * Drives a real window with two sample plugins built into it and measures them in one fixed
 * sequence: processor time at rest, memory, 5,000 rows drawn at once, and the longest task during
 * a flood of output. Each step starts from the state the last one left, so their order matters.
 * The page is steered by scripts sent as strings, through small helpers that wait for an element
 * and click it.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { makeFolder } from '#test/driver/fixture.ts';
import { buildWithPackages } from '#test/driver/plugin-packages.ts';
import { bundleSamplePlugin } from '#test/plugins/bundle.ts';
import type { Bench } from '../support/harness.ts';
import { startDisplay } from '#shell/testing/display.ts';
import { atRest, memoryOf, REST_MS, TEXT_CURSOR } from '../idle.bench.ts';
import { openBareWindow } from '../support/bare-window.ts';
import { startWindow } from '../support/window.ts';

const MOST_MB = 600;
/**
 * An animation frame callback runs before its frame is painted, and a timeout set within it comes
 * after, so this resolves about when the rows are visible. It is source text, to be put into the
 * two scripts below.
 */
const PAINTED = `new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)))`;
/** From the first change of the page, so without the plugin's own work. */
const PLUGIN_ROWS = `new Promise((answer) => {
  const stage = document.querySelector('.mill-stage');
  let start;
  const observer = new MutationObserver(() => {
    start ??= performance.now();
    if (stage.childElementCount < 5000) return;
    observer.disconnect();
    ${PAINTED}.then(() => answer(performance.now() - start));
  });
  observer.observe(stage, { childList: true });
  document.querySelector('[aria-label=Rows]').click();
})`;
/**
 * Puts as many rows into the same stage without the plugin. It empties the stage itself after the
 * time is taken, since the plugin did not make these rows.
 */
const BARE_ROWS = `(async () => {
  const stage = document.querySelector('.mill-stage');
  const start = performance.now();
  for (let at = 0; at < 5000; at++) {
    stage.append(Object.assign(document.createElement('div'), { className: 'v-row', title: 'A row', textContent: 'Row ' + at }));
  }
  await ${PAINTED};
  const spent = performance.now() - start;
  stage.replaceChildren();
  return spent;
})()`;

/** What a plugin's views cost: at rest, when they draw much at once, and when they never stop. */
const bench: Bench = async (compare) => {
  // Everybody writes into the usual folder, and all programs that watch a folder below it wake up.
  process.env['TMPDIR'] = '/var/tmp';
  const folder = makeFolder({
    'a.diff': '@@ -1 +1 @@\n-a\n+b\n',
    'hull.diff': '@@ -1 +1 @@\n-a\n+b\n',
    'notes.md': 'Notes\n',
    'build.log': `\x1b[1;32mok\x1b[m a plank of \x1b[36mthe hull\x1b[m is in its place\r\n`.repeat(200),
  });
  // Holds the bundled samples and is handed to the build, apart from the project folder that the
  // window opens.
  const place = makeFolder();
  const samples = await Promise.all(['treadmill', 'shipyard'].map((name) => bundleSamplePlugin(name, place)));
  const packages = samples.map((each) => each.folder);
  const display = await startDisplay();
  try {
    const dist = buildWithPackages(join(import.meta.dirname, '../..'), place, packages);
    // Leaving the `try` block closes the window before `finally` ends the display and removes the
    // folders.
    await using window = await startWindow({ folder, dist });
    // Asks the page every 100 ms until the script yields something truthy. After 120 s it throws
    // with the script in its message, so a missing element does not hang the bench.
    async function until(script: string): Promise<void> {
      for (const end = performance.now() + 120_000; !(await window.evaluate(script)); await pause(100)) {
        if (performance.now() > end) throw new Error(`Waited in vain for ${script}`);
      }
    }
    // Builds a script for the first match that contains the text. Both arguments land between
    // single quotes as they are, so neither may hold one.
    const withText = (selector: string, text: string): string =>
      `[...document.querySelectorAll('${selector}')].find((each) => each.textContent.includes('${text}'))`;
    // Waits for the element first, as views appear some time after what opens them. The `!!` sends
    // a boolean out of the page instead of an element.
    async function click(selector: string, text: string): Promise<void> {
      await until(`!!${withText(selector, text)}`);
      await window.evaluate(`${withText(selector, text)}.click()`);
    }
    // An empty stage is not yet a quiet page, so this also waits for the window to rest before
    // anything is timed.
    async function clear(): Promise<void> {
      await click('.v-btn', 'Clear');
      await window.waitFor('.mill-stage:empty');
      await window.rest();
    }

    await window.waitFor('.activity-group');
    await window.press('Control+p');
    // Goes through the string by character: `>` is pressed first, then the letters of the name.
    for (const key of '>Treadmill') await window.press(key);
    await click('[role=option]', 'Treadmill');
    await click('.v-btn', 'Few');
    // The status text tells that the plugin has finished drawing; measuring earlier would count
    // that work as rest.
    await until(`!!${withText('.mill-status', 'Few done')}`);
    // Only one window of a display has the keyboard, and with it a cursor that blinks.
    await using bare = await openBareWindow(display.name, TEXT_CURSOR);
    // Browser and runtime take the occasion to tidy their memory.
    await pause(4 * REST_MS);
    await compare(atRest(window, bare, 'processor time at rest with a tree, a list and a log'));
    // Ends the bare window now, so that it does not run beside the later measurements. Leaving the
    // block disposes of it once more, so a second disposal must do no harm.
    await bare[Symbol.asyncDispose]();
    await compare({
      name: 'memory of all processes then',
      unit: 'MB',
      // Adds up all processes of the window, so a cost that moves from one process to another
      // still counts.
      run: () => window.processes().reduce((sum, processId) => sum + memoryOf(processId), 0),
      atMost: { value: MOST_MB },
    });

    // Clears the stage before each script. The scripts take their time within the page, so
    // clearing is not part of it.
    const drawing = (script: string) => () => clear().then(() => window.evaluate(script) as Promise<number>);
    await compare({
      name: '5,000 rows until painted, with their way from the plugin',
      run: drawing(PLUGIN_ROWS),
      peer: { name: 'one bare loop', run: drawing(BARE_ROWS) },
      rounds: 7,
    });

    await clear();
    await click('.activity-flyout-item', 'Output');
    // The view must show its starting count before Run is clicked.
    await until(`!!${withText('p[role=status]', '0 of 200')}`);
    await click('.v-btn', 'Run');
    // Run is already going when the recording starts. It ends once a line of the log contains
    // `Launched`.
    const tasks = await window.tasksDuring(async () => {
      await click('.v-btn', 'Flood');
      await until(`!!${withText('.cm-line', 'Launched')}`);
    });
    await compare({
      name: 'the longest task while a view redraws without pause and a log takes 20 MiB',
      // Without a starting value, `reduce` throws on an empty list, so a recording without tasks
      // fails instead of passing as zero.
      run: () => tasks.reduce((longest, task) => Math.max(longest, task)),
      atMost: { value: 50 },
    });
  } finally {
    await display.end();
    for (const made of [folder, place]) rmSync(made, { recursive: true, force: true });
  }
};
export default bench;
