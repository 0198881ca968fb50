/**
 * What a kill of the host leaves of a change of the installed plugins. One application makes the changes, and stands
 * still before each of their steps for a copy of what lies on the disk then: a kill would leave just that.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, globSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { expect, test } from 'vitest';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import { apiOf, startTestHost } from '#core/main/bootstrap/testing.ts';
import { removePrivateTree } from '#core/main/plugin-host/packages/admission/cache/storage/private-tree.ts';
import { filesOf, READY_ENTRY, versionOf } from '#core/main/plugin-host/packages/installation/testing.ts';
import { jsonOf, put } from '#core/main/plugin-host/packages/removal/testing.ts';
import { startApplication } from '../../../driver/application.ts';
import { makeFolder } from '../../../driver/fixture.ts';
import { cardOf, openPlugins, switchPlugin, zipped } from '../../../driver/plugins.ts';
import { startOnce } from '../../../driver/start-once.ts';

/** A kill while a package is published leaves a lock that the next start waits for, half a minute. */
const PATIENT = { timeout: 240_000 };
const LONG = { timeout: 600_000 };

/** In "from > to": whatever a change moves, replaces or deletes, and each journal of it. */
const STEPS = [
  String.raw`/plugins/[^/]+( >|$)`,
  String.raw`/@no-folder/[^/]+( >|$)`,
  String.raw`/secrets\.json$`,
  String.raw`/plugin-(install-journal|update-journal|schema-state)\.json$`,
  String.raw`/plugin-package-cache/[0-9a-f]+$`,
].join('|');

/** Stops the process before each step while there is the file `order`, and waits until the file `halt` is gone. */
function haltingScript(order: string, halt: string): string {
  return `
    const fs = require('node:fs');
    const [order, halt] = ${JSON.stringify([order, halt])};
    const steps = new RegExp(${JSON.stringify(STEPS)});
    const never = new Int32Array(new SharedArrayBuffer(4));
    function before(from, to = '') {
      const step = from + ' > ' + to;
      if (!steps.test(step) || !fs.existsSync(order)) return;
      fs.writeFileSync(halt, step);
      process.kill(process.pid, 'SIGSTOP');
      // In another thread than the main one, the signal takes a moment.
      while (fs.existsSync(halt)) Atomics.wait(never, 0, 0, 5);
    }
    const [now, later, remove] = [fs.renameSync, fs.promises.rename, fs.rmSync];
    fs.renameSync = (from, to) => (before(from, to), now(from, to));
    fs.promises.rename = (from, to) => (before(from, to), later(from, to));
    fs.rmSync = (path, options) => (before(path), remove(path, options));
    require('node:module').syncBuiltinESMExports();`;
}

function standsStill(processId: number): boolean {
  const threads = `/proc/${processId}/task`;
  try {
    return readdirSync(threads).every((id) => /\) T [^)]*$/.test(readFileSync(join(threads, id, 'stat'), 'utf8')));
  } catch {
    // A thread has just ended.
    return false;
  }
}

const PROFILE = '.config/Vorn';
const EXPORTED = 'exports/secrets.json';
const SECRETS = join(PROFILE, 'workspaces/no-folder/secrets.json');
const DATA = join(PROFILE, 'plugin-data/@no-folder');

/** Copies a home, without what the browser keeps there. */
function copyOf(home: string): string {
  const copy = makeFolder();
  const kept = readdirSync(join(home, PROFILE)).filter((name) => name !== 'browser');
  const paths = ['exports', ...kept.map((name) => join(PROFILE, name))];
  execFileSync('cp', ['--archive', '--parents', ...paths, copy], { cwd: home });
  return copy;
}

/** Without the working folders, whose names begin with a dot. */
const shownFiles = (folder: string): Record<string, string> =>
  Object.fromEntries(Object.entries(filesOf(folder)).filter(([path]) => !path.startsWith('.')));

/** All that there is of the plugins, and what a change or its recovery has yet to do. */
function stateOf(home: string, entries: readonly PluginPackageEntry[]) {
  const texts = (pattern: string) => globSync(join(home, pattern)).map((file) => readFileSync(file, 'utf8'));
  const journal = join(home, PROFILE, 'plugin-install-journal.json');
  return {
    open: existsSync(journal) ? jsonOf(journal)['open'] : [],
    staged: readdirSync(join(home, PROFILE, 'plugins')).filter((name) => name.endsWith('.tmp')),
    listed: entries.map(({ id, manifest, error }) => `${id} ${error ?? manifest?.version}`).toSorted(),
    packages: shownFiles(join(home, PROFILE, 'plugins')),
    data: shownFiles(join(home, DATA)),
    secrets: jsonOf(join(home, SECRETS)),
    kept: texts(join(PROFILE, 'plugin-tombstones/**/note.txt')),
  };
}

/** Each version changes the note and renames the secret. */
function notesOf(version: number): string {
  const migrations = [{ domain: 'storage', direction: 'forward', from: version - 1, to: version }];
  const migrate = `export async function migrate({ storage, secrets }) {
    await storage.write('note.txt', (await storage.read('note.txt')) + '!');
    await secrets.rebind('key-${version - 1}', 'key-${version}');
  }`;
  const dataSchema = { versions: { storage: version }, migrations };
  return versionOf('notes', `${version}.0.0`, { dataSchema }, `${READY_ENTRY}\n${migrate}`);
}

/** What it was before the change's so many-eth step. */
interface Step {
  readonly name: string;
  readonly home: string;
}

interface Change {
  readonly steps: Step[];
  readonly before: ReturnType<typeof stateOf>;
  readonly after: ReturnType<typeof stateOf>;
}

