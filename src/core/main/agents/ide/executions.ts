/** The runs that agents may start in their copies: each is prepared for one call, and bound to it. */
import type { Page } from '#contracts/shared/shell/index.ts';
import { IdeToolError } from '#core/shared/ide/ide-tool-error.ts';
import {
  type IdeProfileContext,
  prepareIdeSnapshotProfileExecution,
} from '../../developer/insights/profiling/ide-snapshot.ts';
import type { ProfileRunOwner } from '../../developer/insights/profiling/runs/run-owner.ts';
import type { ShellPreview } from '../../developer/run/tasks/contract.ts';
import type { TaskPrepareService } from '../../developer/run/tasks/task-prepare-service.ts';
import type { TestPrepareService } from '../../developer/test/test-prepare-service.ts';
import type { Environment } from '../../platform/process/environment.ts';
import type { ExecuteProcess } from '../../platform/process/process-execution.ts';
import { checkCurrent, type IdeToolRequest, type PreparedIdeExecution } from './call.ts';
import type { IdeDebugExecution, IdeExecutionContext, RetainDebug } from './debug/execution.ts';
import { TASK_OUTPUT_CHARS } from './limits.ts';
import { type CopyTaskAuthority, prepareCopyTask } from './verification/copy-task.ts';
import { failuresOf, prepareCopyTests, runCopyTests } from './verification/copy-tests.ts';

/** Each belongs to the window that is named. Without one its tools are refused. */
export interface IdeExecutionPorts {
  /**
   * Awaited anew for each call, with the page that made it. `ide.runTests` needs no other port.
   */
  readonly tests?: ((page: Page) => Promise<TestPrepareService>) | undefined;
  readonly tasks?: ((page: Page) => Promise<TaskPrepareService>) | undefined;
  /**
   * Two tools depend on it: without it both `ide.runTask` and `ide.profile.run` are refused, even
   * where their other ports are there.
   */
  readonly execute?: ExecuteProcess | undefined;
  readonly profileOwner?: ((page: Page, rootPath: string) => Promise<ProfileRunOwner>) | undefined;
  readonly environment?: ((page: Page, rootPath: string) => Promise<Environment>) | undefined;
  readonly prepareDebug?: IdeDebugExecution['prepare'] | undefined;
}

/** What a shell would read of a prepared task, for the question to the person. */
export const shellPreviews = new WeakMap<PreparedIdeExecution, ShellPreview>();

/**
 * What a test run and a task state alike. The four members left out are set by each preparation
 * itself.
 */
type Bound = Omit<PreparedIdeExecution, 'id' | 'execute' | 'dispose' | 'requiresShellConfirmation'>;

/**
 * Takes only the tool's name from the request. Project, root, task and attempt come from the
 * context, so no argument of a call can bind the run to another attempt.
 */
function boundTo({ tool }: IdeToolRequest, { projectId, rootPath, taskId, attemptId }: IdeExecutionContext): Bound {
  return { tool, category: 'execute', agentOrigin: true, projectId, rootPath, taskId, attemptId };
}

/**
 * Keeps the two places apart: `originRoot` is the root that the context names, `directory` is the
 * attempt's copy, where the run belongs. `signal` and `isCurrent` go along, so that an ended call
 * can still be noticed.
 */
function authorityOf(context: IdeExecutionContext, directory: string): CopyTaskAuthority {
  const { rootPath: originRoot, taskId, attemptId, signal, isCurrent } = context;
  return { originRoot, directory, taskId, attemptId, signal, isCurrent };
}

async function prepareProjectTests(
  tests: TestPrepareService,
  request: IdeToolRequest,
  context: IdeExecutionContext,
  directory: string,
): Promise<PreparedIdeExecution> {
  const { taskId, attemptId, revision } = context;
  const copy = await prepareCopyTests(tests, authorityOf(context, directory));
  return {
    ...boundTo(request, context),
    id: 'project-tests',
    requiresShellConfirmation: false,
    // `runCopyTests` is first called here, not while the run is prepared.
    async execute() {
      // Handed over as a function, so that the check can be made again while the tests are under
      // way, and not just at their start.
      const current = (): void => checkCurrent(context);
      const { outcome, passed, total, reasons, runs } = await runCopyTests({ ...copy, directory, revision, current });
      // Each run has roots of its own; the failures of all runs become one flat list beside the
      // totals.
      const failures = runs.flatMap(({ roots }) => failuresOf(roots));
      return {
        planId: 'project-tests',
        agentOrigin: true,
        taskId,
        attemptId,
        outcome,
        passed,
        total,
        reasons,
        failures,
      };
    },
    dispose: copy.dispose,
  };
}

