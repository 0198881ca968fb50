/** Which tools outside agents are offered: those of a project only to agents that hold its tokens. */
import { pluginDataScope } from '#contracts/plugin-api/packages/contributions/settings.ts';
import { manifestContribution, manifestRows } from '#contracts/plugin-api/packages/manifest-reading.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';

export interface GatewayToolSnapshot {
  readonly tools: readonly Readonly<Record<string, unknown>>[];
  /** Not for tokens that only read. */
  readonly mutating: readonly string[];
  /** Those that need no project. */
  readonly machine: readonly string[];
}

export const EMPTY_TOOL_SNAPSHOT: GatewayToolSnapshot = Object.freeze({ tools: [], mutating: [], machine: [] });

const AGENT_TOOL_KIND = 'agent.tool@1';

/** Whether a package that works for the whole machine contributes this tool. */
export function isMachinePackageTool(manifest: unknown, name: string): boolean {
  return (
    isRecord(manifest) &&
    pluginDataScope(manifest) === 'machine' &&
    manifestRows(manifestContribution(manifest, 'agentContributions')).some(
      ({ kind, id }) => kind === AGENT_TOOL_KIND && id === name,
    )
  );
}

/** Without a project, only the machine's tools. */
export function projectToolSnapshot(
  project: string | null,
  tools: readonly unknown[],
  mutating: readonly string[],
  manifestOf: (pluginId: string) => unknown,
): GatewayToolSnapshot {
  const rows = tools.filter(isRecord).map(({ provider, ...tool }) => {
    const name = typeof tool['name'] === 'string' ? tool['name'] : '';
    const isMachine = typeof provider === 'string' && isMachinePackageTool(manifestOf(provider), name);
    return { tool, name, isMachine };
  });
  const kept = rows.filter(({ isMachine }) => project !== null || isMachine);
  const names = new Set(kept.map(({ name }) => name));
  return Object.freeze({
    tools: kept.map(({ tool }) => tool),
    mutating: mutating.filter((name) => names.has(name)),
    machine: kept.filter(({ isMachine }) => isMachine).map(({ name }) => name),
  });
}
