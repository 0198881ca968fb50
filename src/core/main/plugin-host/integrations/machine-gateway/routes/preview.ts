/*
 * Picks the refactoring out of a tool's answer, so that a route can show it to the person. The
 * answer is unknown data, and whatever fails a check on the way gives null instead of an error.
 */
import { isIdeToolResult } from '#contracts/shared/ai-tasks/ide/tools.ts';
import { isIdeRefactoringResult, type IdeRefactoringResult } from '#contracts/shared/ai-tasks/refactoring/result.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { AttemptIdentity } from '../../../runtime/sidecars/gateway.ts';

/** The refactoring in a tool's answer to the agent of this very attempt; null when there is none. */
export function routedRefactoringPreview(
  { taskId, attemptId }: Pick<AttemptIdentity, 'taskId' | 'attemptId'>,
  response: unknown,
): IdeRefactoringResult | null {
  const { isError, content } = membersOf(response);
  if (isError === true || !Array.isArray(content)) return null;
  // Only the first text part is read. Without one, the empty text fails to parse and gives null.
  const part = content.map(membersOf).find(({ type }) => type === 'text');
  let result: unknown;
  try {
    result = JSON.parse(String(part?.['text'] ?? ''));
  } catch {
    return null;
  }
  if (!isIdeToolResult(result) || result.tool !== 'ide.applyRefactoring' || !result.outcome.ok) return null;
  if (result.taskId !== taskId || result.attemptId !== attemptId) return null;
  const { data } = result.outcome;
  return isIdeRefactoringResult(data) ? data : null;
}
