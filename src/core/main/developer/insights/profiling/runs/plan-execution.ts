import type { ProfilePlan } from '#contracts/shared/developer/profiling/plans.ts';
import { PerfStacks } from '#core/shared/developer/insights/profile-parser/collapsed.ts';
import { atomicWriteTextFile } from '../../../../filesystem/durable/atomic-write.ts';
import { isSameFsPath } from '../../../../platform/paths/comparable-path.ts';
import type { ExecutionOptions, ExecutionResult } from '../../../../platform/process/execution.ts';
import type { ExecuteProcess } from '../../../../platform/process/process-execution.ts';
import { MAX_FAILURE_CHARS, RECORDER_TIMEOUTS_MS } from '../limits.ts';

export interface PlanExecutionOptions extends Pick<ExecutionOptions, 'env'> {
  readonly cwd: string;
  readonly signal: AbortSignal;
  readonly timeoutMs: number;
}

/** A recording may still be running. `cause` is the first failure of the execution. */
export class ProfileRecordingCleanupError extends Error {
  readonly launchResult: ExecutionResult | undefined;

  constructor(cause: unknown, launchResult: ExecutionResult | undefined) {
    super('Profile recording cleanup failed', { cause });
    this.name = 'ProfileRecordingCleanupError';
    this.launchResult = launchResult;
  }
}

/** The recording is whole, but could not be read. */
export class ProfileConversionError extends Error {
  readonly result: ExecutionResult;

  constructor(reason: string, result: ExecutionResult) {
    super(reason.slice(-MAX_FAILURE_CHARS));
    this.name = 'ProfileConversionError';
    this.result = result;
  }
}

/** Runs the steps of a plan, and answers the result of the one that decided. */
export async function executeProfilePlan(
  plan: ProfilePlan,
  exec: ExecuteProcess,
  options: PlanExecutionOptions,
  authorizeOutput: () => string,
): Promise<ExecutionResult> {
  const { recorder, postprocess } = plan;
  const { signal, cwd } = options;
  let isRecording = false;
  let launched: ExecutionResult | undefined;

  async function runSteps(): Promise<ExecutionResult> {
    signal.throwIfAborted();
    if (recorder) {
      // A start that is stopped half-way may have begun a recording that outlives it.
      const { signal: _uninterrupted, ...rest } = options;
      const started = await exec(recorder.command, recorder.startArgs, {
        ...rest,
        timeoutMs: RECORDER_TIMEOUTS_MS.start,
      });
      if (started.code !== 0) return started;
      isRecording = true;
      signal.throwIfAborted();
    }
    // Nobody reads what the program prints, and it must not be stopped for printing much.
    const run = await exec(plan.command, plan.args, { ...options, stdio: 'ignore' });
    launched = run;
    signal.throwIfAborted();
    if (recorder) {
      const timeoutMs = RECORDER_TIMEOUTS_MS.stop;
      const stopped = await exec(recorder.command, recorder.stopArgs, { ...options, timeoutMs });
      if (stopped.code !== 0) return stopped;
      isRecording = false;
    }
    if (!postprocess) return run;
    // Many a program ends with a code of its own, or crashes: what it did until then is recorded all the same.
    const converted = await convert(postprocess, exec, options, authorizeOutput).catch((error: unknown) => {
      if (run.code === 0 || signal.aborted) throw error;
      return run;
    });
    return run.code === 0 ? converted : run;
  }

  async function cancelRecording(firstFailure?: unknown): Promise<void> {
    if (!recorder || !isRecording) return;
    try {
      const timeoutMs = RECORDER_TIMEOUTS_MS.cancel;
      const { code } = await exec(recorder.command, recorder.cancelArgs, { cwd, timeoutMs });
      if (code !== 0) throw new Error('Profile recording cleanup failed');
    } catch (error) {
      throw new ProfileRecordingCleanupError(firstFailure ?? error, launched);
    }
  }

  const result = await runSteps().catch(async (error: unknown) => {
    await cancelRecording(error);
    throw error;
  });
  await cancelRecording();
  return result;
}

/** Folds what perf prints of a recording, and writes the stacks as the artifact. */
async function convert(
  { command, args }: NonNullable<ProfilePlan['postprocess']>,
  exec: ExecuteProcess,
  options: PlanExecutionOptions,
  authorizeOutput: () => string,
): Promise<ExecutionResult> {
  const { signal } = options;
  signal.throwIfAborted();
  authorizeOutput();
  const stacks = new PerfStacks();
  const decoder = new TextDecoder();
  let failure: unknown;
  const onStdout = (chunk: Uint8Array): void => {
    if (failure !== undefined) return;
    try {
      stacks.add(decoder.decode(chunk, { stream: true }));
    } catch (error) {
      failure = error;
    }
  };
  const converted = await exec(command, args, { ...options, onStdout });
  signal.throwIfAborted();
  if (converted.code !== 0)
    throw new ProfileConversionError(converted.stderr.trim() || `exit code ${converted.code}`, converted);
  let folded: string;
  try {
    if (failure !== undefined) throw failure;
    folded = stacks.folded();
  } catch (error) {
    throw new ProfileConversionError((error as Error).message, converted);
  }
  await atomicWriteTextFile(authorizeOutput(), folded, {
    authorize(target) {
      const entry = authorizeOutput();
      // The write follows a link at its target, which the program could have left there.
      if (!isSameFsPath(target, entry)) throw new Error('Profile artifact entry is outside its exact workspace path');
      return entry;
    },
    beforePublish: () => signal.throwIfAborted(),
  });
  return converted;
}
