/** A tool's output may name its account, so it goes to the codec alone and is overwritten afterwards. */
import { isAgentUsageSnapshot, type AgentUsageSnapshot } from '#contracts/plugin-api/services/usage-snapshot.ts';
import { isPluginWorkerRpcValue } from '#contracts/plugin-api/workers/values.ts';
import type { HostCodec, HostCodecResult } from '../contract.ts';
import { HOST_CODEC_DEADLINE_MS } from '../limits.ts';

export interface UsageProjectionPorts {
  readonly signal: AbortSignal;
  readonly remainingMs: () => number;
  readonly codec: HostCodec;
}

/** Null once the call is over. The caller overwrites the bytes of a result. */
export async function project(
  operation: string,
  output: string,
  { signal, remainingMs, codec }: UsageProjectionPorts,
): Promise<HostCodecResult | null> {
  const isOver = (): boolean => signal.aborted || remainingMs() <= 0;
  if (isOver()) return null;
  const bytes = new TextEncoder().encode(output);
  try {
    const result = await codec.run({ operation, bytes, deadlineMs: Math.min(HOST_CODEC_DEADLINE_MS, remainingMs()) });
    if (!isOver()) return result;
    if (result.ok) result.bytes.fill(0);
    return null;
  } finally {
    bytes.fill(0);
  }
}

/** Whether the tool has come far enough to be given its input. */
export async function utilityUsageInputReady(
  operation: string,
  output: string,
  ports: UsageProjectionPorts,
): Promise<boolean> {
  const result = await project(operation, output, ports);
  if (!result?.ok) return false;
  result.bytes.fill(0);
  return result.bytes.length === 0 && Object.keys(result.facts).length === 1 && result.facts['ready'] === true;
}

export async function utilityUsageSnapshot(
  operation: string,
  output: string,
  ports: UsageProjectionPorts,
): Promise<AgentUsageSnapshot | null> {
  const result = await project(operation, output, ports);
  if (!result?.ok) return null;
  try {
    if (Object.keys(result.facts).length > 0) return null;
    const value: unknown = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(result.bytes));
    return isPluginWorkerRpcValue(value) && isAgentUsageSnapshot(value) ? value : null;
  } catch {
    return null;
  } finally {
    result.bytes.fill(0);
  }
}