async function prepareSnapshotTask(
  tasks: TaskPrepareService,
  execute: ExecuteProcess,
  request: IdeToolRequest,
  context: IdeExecutionContext,
  directory: string,
): Promise<PreparedIdeExecution> {
  // Made text without a check of its own: the lookup below decides whether there is such a task.
  const planId = String(request.args['planId']);
  const { taskId, attemptId } = context;
  const task = await prepareCopyTask(tasks, execute, authorityOf(context, directory), planId);
  // Has another code than the refusals in `prepareIdeExecution`: here the tool can run, but the
  // plan that was asked for is not there.
  if (!task) throw new IdeToolError('ide_prepared_plan_unavailable', 'The project has no such task');
  // Held in a constant, not returned at once, because the same object is the key of its shell
  // preview below.
  const prepared: PreparedIdeExecution = {
    ...boundTo(request, context),
    id: planId,
    requiresShellConfirmation: task.shell !== null,
    async execute(stopped) {
      const { code, stdout, stderr } = await task.run(stopped);
      // Keeps the end of each text, and each has its own allowance of 16,384 units: of a `stdout`
      // with 20,000 the first 3,616 are dropped, while a `stderr` of 100 stays whole.
      const output = [stdout, stderr].map((text) => text.slice(-TASK_OUTPUT_CHARS));
      const { label } = task.entry;
      // A failing program is an answer and not an error: its exit code is passed on unjudged,
      // together with its output.
      return {
        planId,
        agentOrigin: true,
        taskId,
        attemptId,
        label,
        exitCode: code,
        stdout: output[0],
        stderr: output[1],
      };
    },
    // The async wrapper gives a promise whatever the task returns, and turns a throw into a
    // rejection.
    dispose: async () => task.dispose(),
  };
  // The object itself is the key, so whoever holds the prepared run can look up its preview, and
  // the entry does not keep the run in memory.
  if (task.shell) shellPreviews.set(prepared, task.shell);
  return prepared;
}

/** `directory` is the attempt's copy; null when the attempt may run nothing there. */
export async function prepareIdeExecution(
  ports: IdeExecutionPorts,
  page: Page,
  request: IdeToolRequest,
  context: IdeExecutionContext,
  directory: string | null,
  retain: RetainDebug,
): Promise<PreparedIdeExecution> {
  const unavailable = 'ide_prepared_execution_unavailable';
  // Comes before any look at the tool, so without a copy even debugging is refused, and no port is
  // called.
  if (directory === null) throw new IdeToolError(unavailable, 'No canonical snapshot execution authority');
  const { tool } = request;
  const { tests, tasks, execute, profileOwner, environment, prepareDebug } = ports;
  const { rootPath } = context;
  // Each branch asks for the tool and its ports together. A tool that lacks one matches no branch
  // and reaches the last throw: `ide.runTask` with `tasks` but without `execute` ends there.
  if (tool === 'ide.runTests' && tests) {
    return await prepareProjectTests(await tests(page), request, context, directory);
  }
  if (tool === 'ide.runTask' && tasks && execute) {
    return await prepareSnapshotTask(await tasks(page), execute, request, context, directory);
  }
  if (tool === 'ide.profile.run' && execute && profileOwner && environment) {
    // Changes nothing at run time; the compiler checks here that the context has all that a
    // profile run needs.
    const profiled: IdeProfileContext = context;
    // Owner and environment are those of the project's root, while the copy is passed on
    // separately as `directory`.
    const owner = await profileOwner(page, rootPath);
    const variables = await environment(page, rootPath);
    return await prepareIdeSnapshotProfileExecution(request, profiled, directory, owner, execute, variables);
  }
  // One port prepares all tools with this prefix, and it alone is given `retain`.
  if (tool.startsWith('ide.debug.') && prepareDebug) {
    return await prepareDebug(page, request, context, directory, retain);
  }
  throw new IdeToolError(unavailable, 'Canonical prepared execution is unavailable for this tool');
}
