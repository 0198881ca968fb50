/*
 * Compares two windows on the same 5 MiB file, one with sample plugins built in and one without,
 * by the cost of a key press. The window with plugins then shows how long its longest task is
 * while the palette opens and filters. A separate page measures replacing a range through a plugin
 * against a bare dispatch, after the windows have closed.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { makeFolder } from '#test/driver/fixture.ts';
import { buildWithPackages } from '#test/driver/plugin-packages.ts';
import { bundleSamplePlugin } from '#test/plugins/bundle.ts';
import type { Bench } from '../support/harness.ts';
import { openBenchPage } from '../support/page-tasks.ts';
import { costOfKey } from '../typing.bench.ts';
import { startWindow } from '../support/window.ts';

/**
 * 60 characters of words and 4 of ending make 64, which divides 5 MiB evenly into 81,920 lines.
 */
const LINE = `${'word '.repeat(12)}end\n`;

/** What plugins take from typing in a large file, and from opening the palette. */
const bench: Bench = async (compare) => {
  const folder = makeFolder({ 'large.txt': LINE.repeat((5 * 1024 * 1024) / LINE.length) });
  const place = makeFolder();
  const packages = [await bundleSamplePlugin('mirror', place)];
  // 40 plugins with 50 commands each make the 2,000 of the palette comparison, built from the same
  // sample under ids of their own.
  for (let plugin = 0; plugin < 40; plugin++) {
    const ids = Array.from({ length: 50 }, (_, command) => `many${plugin}.c${command}`);
    const contributes = { commands: ids.map((id) => ({ id, title: { literal: `Many ${id}` } })) };
    const activationEvents = ids.map((id) => `onCommand:${id}`);
    packages.push(
      await bundleSamplePlugin('mirror', place, { id: `sample.many${plugin}`, contributes, activationEvents }),
    );
  }
  const dist = buildWithPackages(
    join(import.meta.dirname, '../..'),
    place,
    packages.map((each) => each.folder),
  );
  try {
    await using plain = await startWindow({ folder });
    await using window = await startWindow({ folder, dist });
    await window.rest();
    // Both windows open the file and take one key press before the first comparison, so neither
    // starts it on an untouched document.
    for (const each of [plain, window]) {
      await each.openFile(join(folder, 'large.txt'));
      await each.press('x');
    }
    await window.waitFor('#status-plugins > :not(:empty)');
    await compare({
      name: 'a key press in 5 MiB that a plugin mirrors',
      run: () => costOfKey(window),
      peer: { name: 'without the plugin', run: () => costOfKey(plain) },
      rounds: 7,
      atMost: { ratio: 1.2 },
    });
    await compare({
      name: 'the longest task of opening the palette with 2,000 declared commands',
      async run() {
        const tasks = await window.tasksDuring(async () => {
          await window.press('Control+p');
          await window.press('>');
          for (const key of 'Many') await window.press(key);
          await window.waitFor('[role=option]');
          await window.frames(2);
        });
        // Closes the palette outside the recorded span, so that each round starts without it and
        // its closing is not counted.
        await window.press('Escape');
        return Math.max(...tasks);
      },
      counts: 'worst',
      atMost: { value: 50 },
    });
  } finally {
    for (const made of [folder, place]) rmSync(made, { recursive: true, force: true });
  }
  const page = await openBenchPage('plugin-range');
  try {
    await compare({
      name: 'a plugin replaces a range in 5 MiB',
      run: () => page.measure('plugin'),
      peer: { name: 'a bare dispatch', run: () => page.measure('bare') },
      atMost: { ratio: 2 },
    });
  } finally {
    await page.close();
  }
};
export default bench;
