import { isRecord } from '#contracts/shared/records/members.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { AgentContributionRegistry } from './registry.ts';

/** Counts a call's value as work of the tool's plugin, once `claim` says that the call may still be counted. */
export type AgentWorkRecorder = (value: unknown, claim: () => boolean) => void;

export interface AgentWorkWitnessPorts {
  readonly workers: ReadonlyMap<string, { readonly activated: boolean; readonly principal: PluginPrincipal }>;
  /** Tells the host, for which good work proves an update of the plugin. */
  report(principal: PluginPrincipal, surface: 'provider', origin: 'host'): void;
}

/** Null for anything but a tool of a running plugin. */
export function contributionWorkWitness(
  registry: AgentContributionRegistry | undefined,
  { workers, report }: AgentWorkWitnessPorts,
  canonicalId: string,
): AgentWorkRecorder | null {
  const find = () => registry?.snapshot().find((row) => row.canonicalId === canonicalId);
  const descriptor = find();
  if (descriptor?.kind !== 'agent.tool@1') return null;
  const { pluginId } = descriptor;
  const worker = workers.get(pluginId);
  if (!worker?.activated) return null;
  return (value, claim) => {
    const isSame = workers.get(pluginId) === worker && find() === descriptor;
    if (successfulToolResult(value) && isSame && claim()) report(worker.principal, 'provider', 'host');
  };
}

/** A tool's result in the form of the Model Context Protocol, with something to read in it. */
export function successfulToolResult(value: unknown): boolean {
  if (!isRecord(value) || value['isError'] === true || !Array.isArray(value['content'])) return false;
  return value['content'].some(
    (item) =>
      isRecord(item) && item['type'] === 'text' && typeof item['text'] === 'string' && item['text'].trim() !== '',
  );
}
