/*
 * Checks the result of a finished run and passes its text to one of three ports: file review,
 * tracker or knowledge capture. The outcome and the size are tested before a port is called, then
 * the kind is looked up among those available for the project, and then the text is sent once.
 * Cancellation is tested around each wait, and a failed step surfaces as an error whose message is
 * a code. Nothing is kept between calls.
 */
import { AGENT_AUTOMATION_LIMITS as LIMITS } from '#contracts/plugin-api/agents/automations/limits.ts';
import type { AgentAutomation, AutomationTaskResult } from '#contracts/plugin-api/agents/automations/records.ts';
import { utf8TextWithin } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { AutomationOutputs } from './contract.ts';

export interface AutomationDestination {
  readonly kind: string;
  readonly reference: string;
}

/** Hands the text of a run that succeeded to the destination that its automation names. */
export async function deliverAutomationOutput(
  ports: AutomationOutputs,
  ownerId: string,
  { projectKey, root }: { readonly projectKey: string; readonly root: string },
  { output, prompt }: AgentAutomation,
  result: AutomationTaskResult,
  signal: AbortSignal,
): Promise<AutomationDestination> {
  const { taskId, text, revision } = result;
  const assertGoingOn = (): void => {
    if (signal.aborted) throw new Error('automation_cancelled');
  };
  if (result.outcome !== 'succeeded') throw new Error(result.code ?? 'automation_execution_failed');
  if (!utf8TextWithin(text, LIMITS.outputBytes)) throw new Error('automation_output_budget');
  assertGoingOn();
  const available = await ports.available(ownerId, projectKey, signal);
  assertGoingOn();
  if (!available.includes(output.kind)) throw new Error('automation_destination_unavailable');

  // Shared by the three sends, which add just what their port needs. The signal goes along so that
  // a port can stop early.
  const request = { projectKey, taskId, text, signal };
  const send = (): Promise<string> => {
    if (output.kind === 'file') return ports.reviewFile(ownerId, { ...request, root, path: output.path });
    const { title } = output;
    if (output.kind === 'knowledge') {
      return ports.captureKnowledge(ownerId, { ...request, root, revision, title, prompt });
    }
    // Leaves the key out when there is no epic, instead of passing it as undefined.
    const epic = output.epicId === undefined ? {} : { epicId: output.epicId };
    return ports.createTracker(ownerId, { ...request, title, ...epic });
  };
  const reference = await send();
  // An abort during the send counts as cancelled even if the port answered, so its reference is
  // dropped.
  assertGoingOn();
  if (typeof reference !== 'string' || reference === '' || reference.length > LIMITS.referenceChars) {
    throw new Error('automation_destination_receipt_invalid');
  }
  return { kind: output.kind, reference };
}
