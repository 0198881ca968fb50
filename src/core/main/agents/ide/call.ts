/** One call of a tool: what is asked, what it is bound to, and a run that was prepared for it. */
import type { IdeToolCategory, IdeToolName } from '#contracts/shared/ai-tasks/ide/tools.ts';
import { IdeToolError } from '#core/shared/ide/ide-tool-error.ts';
import type { RefactoringExecution } from './refactoring/execution.ts';

export interface IdeToolRequest {
  readonly tool: IdeToolName;
  readonly args: Readonly<Record<string, unknown>>;
}

/** What one call is bound to. It is made for that call alone. */
export interface IdeToolContext {
  readonly signal: AbortSignal;
  readonly projectId: string;
  readonly taskId: string;
  readonly attemptId: string;
  /** Of the subject that the attempt works on. */
  readonly revision: string;
  readonly permissions: ReadonlySet<IdeToolCategory>;
  readonly refactoring?: RefactoringExecution | undefined;
  readonly isCurrent: () => boolean;
}

/** A run of tests, a task, a profile or the debugger that is ready to begin, once. */
export interface PreparedIdeExecution {
  /** Of the plan that it was prepared for. */
  readonly id: string;
  readonly tool: string;
  readonly category: 'execute';
  readonly agentOrigin: boolean;
  readonly projectId: string;
  readonly rootPath: string;
  readonly taskId: string;
  readonly attemptId: string;
  readonly requiresShellConfirmation: boolean;
  execute(signal: AbortSignal): Promise<unknown>;
  /** It may be called again. */
  dispose(): Promise<void>;
}

/** Throws once the call was cancelled, or its attempt or copy is another. */
export function checkCurrent({ signal, isCurrent }: Pick<IdeToolContext, 'signal' | 'isCurrent'>): void {
  if (signal.aborted || !isCurrent()) throw new IdeToolError('ide_call_cancelled', 'The call is no longer current');
}
