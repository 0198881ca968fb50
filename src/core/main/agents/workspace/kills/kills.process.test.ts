/*
 * Proves that an apply survives the sudden death of its process at any of its renames, links and
 * unlinks. For each round a fresh reviewed lease is made, a separate process applies it, and
 * strace kills that process at a chosen call of a chosen thread. A new host then opens the same
 * store, settles what it finds, and the project must equal the tree before or after the change,
 * never a mix. The count of the call rises by one until the apply gets through unharmed, which
 * ends that kind of call.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Readable } from 'node:stream';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import type { LeaseRecoveryAction } from '#contracts/shared/ai-tasks/leases.ts';
import { bundled } from '#test/bundled.ts';
import { program } from '#test/program.ts';
import { memoryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { readTree } from '../../containment/apply/testing.ts';
import { OWNER, valueOf } from '../testing.ts';
import { AFTER, BEFORE, LEASE, type ReviewedLease, reviewedLease, startLeaseHost } from './reviewed-lease.ts';

/** Each with its names on other processors. The tracer counts them apart. */
const CALLS = ['rename,renameat,renameat2', 'link,linkat', 'unlink,unlinkat'];
const APPLY_PROCESS = new URL('apply-process.ts', import.meta.url);

/**
 * The text is gathered over chunks, since a match may be split between two of them. The listener
 * stays after the match and keeps the pipe drained, so the process can't block on a full one; a
 * later end changes nothing.
 */
async function until(stream: Readable, wanted: RegExp): Promise<RegExpExecArray> {
  const found = Promise.withResolvers<RegExpExecArray>();
  let text = '';
  stream.on('data', (chunk: unknown) => {
    text += String(chunk);
    const match = wanted.exec(text);
    if (match) found.resolve(match);
  });
  stream.on('end', () => found.reject(new Error(`It ended without ${wanted}: ${text}`)));
  return await found.promise;
}

/**
 * `count` begins at 1: with `link,linkat` and 3, the process dies at the third such call of that
 * thread.
 */
interface Kill {
  readonly thread: 'main' | 'worker';
  readonly call: string;
  readonly count: number;
}

/** Kills the host before a thread makes a call for the so many-eth time. Answers false if it never does. */
async function killApply({ storeRoot, input }: ReviewedLease, { thread, call, count }: Kill): Promise<boolean> {
  const strace = program('strace');
  const facts = [storeRoot, input.originRoot, input.changeSet.digest];
  // With a single pool thread, all asynchronous file work runs on the one worker whose id the
  // process prints, so tracing that thread misses none of it.
  const host = spawn(process.execPath, ['--no-warnings', fileURLToPath(bundled(APPLY_PROCESS)), ...facts], {
    env: { ...process.env, UV_THREADPOOL_SIZE: '1' },
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  // Listened for before anything is awaited, or an early exit would go unnoticed and the wait
  // below would never end.
  const ended = once(host, 'exit');
  const [, main = '', worker = ''] = await until(host.stdout, /^(\d+) (\d+)\n/);
  const kill = ['-e', `trace=${call}`, '-e', `inject=${call}:signal=KILL:when=${count}`];
  const tracer = spawn(strace, ['-p', thread === 'main' ? main : worker, ...kill], {
    stdio: ['ignore', 'ignore', 'pipe'],
  });
  const detached = once(tracer, 'exit');
  // The process waits for input before it applies. It gets its line once the tracer is attached,
  // or the first calls would go uncounted.
  await until(tracer.stderr, /attached/);
  host.stdin.end('go\n');
  const [, signal] = (await ended) as [number | null, NodeJS.Signals | null];
  await detached;
  return signal === 'SIGKILL';
}

/**
 * Gives back the state in which the new host found the lease, before anything was resolved.
 */
async function recover({ storeRoot, input }: ReviewedLease, wanted: LeaseRecoveryAction): Promise<string> {
  const host = startLeaseHost(storeRoot, input);
  try {
    const { state } = valueOf(await host.status(OWNER, LEASE));
    // In another state there is nothing to decide: the apply had not begun to matter, or it was
    // complete. The checks below hold for both.
    if (state === 'recovery-required') {
      const { applied } = valueOf(await host.resolveRecovery(OWNER, LEASE, wanted));
      expect(applied).toBe(wanted === 'continue-apply');
    }
    const view = valueOf(await host.status(OWNER, LEASE));
    expect(view.state).toBe(view.applied ? 'closed' : 'awaiting-review');
    expect(readTree(input.originRoot)).toEqual(view.applied ? AFTER : BEFORE);
    return state;
  } finally {
    host.dispose();
  }
}

const WAYS = ['continue-apply', 'rollback-apply'] as const;

/** The main thread puts the project's files in their places, the other one writes the journal and the records. */
test.each(['main', 'worker'] as const)(
  'after a kill -9 before any rename, link or unlink of the %s thread, an apply is finished or taken back exactly',
  { timeout: 600_000 },
  async (thread) => {
    const kills: string[] = [];
    for (const call of CALLS) {
      for (let count = 1, isKilled = true; isKilled; count += 1) {
        // The main thread's kills are each tried with both ways. The worker's take turns to save
        // time: count 1 rolls back, count 2 continues, count 3 rolls back again.
        for (const wanted of thread === 'main' ? WAYS : [WAYS[count % 2]!]) {
          const world = await reviewedLease(memoryFolder());
          // The host that prepared the lease lets go first, so that the apply process works on the
          // store alone.
          world.host.dispose();
          isKilled = await killApply(world, { thread, call, count });
          const state = await recover(world, wanted);
          if (isKilled) kills.push(`${call.split(',', 1)[0]} ${state}`);
          else expect(state).toBe('closed');
        }
      }
    }
    // Guards against a test that passes without killing: if the tracer never struck, each loop
    // would end after its first round with no kills at all.
    expect(kills.length, kills.join()).toBeGreaterThan(8);
  },
);
