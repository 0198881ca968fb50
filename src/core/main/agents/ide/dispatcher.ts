/*
 * Routes an agent's tool call to the language reads, to a prepared execution or to the refactoring
 * executor. Executions and refactorings must first prove that they belong to the same project,
 * task and attempt as the call. Since each await gives the attempt time to end, currency is
 * checked again before the steps that matter. An execution is prepared, compared, confirmed if
 * needed, run and then disposed, in that order.
 */
import { IDE_TOOL_CATALOGUE, type IdeToolCategory, type IdeToolName } from '#contracts/shared/ai-tasks/ide/tools.ts';
import type { IdeRefactoringPlan } from '#contracts/shared/ai-tasks/refactoring/plan.ts';
import type { IdeRefactoringResult } from '#contracts/shared/ai-tasks/refactoring/result.ts';
import { IdeToolError } from '#core/shared/ide/ide-tool-error.ts';
import { checkCurrent, type IdeToolContext, type IdeToolRequest, type PreparedIdeExecution } from './call.ts';
import type { BoundedData } from './reads/result-bounds.ts';
import { readIdeTool, type LanguageReads } from './reads/read-tools.ts';
import type { RefactoringExecution } from './refactoring/execution.ts';
import { runningProgram } from './runtime-context.ts';
import { captureIdeToolRoot, checkIdeToolRoot, ideToolFile, type IdeToolRoot, isSameDirectory } from './tool-root.ts';

/**
 * The work behind the dispatcher. What prepareExecution returns is not taken on its word: execute
 * compares its root, tool and ids with the call.
 */
export interface IdeToolPorts {
  readonly prepareExecution: (request: IdeToolRequest, context: IdeToolContext) => Promise<PreparedIdeExecution>;
  /** Asks the person. */
  readonly confirmShell: (prepared: PreparedIdeExecution, context: IdeToolContext) => Promise<boolean>;
  readonly refactoring: {
    compute(
      plan: IdeRefactoringPlan,
      execution: RefactoringExecution,
      selectedSteps?: readonly string[],
    ): Promise<IdeRefactoringResult>;
  };
  readonly languages: LanguageReads;
}

/** Serves the tools of the IDE to agents. It keeps nothing between calls. */
export class IdeToolDispatcher {
  readonly #ports: IdeToolPorts;

  constructor(ports: IdeToolPorts) {
    this.#ports = ports;
  }

  /** The tools for which the attempt has the permission. */
  catalogue(
    context: Pick<IdeToolContext, 'signal' | 'isCurrent' | 'permissions'>,
  ): { readonly name: IdeToolName; readonly category: IdeToolCategory }[] {
    checkCurrent(context);
    // The catalogue maps a tool name to its category, and permissions are held per category, so
    // one permission admits all tools of that category.
    return Object.entries(IDE_TOOL_CATALOGUE)
      .filter(([, category]) => context.permissions.has(category))
      .map(([name, category]) => ({ name: name as IdeToolName, category }));
  }

  /** Answers what the language servers say of the project itself. */
  read(request: IdeToolRequest, context: IdeToolContext, root: IdeToolRoot): Promise<BoundedData> {
    return readIdeTool(this.#ports.languages, request, context, root);
  }

  /**
   * Prepares, checks and runs one tool. Once prepared, the execution is disposed whether it ran,
   * was refused or threw.
   */
  async execute(request: IdeToolRequest, context: IdeToolContext, root: IdeToolRoot): Promise<unknown> {
    const { path } = request.args;
    // A bad path fails here, before anything has been prepared that would need disposal.
    if (typeof path === 'string') await ideToolFile(root, path);
    checkCurrent(context);
    const prepared = await this.#ports.prepareExecution(request, context);
    // On abort nobody awaits this disposal, so its rejection is swallowed here; the one in the
    // finally block is awaited and reports its own.
    const dispose = (): void => void prepared.dispose().catch(() => undefined);
    context.signal.addEventListener('abort', dispose, { once: true });
    try {
      // Stands inside the try so that a throw still reaches the disposal. A signal aborted before
      // the listener was added would not fire it.
      checkCurrent(context);
      const preparedRoot = await captureIdeToolRoot(prepared.rootPath);
      // Compares directories as well as ids, as the ids alone do not show where the execution
      // would run.
      if (!isPreparedFor(prepared, request, context) || !isSameDirectory(preparedRoot, root)) {
        throw new IdeToolError(
          'ide_prepared_plan_mismatch',
          'Prepared execution belongs to another project, attempt or tool',
        );
      }
      if (prepared.requiresShellConfirmation && !(await this.#ports.confirmShell(prepared, context))) {
        throw new IdeToolError('ide_shell_confirmation_required', 'Shell execution requires foreground confirmation');
      }
      // Confirmation can take a person a long time. The attempt and the root are therefore checked
      // again right before the run.
      checkCurrent(context);
      await checkIdeToolRoot(root);
      // A tool that answers undefined yields null.
      return (await runningProgram(() => prepared.execute(context.signal))) ?? null;
    } finally {
      context.signal.removeEventListener('abort', dispose);
      // After an abort this is a second call, so dispose of a prepared execution has to bear being
      // called twice.
      await prepared.dispose();
    }
  }

  /**
   * Computes a refactoring on the snapshot that the context carries. Without a plan or a snapshot
   * it refuses before touching the disk.
   */
  async refactor(request: IdeToolRequest, context: IdeToolContext, root: IdeToolRoot): Promise<IdeRefactoringResult> {
    const { plan, selectedSteps } = request.args;
    const { refactoring: execution, taskId, attemptId, revision, signal } = context;
    if (!plan || !execution) {
      throw new IdeToolError('ide_refactoring_unavailable', 'This attempt has no admitted refactoring snapshot');
    }
    const origin = await captureIdeToolRoot(execution.originRoot);
    // The signal is compared by identity, so an execution with equal ids but the signal of another
    // call is refused.
    const isOfCall =
      isSameDirectory(origin, root) &&
      execution.taskId === taskId &&
      execution.attemptId === attemptId &&
      execution.revision === revision &&
      execution.signal === signal;
    if (!isOfCall) {
      throw new IdeToolError(
        'ide_refactoring_project_mismatch',
        'Refactoring execution belongs to another project or attempt',
      );
    }
    checkCurrent(context);
    // Their form is the executor's to check.
    return await this.#ports.refactoring.compute(
      plan as IdeRefactoringPlan,
      execution,
      selectedSteps as readonly string[] | undefined,
    );
  }
}

/**
 * Whether a prepared execution answers exactly this call. A planId is compared only when the
 * request names one; without it the other fields decide.
 */
function isPreparedFor(
  prepared: PreparedIdeExecution,
  { tool, args }: IdeToolRequest,
  { projectId, taskId, attemptId }: IdeToolContext,
): boolean {
  return (
    prepared.tool === tool &&
    prepared.category === 'execute' &&
    prepared.agentOrigin === true &&
    prepared.projectId === projectId &&
    prepared.taskId === taskId &&
    prepared.attemptId === attemptId &&
    (args['planId'] === undefined || prepared.id === args['planId'])
  );
}
