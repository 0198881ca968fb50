/*
 * Checks the descriptor audit against a made-up `/proc` folder, and the survivor probes against a
 * fake `ps` and the real `/proc`. The audit cases share one host, one wrapper and one program, and
 * differ in the third process they add. Its descriptors or its scope alone then decide the
 * verdict.
 */
import { chmodSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { createLinuxDescriptorAudit } from './descriptor-audit.ts';
import { createLinuxScopeProbe, createProcessGroupProbe } from './process-probes.ts';

interface FakeProcess {
  readonly program?: string;
  readonly scope?: string;
  readonly links: Readonly<Record<number, string>>;
}

/**
 * The links may lead nowhere: the audit reads only their text, as it does with real descriptors.
 */
function processFolder(processes: Readonly<Record<string, FakeProcess>>): string {
  const proc = temporaryFolder();
  for (const [pid, { program = 'node', scope = 'vorn-agent-a1.scope', links }] of Object.entries(processes)) {
    mkdirSync(join(proc, pid, 'fd'), { recursive: true });
    writeFileSync(join(proc, pid, 'cgroup'), `0::/user.slice/${scope}\n`);
    symlinkSync(`/usr/bin/${program}`, join(proc, pid, 'exe'));
    for (const [fd, target] of Object.entries(links)) symlinkSync(target, join(proc, pid, 'fd', fd));
  }
  return proc;
}

/**
 * Stands under `self` as the auditing process. `pipe:[1]` is planned because the root process has
 * it in slot 0, while `socket:[7]` must not turn up in the run. The eventfd is not compared, as
 * its text is the same in every process.
 */
const HOST: FakeProcess = { scope: 'app', links: { 0: 'pipe:[1]', 7: 'socket:[7]', 8: 'anon_inode:[eventfd]' } };
/**
 * Slot 3 no longer leads to the channel here, so the audit has to take `socket:[30]` from slot 3
 * of the program.
 */
const WRAPPER: FakeProcess = { program: 'bwrap', links: { 0: 'pipe:[1]', 3: 'anon_inode:[eventfd]' } };
const PROGRAM: FakeProcess = { links: { 0: 'pipe:[1]', 3: 'socket:[30]', 4: 'anon_inode:[eventfd]' } };

test.each<[string, Readonly<Record<string, FakeProcess>>, string | null]>([
  ['planned descriptors only', { 10: WRAPPER, 11: PROGRAM }, null],
  [
    'a socket of the host',
    { 10: WRAPPER, 11: PROGRAM, 12: { links: { 9: 'socket:[7]' } } },
    'a process of the tree holds a descriptor MAIN holds (socket)',
  ],
  [
    'a second holder of the channel',
    { 10: WRAPPER, 11: PROGRAM, 12: { links: { 5: 'socket:[30]' } } },
    'the model channel is held by 2 processes of the tree',
  ],
  ['a process of another run', { 10: WRAPPER, 11: PROGRAM, 12: { ...HOST, scope: 'vorn-agent-a12.scope' } }, null],
])('the audit of a run with %s', async (_, members, issue) => {
  // The label `a1` is also the start of `a12`: a match by prefix would pull in the other run and
  // report its `socket:[7]`.
  const audit = createLinuxDescriptorAudit(processFolder({ self: HOST, ...members }));
  expect(await audit.audit(10, 'a1', 3)).toBe(issue);
  expect(await audit.audit(10, undefined, 3)).toBe('the tree has no scope label to audit');
});

test('the survivors of a process group are its members that have not ended', async () => {
  const ps = join(temporaryFolder(), 'ps');
  // Process 41 has ended but is not yet reaped, and 43 belongs to group 400, which only starts
  // like 40. Both must drop out.
  writeFileSync(ps, '#!/bin/sh\nprintf "  40   40 Ss\\n  41   40 Z+\\n  42   40 R\\n  43  400 S\\n"\n');
  chmodSync(ps, 0o755);
  expect(await createProcessGroupProbe(ps).survivors(40)).toEqual([40, 42]);
  // A `ps` that can't be run gives -1 and not an empty list, which would read as a run with nobody
  // left.
  expect(await createProcessGroupProbe(`${ps}-absent`).survivors(40)).toEqual([-1]);
});

test.runIf(process.platform === 'linux')('a run without a scope is known by its first process', async () => {
  expect(await createLinuxScopeProbe().survivors(process.pid)).toEqual([process.pid]);
  // With a label, the given process doesn't count by itself: it is alive, yet a scope without
  // members yields none.
  expect(await createLinuxScopeProbe().survivors(process.pid, 'no-such-run')).toEqual([]);
});
