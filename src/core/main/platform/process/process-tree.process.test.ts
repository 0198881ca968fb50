/*
 * Checks on real process groups how a tree is asked to end, is forced to end and is recognised as
 * empty. The programs are started detached, so the id of each is also the id of its group. Where a
 * shell has to set something up first, the test waits for its output before it sends a signal.
 * Sending a signal doesn't wait for its effect, which is why the checks after a forced end poll.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { makeProject } from '#test/driver/fixture.ts';
import { failOnHostLeaks } from '#core/shared/lifecycle/testing/host.ts';
import { endProcessTree } from './child-end.ts';
import { ownsProcessGroup, posixProcessGroupExists, signalProcessGroup, watchProcessGroup } from './process-group.ts';
import { killProcessTree, terminateProcessTree, terminateProcessTreeSettled } from './process-tree.ts';
import { rememberSurvivingProcess, survivingProcesses, terminateSurvivingProcesses } from './surviving-processes.ts';

failOnHostLeaks();

/** A shell whose child ignores the soft end. */
async function startStubbornTree(): Promise<ReturnType<typeof spawn> & { pid: number }> {
  // The background loop inherits the ignored TERM, and the shell then takes back the default for
  // itself. SIGTERM therefore ends the shell but not the loop, and 'ready' comes only once both
  // are set up.
  const script = `trap '' TERM; (while :; do sleep 0.1; done) & trap - TERM; echo ready; wait`;
  const child = spawn('/bin/sh', ['-c', script], { detached: true, stdio: ['ignore', 'pipe', 'ignore'] });
  await once(child.stdout, 'data');
  child.stdout.destroy();
  return child as typeof child & { pid: number };
}

test('a tree outlives the soft end while a descendant ignores it, but not the forced one', async () => {
  const child = await startStubbornTree();
  // Listening starts before the signal is sent, since an exit that came earlier would never be
  // seen.
  const exit = once(child, 'exit');
  await killProcessTree(child);
  await exit;
  expect(posixProcessGroupExists(child.pid)).toBe(true);
  await killProcessTree(child, 'SIGKILL');
  await expect.poll(() => posixProcessGroupExists(child.pid)).toBe(false);
});

test('a descendant that leads a group of its own ends with the tree', async () => {
  // The inner shell leads a new group and prints its own id, so a signal to the outer group alone
  // would miss it and its `sleep`.
  const script = `setsid sh -c 'echo $$; sleep 1000 & wait' & wait`;
  const child = spawn('/bin/sh', ['-c', script], { detached: true, stdio: ['ignore', 'pipe', 'ignore'] });
  const [first] = (await once(child.stdout, 'data')) as [Buffer];
  const stray = Number(String(first));
  expect(posixProcessGroupExists(stray)).toBe(true);
  expect(await endProcessTree(child, { graceMs: 1000, confirmMs: 1000, label: 'shell' })).toBe(true);
  await expect.poll(() => posixProcessGroupExists(stray)).toBe(false);
});

test.runIf(process.platform === 'linux')('a browser that the tree opened for the person outlives it', async () => {
  const folder = makeProject({ 'xdg-open': '#!/bin/sh\nsleep 1000 & echo $!; wait' });
  chmodSync(join(folder, 'xdg-open'), 0o755);
  // `setsid` separates this script from the tree just as in the test before; what differs is that
  // the program is called `xdg-open`.
  const script = `setsid ${folder}/xdg-open & wait`;
  const child = spawn('/bin/sh', ['-c', script], { detached: true, stdio: ['ignore', 'pipe', 'ignore'] });
  const [first] = (await once(child.stdout, 'data')) as [Buffer];
  const browser = Number(String(first));
  expect(await endProcessTree(child, { graceMs: 0, confirmMs: 1000, label: 'shell' })).toBe(true);
  // State S is a sleeping process, so the browser is still there and not merely an uncollected id.
  expect(readFileSync(`/proc/${browser}/stat`, 'latin1')).toContain('(sleep) S');
  process.kill(browser, 'SIGTERM');
});

test.runIf(process.platform === 'linux')(
  'a group whose processes replace one another is never taken for empty',
  async () => {
    // The script starts itself again in the background and exits, so its members change all the
    // time and a list of processes may name only ended ones.
    const folder = makeProject({ next: '#!/bin/sh\n"$0" &\n' });
    chmodSync(join(folder, 'next'), 0o755);
    const child = spawn(join(folder, 'next'), { detached: true, stdio: 'ignore' });
    await once(child, 'exit');
    const answers = Array.from({ length: 40 }, () => posixProcessGroupExists(child.pid!));
    // The chain is killed before the answers are checked, because a failed check would otherwise
    // leave it running.
    signalProcessGroup(child.pid!, 'SIGKILL');
    expect(answers).not.toContain(false);
    await expect.poll(() => posixProcessGroupExists(child.pid!)).toBe(false);
  },
);

test('the id of a group that is empty is never signalled again', async () => {
  const child = spawn('/bin/sh', ['-c', ''], { detached: true, stdio: 'ignore' });
  // Must come before the exit it listens for. Its listener runs ahead of the one below, so the
  // group is already marked as empty when the wait is over.
  watchProcessGroup(child);
  await once(child, 'exit');
  expect(ownsProcessGroup(child)).toBe(false);
  // The spy starts only now, as the watch itself calls `process.kill` with signal 0.
  const kill = vi.spyOn(process, 'kill');
  await killProcessTree(child);
  await terminateProcessTree(child, true);
  expect(kill).not.toHaveBeenCalled();
  kill.mockRestore();
});

test('no id can address this application, or every process', () => {
  for (const pid of [0, 1, -1, 1.5, Number.NaN]) expect(() => signalProcessGroup(pid, 'SIGTERM')).toThrow(TypeError);
});

test('a child that never started is left alone, or only told itself', async () => {
  const kill = vi.fn(() => true);
  await killProcessTree({ pid: undefined, kill });
  expect(kill).not.toHaveBeenCalled();
  // Without an id there is no group to signal, so the forced end falls back to the child's own
  // `kill`, while the soft request above returns early.
  await terminateProcessTreeSettled({ pid: undefined, kill }, true);
  expect(kill).toHaveBeenCalledExactlyOnceWith('SIGKILL');
});

test('the last attempt at shutdown ends survivors; what is gone is forgotten', async () => {
  const child = await startStubbornTree();
  watchProcessGroup(child);
  rememberSurvivingProcess(child, 'build --watch');
  expect(survivingProcesses()).toEqual([{ pid: child.pid, command: 'build --watch', since: expect.any(Number) }]);
  const exit = once(child, 'exit');
  // The loop ignores SIGTERM, so an empty answer here takes a forced end.
  expect(await terminateSurvivingProcesses()).toEqual([]);
  await exit;
  expect(survivingProcesses()).toEqual([]);
});