/** Two plugins, each with a note and a secret: one is updated twice, then the other one is removed. */
const changes = startOnce(async () => {
  const tools = makeFolder();
  const [order, halt] = [join(tools, 'order'), join(tools, 'halt')];
  const application = await startApplication({
    installedPackages: ['notes', 'clock'].map((id) => versionOf(id, '1.0.0')),
    environment: { NODE_OPTIONS: `--require ${put(join(tools, 'halting.cjs'), haltingScript(order, halt))}` },
  });
  const { home, page, host } = application;
  mkdirSync(join(home, 'exports'));
  put(join(home, SECRETS), { 'clock:key': btoa('clock'), 'notes:key-1': btoa('notes') });
  for (const id of ['notes', 'clock']) {
    put(join(home, DATA, id, 'note.txt'), `milk for ${id}`);
    await switchPlugin(application, id, true);
  }
  const state = async () => stateOf(home, await page.evaluate<PluginPackageEntry[]>('vorn.pluginsList()'));

  let steps: Step[] = [];
  let isKept = (): boolean => true;
  async function follow(change: () => Promise<unknown>, expected: object): Promise<Change> {
    steps = [];
    const before = await state();
    expect(await change()).toBeTruthy();
    await expect.poll(state, PATIENT).toMatchObject({ open: [], staged: [], ...expected });
    return { steps, before, after: await state() };
  }
  const update = (version: 2 | 3) => {
    const folder = notesOf(version);
    // Both take the same steps, so each is looked at in every second one.
    let count: number = version;
    isKept = () => count++ % 2 === 0;
    const [call, picked] = version === 2 ? ['pluginsInstallZip', zipped(folder)] : ['pluginsInstallFolder', folder];
    const change = async () => {
      const installed = page.evaluate(`vorn.${call}()`);
      await application.choose(picked);
      await application.answer('Update');
      return await installed;
    };
    const files = Object.entries(filesOf(folder)).map(([path, text]) => [join('notes', path), text]);
    return follow(change, {
      listed: ['clock 1.0.0', `notes ${version}.0.0`],
      packages: Object.fromEntries(files),
      data: { 'notes/note.txt': `milk for notes${'!'.repeat(version - 1)}` },
      secrets: { [`notes:key-${version}`]: btoa('notes') },
    });
  };
  const remove = async () => {
    isKept = () => true;
    const removed = page.evaluate("vorn.pluginsUninstall('clock', 'export', 'retain')");
    await application.choose(join(home, EXPORTED));
    return await removed;
  };
  const makeAll = async () => ({
    'an update from an archive': await update(2),
    'an update from a folder': await update(3),
    'a removal': await follow(remove, {
      listed: ['notes 3.0.0'],
      data: { 'notes/note.txt': 'milk for notes!!' },
      kept: ['milk for clock'],
    }),
  });

  writeFileSync(order, '');
  let isOver = false;
  const all = makeAll().finally(() => (isOver = true));
  while (!isOver) {
    if (standsStill(host.pid!)) {
      // Of two threads that halt at once, the second one may stop the process again when both are let go.
      if (existsSync(halt)) {
        if (isKept()) steps.push({ name: readFileSync(halt, 'utf8').replaceAll(home, ''), home: copyOf(home) });
        rmSync(halt);
      }
      process.kill(host.pid!, 'SIGCONT');
    } else await delay(5);
  }
  const made = await all;
  await application.kill();
  rmSync(order);

  /** Puts the copy where the application had its home, since journals name whole paths. */
  function restore(step: Step): void {
    removePrivateTree(home);
    execFileSync('cp', ['--archive', step.home, home]);
  }
  const end = async (): Promise<void> => {
    await application[Symbol.asyncDispose]();
    for (const change of Object.values(made)) for (const step of change.steps) removePrivateTree(step.home);
  };
  return { application, changes: made, restore, [Symbol.asyncDispose]: end };
});

test.for(['an update from an archive', 'an update from a folder', 'a removal'] as const)(
  'killed before any step of %s, the plugins are wholly as before or wholly as after it',
  LONG,
  async (name) => {
    const { application, changes: made, restore } = await changes();
    const { home } = application;
    const { steps, before, after } = made[name];
    const outcomes: string[] = [];
    for (const step of steps) {
      restore(step);
      const { page, quit } = await startTestHost([], {}, undefined, home);
      const api = apiOf(page);
      let state = before;
      const look = async () => (state = stateOf(home, await api.pluginsList()));
      await expect.poll(look, { ...PATIENT, message: step.name }).toBeOneOf([before, after]);
      const isAfter = isDeepStrictEqual(state, after);
      if (name === 'a removal' && isAfter) expect(readFileSync(join(home, EXPORTED), 'utf8')).toContain(btoa('clock'));
      outcomes.push(isAfter ? 'after' : 'before');
      await quit();
    }
    // An update may still be taken back once the new package is in place; a removal only goes forward.
    expect(outcomes.join(' ')).toMatch(name === 'a removal' ? /^(?:before )+after(?: after)*$/ : /^before .* after$/);
  },
);

test('after a kill in the middle of an update, the application starts and runs the plugin', LONG, async () => {
  const { application, changes: made, restore } = await changes();
  const { steps } = made['an update from an archive'];
  restore(steps.findLast(({ name }) => name.includes('/@no-folder/notes'))!);
  await application.start();
  await openPlugins(application);
  const card = cardOf(application, 'notes');
  await card.getByText('2.0.0', { exact: true }).waitFor(PATIENT);
  await card.getByText('Running').waitFor(PATIENT);
  expect(readFileSync(join(application.home, DATA, 'notes/note.txt'), 'utf8')).toBe('milk for notes!');
  await application.kill();
});
