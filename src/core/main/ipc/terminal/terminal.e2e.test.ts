/*
 * Drives a real shell through the application's own page, then watches its process from outside.
 * The test hands floodTerminal to the page, where the host's API hangs on globalThis, while
 * running reads /proc in the test process and so needs Linux. The folder links the two: shells
 * start in it, and their working directory finds them again.
 */
import { execFileSync } from 'node:child_process';
import { expect, it } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { startApplication } from '#test/driver/application.ts';
import { makeFolder } from '#test/driver/fixture.ts';

interface Flood {
  readonly shell: string;
  readonly directory: string;
  readonly units: number;
}

/** Runs a terminal as the workbench does: everything that comes is taken and acknowledged. */
async function floodTerminal(lines: number): Promise<Flood> {
  const { vorn } = globalThis as unknown as { vorn: HostApi };
  const created = await vorn.ptyCreate({ cols: 120, rows: 30 });
  // The last 1000 characters are kept so that a marker split over two chunks is still found.
  let tail = '';
  let units = 0;
  const waits = new Map<string, () => void>();
  vorn.onPtyData(({ id, data }) => {
    if (id !== created.id) return;
    units += data.length;
    tail = (tail + data).slice(-1000);
    for (const [text, found] of waits) if (tail.includes(text)) found();
    vorn.ptyAck(id, data.length);
  });
  vorn.ptyAttach(created.id);
  const until = (text: string) => new Promise<void>((resolve) => void waits.set(text, resolve));
  const type = (text: string): void => vorn.ptyWrite(created.id, text);

  const ready = until('here:');
  // The terminal echoes what is typed, but with the quotes in it, so only the command's output
  // holds `here:`.
  type('echo he""re:$PWD:\r');
  await ready;
  const directory = /here:([^:]*):/.exec(tail)?.[1] ?? '';
  units = 0;
  const flooded = until('flood-ended');
  type(`yes "a line of some length" | head -n ${lines}; echo flood"-"ended\r`);
  await flooded;
  const flood = units;
  // The typed line holds these words once; two lines in a row prove that `yes` is running.
  const endless = until('without end\r\nwithout end');
  type('yes without end\r');
  await endless;
  const answered = until('stopped');
  // Ctrl+C has to get through the endless output before printf can join `stop` and `ped`.
  type('\u0003printf stop%s ped\r');
  await answered;
  return { shell: created.shell, directory, units: flood };
}

/** The programs that the application's terminals run, found by their folder. */
const running = (folder: string): string =>
  execFileSync('sh', [
    '-c',
    `for p in /proc/[0-9]*; do [ "$(readlink $p/cwd)" = "${folder}" ] && cat $p/comm; done; true`,
  ])
    .toString()
    .trim();

it('runs shells at the speed of the window, and ends them with its page or the application', async () => {
  const folder = makeFolder({});
  await using application = await startApplication({ folder, environment: { SHELL: '/bin/bash' } });
  const lines = 100_000;
  const flood = await application.page.evaluate(floodTerminal, lines);
  expect(flood).toMatchObject({ shell: 'bash', directory: folder });
  // 23 units a line, so over 2,300,000.
  expect(flood.units).toBeGreaterThan(lines * 'a line of some length\r\n'.length);

  expect(running(folder)).toContain('bash');
  // The timer lets evaluate answer before the reload.
  await application.page.evaluate('void setTimeout(() => location.reload())');
  await expect.poll(() => running(folder), { timeout: 10_000 }).toBe('');

  await application.join();
  await application.page.evaluate(floodTerminal, 1);
  expect(running(folder)).toContain('bash');
  application.host.kill('SIGTERM');
  expect(await application.ended()).toBe(0);
  expect(running(folder)).toBe('');
  expect(application.output).not.toContain('[pty]');
});
