/** A task of the project, run in a copy of it. The person is asked before a shell reads it. */
import type { TaskEntry } from '#contracts/shared/developer/tasks.ts';
import { IdeToolError } from '#core/shared/ide/ide-tool-error.ts';
import type { ShellPreview } from '../../../developer/run/tasks/contract.ts';
import type { TaskPrepareService } from '../../../developer/run/tasks/task-prepare-service.ts';
import type { ExecutionResult } from '../../../platform/process/execution.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import { SNAPSHOT_TASK_TIMEOUT_MS } from '../limits.ts';

export interface CopyTaskAuthority {
  readonly originRoot: string;
  readonly directory: string;
  readonly taskId: string;
  readonly attemptId: string;
  readonly signal: AbortSignal;
  readonly isCurrent: () => boolean;
}

export interface PreparedCopyTask {
  /**
   * The entry as the catalogue of the copy lists it, with the label that messages can quote.
   */
  readonly entry: TaskEntry;
  /** What a shell would read; null for a program that is started as it is. */
  readonly shell: ShellPreview | null;
  /** Once. */
  run(signal: AbortSignal): Promise<ExecutionResult>;
  dispose(): void;
}

/** Stands for the task that builds the project. */
export const BUILD_PLAN = 'build';

/**
 * Prefers the default of the build group, then the group's sole member, and last any task labelled
 * "build" or ending in ": build", such as "npm: build". Two build tasks without a default are
 * ambiguous, so neither is taken for its group and the label decides.
 */
function buildTask(entries: readonly TaskEntry[]): TaskEntry | undefined {
  const builds = entries.filter(({ task }) => task.group === 'build');
  const [only, ...others] = builds;
  return (
    builds.find(({ task }) => task.isDefault) ??
    (others.length === 0 ? only : undefined) ??
    entries.find(({ label }) => label === BUILD_PLAN || label.endsWith(`: ${BUILD_PLAN}`))
  );
}

/** Null when the project has no such task. */
export async function prepareCopyTask(
  tasks: TaskPrepareService,
  execute: ExecuteProcess,
  authority: CopyTaskAuthority,
  planId: string,
): Promise<PreparedCopyTask | null> {
  const { directory, taskId, attemptId } = authority;
  let shell: ShellPreview | null = null;
  // From here on the copy of the service is held, and each way out has to dispose of it or hand
  // that duty to the caller.
  const copy = tasks.forIdeSnapshot({
    ...authority,
    // Nothing runs yet at this point. The callback keeps the preview and lets the preparation go
    // on; the caller must show the preview to the person and get consent before it calls run, as
    // checkBuild does.
    confirmShell: async (preview) => {
      shell = preview;
      return true;
    },
  });
  try {
    const { entries } = await copy.service.catalog(directory);
    // Any other plan id is the digest of a task, so a task whose definition has changed since is
    // no longer found under it.
    const entry = planId === BUILD_PLAN ? buildTask(entries) : entries.find(({ digest }) => digest === planId);
    if (!entry) {
      // The caller gets null and so has nothing to dispose of.
      copy.dispose();
      return null;
    }
    const { label, digest } = entry;
    const prepared = await copy.service.prepare({ root: directory, label, digest, file: null, inputs: {} });
    if (!prepared.ok) throw new IdeToolError(prepared.failureCode, `The task "${label}" can't be run in the copy`);
    return {
      entry,
      shell,
      async run(signal) {
        // The token from the preparation is used up here, bound to this task and attempt. When it
        // yields no launch, nothing is started.
        const launch = await copy.service.consumeForIde(prepared.runToken, taskId, attemptId);
        if (!launch) throw new IdeToolError('ide_prepared_plan_consumed', 'The task changed or was run already');
        const { command, args, cwd, env } = launch;
        // Either the caller's signal or the end of the prepared copy stops the process.
        const stopped = AbortSignal.any([signal, copy.signal]);
        return await execute(command, args, {
          cwd,
          ...(env && { env }),
          signal: stopped,
          timeoutMs: SNAPSHOT_TASK_TIMEOUT_MS,
        });
      },
      dispose: copy.dispose,
    };
  } catch (error) {
    // Covers a failure before the return; after it, disposal is up to the caller.
    copy.dispose();
    throw error;
  }
}
