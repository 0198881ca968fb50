/** Whether a reviewed change makes the program faster that the person profiled last. */
import { createHash } from 'node:crypto';
import { realpathSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import {
  assessIdeBenchmark,
  type IdeBenchmarkVerification,
  validateIdeBenchmarkVerification,
} from '#contracts/shared/ai-tasks/ide/benchmark.ts';
import { canonicalJson2 } from '#contracts/shared/json/canonical.ts';
import type { ProfilePlan } from '#contracts/shared/developer/profiling/plans.ts';
import { passes } from '#core/shared/lifecycle/passes.ts';
import {
  createIdeSnapshotProfileOwner,
  profilePlanForIdeSnapshot,
} from '../../../developer/insights/profiling/ide-snapshot.ts';
import type { ProfileRunOwner } from '../../../developer/insights/profiling/runs/run-owner.ts';
import type { TestPrepareService } from '../../../developer/test/test-prepare-service.ts';
import { readAuthorizedFileBounded } from '../../../filesystem/reads/authorized-read.ts';
import { isSameFsPath } from '../../../platform/paths/comparable-path.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import { BENCHMARK_RUNS, PROFILER_TOOL_BYTES } from '../limits.ts';
import { runCopyTests, type TestOutcome } from './copy-tests.ts';
import { type ReviewedAttempt, ReviewedCopies } from './reviewed-copies.ts';

export interface SnapshotBenchmarkInputs {
  readonly attempt: ReviewedAttempt;
  /** Of the last profile that the person ran to its end. */
  readonly plan: ProfilePlan;
  /**
   * The id that prepare expects; a measurement asked for under any other id is refused.
   */
  readonly configurationId: string;
  readonly environment: Environment;
  readonly tests: Pick<TestPrepareService, 'forIdeSnapshot'>;
  readonly execute: ExecuteProcess;
}

/** One measured run, ready to begin in a copy of its own. */
export interface PreparedMeasurement {
  readonly owner: ProfileRunOwner;
  readonly plan: ProfilePlan;
  /**
   * Taken from the plan as it was before it moved into a copy, so both sides carry the same digest
   * although their directories differ.
   */
  readonly configurationDigest: string;
  readonly environmentDigest: string;
  readonly runIdPrefix: string;
  /** How long the program itself has run, in milliseconds. */
  readonly elapsed: () => number;
  /**
   * Gives the copy back. Whoever receives the measurement owns the copy and has to call this on
   * success and on failure alike, as measure does in its finally block.
   */
  readonly release: () => Promise<void>;
  /** Whether the tools are still those of the first run. */
  readonly revalidate: () => Promise<boolean>;
}

export interface SnapshotBenchmarkRunner {
  /** A variant whose name ends in ":baseline" lacks the change. */
  prepare(variant: string, configurationId: string, signal: AbortSignal): Promise<PreparedMeasurement>;
  tests(variant: string, signal: AbortSignal): Promise<TestOutcome>;
}

function digestOf(value: string | Uint8Array): string {
  return `sha256:${createHash('sha256').update(value).digest('hex')}`;
}

/** A runtime is larger than what is worth reading before each run. It is known by its file. */
async function imageOf(tool: string): Promise<string> {
  // With bigint the inode and the nanosecond time keep their full precision, and mtimeNs exists in
  // no other mode.
  const { size, dev, ino, mtimeNs } = await stat(tool, { bigint: true });
  // A tool of exactly the limit is still read and hashed. Above it, device, inode, size and
  // modification time stand for the content, so a large runtime that was merely rewritten with the
  // same bytes counts as changed.
  if (size > PROFILER_TOOL_BYTES) return [dev, ino, size, mtimeNs].join(':');
  // Accepts nothing but the tool's own path; any other candidate ends the read with a throw.
  const authorize = (candidate: string): string => {
    if (isSameFsPath(candidate, tool)) return candidate;
    throw new Error('ide_performance_tool_changed');
  };
  const { bytes } = await readAuthorizedFileBounded(tool, authorize, PROFILER_TOOL_BYTES);
  return digestOf(bytes);
}

/** The tools by their real paths. */
async function toolImages({ command, postprocess, recorder }: ProfilePlan): Promise<ReadonlyMap<string, string>> {
  // A plan need not have a postprocess step or a recorder, so their commands may be undefined and
  // are dropped here.
  const commands = [command, postprocess?.command, recorder?.command].filter((each) => each !== undefined);
  // A bare command name such as "node" has no path to resolve and gets no image. The set makes two
  // commands that lead to the same real file one entry, which is then read once.
  const tools = new Set(commands.filter((each) => path.isAbsolute(each)).map((each) => realpathSync(each)));
  return new Map(await Promise.all([...tools].map(async (tool) => [tool, await imageOf(tool)] as const)));
}

/** The copies of one benchmark, as its driver uses them. */
export async function snapshotBenchmarkRunner(
  copies: ReviewedCopies,
  inputs: Omit<SnapshotBenchmarkInputs, 'attempt'>,
): Promise<SnapshotBenchmarkRunner> {
  const { plan, configurationId: expectedId, environment, tests, execute } = inputs;
  const { originRoot, taskId, attemptId, artifactDigest, current } = copies.attempt;
  // Taken once, before any run, so that each later revalidate compares against the same first
  // state and not against the run before it.
  const images = await toolImages(plan);
  const environmentDigest = digestOf(canonicalJson2({ ...environment }));
  // Turns the check that throws into the yes-or-no answer that the authorities below take.
  const isCurrent = (): boolean => passes(current);

  return {
    async prepare(variant, configurationId, signal) {
      if (configurationId !== expectedId) throw new Error('ide_performance_configuration_changed');
      // The suffix alone picks the side: "run:baseline" opens the baseline, while "run:candidate"
      // and every other name open the candidate.
      const copy = await copies.open(variant.endsWith(':baseline') ? 'baseline' : 'candidate');
      try {
        const { directory } = copy;
        // The plan names places in the project, so its paths have to be moved to the copy;
        // otherwise the run would measure the project's own files and both sides would come out
        // alike.
        const moved = profilePlanForIdeSnapshot(plan, realpathSync.native(originRoot), directory);
        // Arrays compare by identity, so the arguments are held as JSON text and matched by
        // content.
        const program = JSON.stringify(moved.args);
        // Stays 0 until the program has run to its end. Should the same command run more than
        // once, the last run counts.
        let elapsed = 0;
        // The owner starts its processes through this wrapper. Each is passed on unchanged, but
        // time is kept just for the one whose command and arguments are those of the moved plan,
        // so a postprocess step with a command of its own adds nothing to the figure.
        const timed: ExecuteProcess = async (command, args, options) => {
          const startedAt = performance.now();
          const result = await execute(command, args, options);
          const isProgram = command === moved.command && JSON.stringify(args) === program;
          if (isProgram) elapsed = performance.now() - startedAt;
          return result;
        };
        // Names both roots: the project that the work belongs to and the copy in which it runs.
        const authority = { originRoot, snapshotRoot: directory, taskId, attemptId, signal, isCurrent };
        return {
          owner: await createIdeSnapshotProfileOwner(authority, timed, environment),
          plan: moved,
          configurationDigest: digestOf(JSON.stringify(plan)),
          environmentDigest,
          runIdPrefix: copy.report.generationId,
          // A function and not a number, because the value is set long after this object was
          // returned. Read it once the run has ended.
          elapsed: () => elapsed,
          release: copy.release,
          // The attempt is checked at the start and again after each read, since it can lapse
          // during the wait. A lapsed attempt throws, whereas a changed tool answers false.
          async revalidate() {
            current();
            for (const [tool, image] of images) {
              const now = await imageOf(tool);
              current();
              if (now !== image) return false;
            }
            return true;
          },
        };
      } catch (error) {
        // The caller has received nothing yet that it could release, so a failed preparation must
        // give the copy back here.
        await copy.release();
        throw error;
      }
    },
    // The variant is ignored: the tests run on the candidate whatever name is passed.
    tests: (_variant, signal) =>
      copies.with('candidate', async ({ directory, report }) => {
        // Ties the test run to the exact generation of the copy and to the reviewed artifact.
        const verification = { subject: 'candidate', generationDigest: report.digest, artifactDigest };
        const authority = { originRoot, snapshotRoot: directory, taskId, attemptId, signal, isCurrent, verification };
        const copy = await tests.forIdeSnapshot(authority);
        try {
          const { outcome } = await runCopyTests({ ...copy, directory, revision: report.digest, current });
          return outcome;
        } finally {
          await copy.dispose();
        }
      }),
  };
}

interface Measurement {
  readonly runId: string;
  readonly elapsed: number;
}

/**
 * Takes one measurement from preparation to release. The copy is held for this one run, so nothing
 * that a run leaves behind in it reaches the next.
 */
async function measure(
  runner: SnapshotBenchmarkRunner,
  variant: string,
  configurationId: string,
  signal: AbortSignal,
): Promise<Measurement> {
  const { owner, plan, runIdPrefix, elapsed, release, revalidate } = await runner.prepare(
    variant,
    configurationId,
    signal,
  );
  try {
    const { runId, diagnostics } = await owner.start(plan, revalidate, signal);
    // Comes before the outcome is judged, so that a cancelled run ends as an abort and not as a
    // failed measurement.
    signal.throwIfAborted();
    if (diagnostics.outcome !== 'completed') throw new Error('ide_performance_run_failed');
    // The elapsed time is read after start has settled, when the wrapper has stored it. The prefix
    // keeps runs of different copies apart: generation "g2" and run "r1" give "g2:r1".
    return { runId: `${runIdPrefix}:${runId}`, elapsed: elapsed() };
  } finally {
    await release();
  }
}

/** Measures both sides by turns, so that a machine that slows down slows both. */
export async function runIdeSnapshotBenchmark(inputs: SnapshotBenchmarkInputs): Promise<IdeBenchmarkVerification> {
  const { attempt, configurationId } = inputs;
  const { signal } = attempt;
  const copies = new ReviewedCopies(attempt);
  const runner = await snapshotBenchmarkRunner(copies, inputs);
  const sides = { baseline: [] as Measurement[], candidate: [] as Measurement[] };
  // With BENCHMARK_RUNS at 3 the order would be baseline, candidate, baseline, candidate,
  // baseline, candidate, which leaves three measurements on each side. Each run is awaited before
  // the next begins, so that two runs don't compete for the machine.
  for (let run = 0; run < BENCHMARK_RUNS; run += 1) {
    for (const side of ['baseline', 'candidate'] as const) {
      sides[side].push(await measure(runner, `run:${side}`, configurationId, signal));
    }
  }
  // The tests follow the last measurement, so their load can't disturb a timing.
  const tests = await runner.tests('run:candidate', signal);
  const elapsedOf = (measured: readonly Measurement[]): number[] => measured.map(({ elapsed }) => elapsed);
  const runIdsOf = (measured: readonly Measurement[]): string[] => measured.map(({ runId }) => runId);
  // Put together last, because the proofs are copied out at this moment and have to cover the copy
  // that the tests used too. Run ids stay in the order of the measurements.
  const verification = {
    assessment: assessIdeBenchmark(elapsedOf(sides.baseline), elapsedOf(sides.candidate)),
    beforeRunIds: runIdsOf(sides.baseline),
    afterRunIds: runIdsOf(sides.candidate),
    tests,
    generationProofs: [...copies.proofs],
  };
  // The record is checked as a whole before it leaves, so a caller gets either a valid record or
  // an error.
  if (!validateIdeBenchmarkVerification(verification)) throw new Error('ide_performance_record_invalid');
  return verification;
}
