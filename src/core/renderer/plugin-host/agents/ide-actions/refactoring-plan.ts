import { IDE_ASSISTANT_VERIFIERS } from '#contracts/plugin-api/agents/ide-assistants.ts';
import { AGENT_TASK_EXECUTION_WAIT_MS } from '#contracts/plugin-api/agents/tasks/execution.ts';
import { IDE_REFACTORING_LIMITS } from '#contracts/shared/ai-tasks/refactoring/limits.ts';
import { isIdeRefactoringPlan, type IdeRefactoringPlan } from '#contracts/shared/ai-tasks/refactoring/plan.ts';
import { isIdeRefactoringResult, type IdeRefactoringResult } from '#contracts/shared/ai-tasks/refactoring/result.ts';
import { canonicalJson2 } from '#contracts/shared/json/canonical.ts';
import { fail, isVerified, type JsonRecord, type VerificationView } from './contract.ts';

const COMMAND = 'refactoringPlan';

interface Ports {
  /** Refuses once the signal is aborted or the task's origin is no longer what it was. */
  check(): void;
  verified(verifier: string, signal?: AbortSignal): Promise<VerificationView>;
  call(
    operation: 'refactoringPlan' | 'operation.next' | 'operation.cancel',
    request: JsonRecord,
    signal?: AbortSignal,
  ): Promise<JsonRecord>;
}

/** The result of a plan for the selected steps: the verified one where it is for the same, else computed anew. */
export async function computeRefactoringPlan(
  ports: Ports,
  taskId: string,
  plan: unknown,
  selectedSteps: readonly string[],
  signal?: AbortSignal,
): Promise<IdeRefactoringResult> {
  const { check, call } = ports;
  check();
  if (!isIdeRefactoringPlan(plan) || !areStepsOf(plan, selectedSteps)) fail('ide_refactoring_invalid');
  const view = await ports.verified(IDE_ASSISTANT_VERIFIERS.refactoring, signal);
  check();
  const trusted = view.report?.refactoring;
  if (isIdeRefactoringResult(trusted) && isFor(trusted, plan, selectedSteps)) return trusted;
  if (!isVerified(view)) fail('ide_refactoring_recompute_unavailable');

  let operationId: unknown;
  try {
    // Without the signal: a computation of which nobody knows the id could not be given up.
    let answer = await call(COMMAND, { taskId, plan, selectedSteps });
    while (answer['pending'] === true) {
      ({ operationId } = answer);
      check();
      const next = { command: COMMAND, operationId, waitMs: AGENT_TASK_EXECUTION_WAIT_MS };
      answer = await call('operation.next', next, signal);
    }
    operationId = undefined;
    check();
    const { ok, value } = answer;
    return ok === true && isIdeRefactoringResult(value) ? value : fail('ide_refactoring_result_invalid');
  } finally {
    if (operationId !== undefined) await giveUp(call, operationId);
  }
}

/** Settles once the computation has really ended. */
async function giveUp(call: Ports['call'], operationId: unknown): Promise<void> {
  const request = { command: COMMAND, operationId };
  try {
    await call('operation.cancel', request);
    const next = { ...request, waitMs: AGENT_TASK_EXECUTION_WAIT_MS };
    while ((await call('operation.next', next))['pending'] === true);
  } catch {
    // It is unknown by now, which is an end too.
  }
}

function areStepsOf({ steps }: IdeRefactoringPlan, selected: readonly string[]): boolean {
  return (
    selected.length <= IDE_REFACTORING_LIMITS.steps &&
    new Set(selected).size === selected.length &&
    selected.every((id) => steps.some((step) => step.id === id))
  );
}

function isFor(result: IdeRefactoringResult, plan: IdeRefactoringPlan, selected: readonly string[]): boolean {
  // What a ledger has kept comes back with its members in another order.
  const of = ({ id, revision, goal, steps }: IdeRefactoringPlan): string => canonicalJson2([id, revision, goal, steps]);
  return of(result.plan) === of(plan) && JSON.stringify(result.selectedSteps) === JSON.stringify(selected);
}
