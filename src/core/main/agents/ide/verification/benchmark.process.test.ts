/*
 * Runs the snapshot benchmark on a leased workspace whose change makes a simulated program faster,
 * and expects the verdict "improved". The process is replaced by a function that sleeps as long as
 * a file in its working directory says, so the two sides differ only in that file. A second run
 * with another digest must be refused.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { ProfilePlan } from '#contracts/shared/developer/profiling/plans.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import { OWNER, TestLeases, valueOf } from '../../workspace/testing.ts';
import { runIdeSnapshotBenchmark } from './benchmark.ts';

const OUTPUT = '.vorn-profiles/run.cpuprofile';

test('a faster change is told from a slower one, on fresh copies of both sides', { timeout: 120_000 }, async () => {
  // The origin keeps 60 ms while the lease is changed to 5 ms, a gap wide enough to outweigh timer
  // noise.
  const leases = new TestLeases({ 'delay.txt': '60' });
  const { leaseId } = await leases.open();
  valueOf(await leases.host.writeFile(OWNER, leaseId, { path: 'delay.txt', content: '5' }));
  // The scan must come after the write, because its digest identifies the change that the
  // benchmark is asked to measure.
  const { review } = valueOf(await leases.host.scan(OWNER, leaseId));
  const artifactDigest = review!.changeSetDigest;
  const { signal } = new AbortController();
  const attempt = {
    leases: leases.host,
    owner: OWNER,
    leaseId,
    originRoot: leases.origin.root,
    taskId: 'task',
    attemptId: 'attempt',
    artifactDigest,
    signal,
    current: () => undefined,
  };
  /** The program takes as long as its file says. */
  const execute: ExecuteProcess = async (_command, _args, options) => {
    // The working directory is all that tells one side from the other: a copy of the origin sleeps
    // 60 ms, a copy of the change 5 ms.
    const { cwd } = options!;
    await sleep(Number(readFileSync(path.join(cwd!, 'delay.txt'), 'utf8')));
    mkdirSync(path.join(cwd!, path.dirname(OUTPUT)), { recursive: true });
    // Leaves a file at the plan's output path, as a real profiler would.
    writeFileSync(path.join(cwd!, OUTPUT), '{}');
    return { code: 0, stdout: '', stderr: '' };
  };
  // No tests are discovered, which leads to the "unverified" result checked below.
  const service = { discover: async () => [] };
  const inputs = {
    attempt,
    plan: {
      contractVersion: 1,
      profiler: 'node-cpu-prof',
      label: 'Run',
      command: process.execPath,
      args: [],
      cwd: '',
      outputPath: OUTPUT,
      format: 'cpuprofile',
    } satisfies ProfilePlan,
    configurationId: 'configuration',
    environment: {},
    tests: { forIdeSnapshot: async () => ({ service, signal, dispose: async () => undefined }) as never },
    execute,
  };
  const { assessment, tests, beforeRunIds, generationProofs } = await runIdeSnapshotBenchmark(inputs);
  expect(assessment).toMatchObject({ outcome: 'improved' });
  // No test has run, which is no success.
  expect(tests).toBe('unverified');
  expect([beforeRunIds.length, generationProofs.length]).toEqual([7, 15]);

  // Everything but the digest stays the same, so the refusal can only come from its mismatch with
  // the scanned change.
  const changed = runIdeSnapshotBenchmark({
    ...inputs,
    attempt: { ...attempt, artifactDigest: `sha256:${'0'.repeat(64)}` },
  });
  await expect(changed).rejects.toThrow('ide_performance_review_changed');
});
