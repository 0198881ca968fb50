/**
 * What the running program shows: values, output, and what is said when it fails. Agents get it only as the person has
 * chosen for the project, and whatever a tool answers passes here first.
 */
import { IDE_TOOL_CATALOGUE, type IdeToolName, type IdeToolResult } from '#contracts/shared/ai-tasks/ide/tools.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { IdeToolError } from '#core/shared/ide/ide-tool-error.ts';
import { failureText } from '#core/shared/text/failure-text.ts';

export interface RuntimeContextPorts {
  /** Whether agents get it; null where the person decides each time. */
  readonly runtimeContextAllowed: (rootPath: string) => boolean | null;
  readonly approveRuntimeContext: (page: Page, text: string, signal: AbortSignal) => Promise<boolean>;
}

/** These run the program and answer what the host knows itself. Of every other run the answer is the program's. */
const HOST_ANSWERS: readonly IdeToolName[] = ['ide.debug.start', 'ide.debug.setBreakpoint'];

export function showsProgram(tool: IdeToolName): boolean {
  return IDE_TOOL_CATALOGUE[tool] === 'execute' && !HOST_ANSWERS.includes(tool);
}

/** A failure in words that may be the program's. */
class ProgramFailure extends Error {}

/** Whatever the host does not say itself counts as said by the program. */
export async function runningProgram<Answer>(run: () => Promise<Answer>): Promise<Answer> {
  try {
    return await run();
  } catch (error) {
    if (error instanceof IdeToolError) throw error;
    throw new ProgramFailure(failureText(error), { cause: error });
  }
}

export function isOfProgram(error: unknown): boolean {
  return error instanceof ProgramFailure;
}

/** The same for an answer and for a failure, which would tell something too. */
export const WITHHELD: IdeToolResult['outcome'] & { readonly ok: false } = Object.freeze({
  ok: false,
  code: 'ide_runtime_context_denied',
  message: 'The person does not share what the program shows',
});

/** Answers `whole` where agents may have it, else `bare`, in which there is nothing of the program. */
export async function sharedOr<Answer>(
  ports: RuntimeContextPorts,
  { page, rootPath, signal }: { readonly page: Page; readonly rootPath: string; readonly signal: AbortSignal },
  whole: Answer,
  bare: Answer,
): Promise<Answer> {
  if (whole === bare) return whole;
  const isShared =
    ports.runtimeContextAllowed(rootPath) ??
    (await ports.approveRuntimeContext(page, JSON.stringify(whole, null, 2), signal));
  return isShared ? whole : bare;
}
