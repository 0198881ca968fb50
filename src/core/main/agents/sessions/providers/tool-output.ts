/*
 * Builds the payload that reports a finished tool call, with the status derived from the failure
 * flag.
 */
import type { AgentSessionPayload } from '#contracts/shared/ai-tasks/session-events.ts';

export function toolOutput(
  callId: string,
  text: string,
  failed: boolean,
  durationMs: number | null,
): AgentSessionPayload<'tool-result'> {
  return { callId, status: failed ? 'failed' : 'completed', text, truncated: false, failed, durationMs };
}
