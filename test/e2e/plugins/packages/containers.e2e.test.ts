/*
 * Starts the application with two built-in sample plugins and checks that each runs in a process
 * of its own, which goes when it is stopped, misbehaves or loses its window. A palette command
 * wakes a plugin, the capacity report then gives its process id, and `/proc` tells whether that
 * process still exists. Every test starts an application of its own, so the damage done in one
 * cannot reach the next.
 */
import { existsSync } from 'node:fs';
import { expect, test } from 'vitest';
import type { PluginContainerCapacityReport } from '#contracts/plugin-api/workers/container-reports.ts';
import { type Application, startApplication } from '../../../driver/application.ts';
import { makeFolder } from '../../../driver/fixture.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

const SLOWLY = { timeout: 60_000 };

async function startWithSamples(): Promise<Application> {
  const parent = makeFolder({});
  const samples = await Promise.all(['unruly', 'commands'].map((name) => bundleSamplePlugin(name, parent)));
  return startApplication({
    folder: makeFolder({ 'a.txt': '' }),
    builtinPackages: samples.map(({ folder }) => folder),
  });
}

function capacity({ page }: Application): Promise<PluginContainerCapacityReport> {
  return page.evaluate('vorn.pluginContainerCapacity()');
}

async function run({ page }: Application, title: string): Promise<void> {
  await expect
    .poll(async () => {
      // Escape first closes a palette left open by a failed round, whose list may lack a command
      // added since.
      await page.keyboard.press('Escape');
      await page.keyboard.press('Control+Shift+P');
      await page.keyboard.type(title);
      const option = page.getByRole('option', { name: title }).first();
      return option.waitFor({ timeout: 2000 }).then(
        () => true,
        () => false,
      );
    }, SLOWLY)
    .toBe(true);
  await page.keyboard.press('Enter');
}

async function containerOf(application: Application, pluginId: string) {
  const find = async () =>
    (await capacity(application)).containers.find(({ plugins }) => plugins[0]?.pluginId === pluginId);
  // Waits for a memory figure above zero, so the container has been measured and is not merely
  // listed.
  await expect.poll(async () => (await find())?.memoryMiB ?? 0, SLOWLY).toBeGreaterThan(0);
  const { containerId, pid } = (await find())!;
  return { containerId, pid: pid!, isAlive: () => existsSync(`/proc/${pid}`) };
}

async function greet(application: Application) {
  await run(application, 'Unruly: Greet');
  await application.page.getByText('Unruly is here').first().waitFor(SLOWLY);
  return containerOf(application, 'sample.unruly');
}

test('each plugin has a process of its own, which ends alone when it is stopped, and with its window', async () => {
  await using application = await startWithSamples();
  const unruly = await greet(application);
  await run(application, 'Sample: Greet');
  const other = await containerOf(application, 'sample.commands');
  expect([unruly.isAlive(), other.isAlive(), unruly.pid === other.pid]).toEqual([true, true, false]);

  const stop = (): Promise<boolean> => application.page.evaluate(`vorn.pluginContainerStop('${other.containerId}')`);
  // The second call finds nothing left to stop and says so.
  expect([await stop(), await stop()]).toEqual([true, false]);
  await expect.poll(other.isAlive, SLOWLY).toBe(false);
  expect(unruly.isAlive()).toBe(true);

  // The timer lets `evaluate` return before the reload destroys the page it runs in.
  await application.page.evaluate('void setTimeout(() => location.reload())');
  await expect.poll(unruly.isAlive, SLOWLY).toBe(false);
  await application.join();
  expect((await greet(application)).pid).not.toBe(unruly.pid);
}, 180_000);

// A `null` means that only the end of the process is checked, not a diagnostic code.
test.each<[string, string, RegExp | null]>([
  ['eats memory', 'Unruly: Eat', /memory_exceeded/],
  ['spins', 'Unruly: Spin', /cpu_exceeded|unresponsive/],
  ['sends a broken message', 'Unruly: Garble', null],
  ['is killed', 'SIGKILL', null],
  ['is frozen', 'SIGSTOP', /unresponsive/],
])('a plugin that %s ends, and leaves no process', { timeout: 180_000 }, async (_name, cause, code) => {
  await using application = await startWithSamples();
  const { pid, isAlive } = await greet(application);
  if (cause.startsWith('SIG')) process.kill(pid, cause);
  else await run(application, cause);
  // A frozen process would stay in `/proc` by itself, so the SIGSTOP case passes only if something
  // ends it.
  await expect.poll(isAlive, { timeout: 90_000 }).toBe(false);
  await expect
    .poll(async () => (await capacity(application)).containers.map((row) => row.pid), SLOWLY)
    .not.toContain(pid);
  if (code) expect((await capacity(application)).diagnostics.at(-1)?.code).toMatch(code);
});
