import { pluginDeclaredCapabilities } from '#contracts/plugin-api/packages/capabilities.ts';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import { AGENT_TASK_VIEW_KIND, type AgentProviderDescriptor } from './providers.ts';

type Entry = Pick<PluginPackageEntry, 'id' | 'builtin' | 'manifest' | 'agentsDenied'>;
type Row = Pick<AgentProviderDescriptor, 'kind' | 'pluginId'>;

/** Only such a plugin gets the methods by which agents are run. */
export function orchestratesAgents({ builtin, manifest }: Pick<Entry, 'builtin' | 'manifest'>): boolean {
  return builtin && pluginDeclaredCapabilities(manifest).includes('agent-orchestration');
}

/**
 * Which plugins may carry out agents' tasks: those that have the capability and that the person has not denied it.
 * Anybody can declare a task view, so a declaration alone counts for nothing. Of several the person chooses one.
 */
export class AgentPlugins {
  readonly #chosen: () => string;
  #allowed: ReadonlySet<string> = new Set();

  constructor(chosen: () => string) {
    this.#chosen = chosen;
  }

  allow(entries: readonly Entry[]): void {
    const allowed = entries.filter((entry) => orchestratesAgents(entry) && !entry.agentsDenied);
    this.#allowed = new Set(allowed.map(({ id }) => id));
  }

  /** By their ids. */
  candidates(rows: readonly Row[]): string[] {
    const views = rows.filter(({ kind, pluginId }) => kind === AGENT_TASK_VIEW_KIND && this.#allowed.has(pluginId));
    return [...new Set(views.map(({ pluginId }) => pluginId))];
  }

  /** The rows without the task views that don't count. */
  serving<Given extends Row>(rows: readonly Given[]): readonly Given[] {
    const candidates = this.candidates(rows);
    const chosen = candidates.length > 1 ? this.#chosen() : '';
    const counting = candidates.includes(chosen) ? [chosen] : candidates;
    return rows.filter(({ kind, pluginId }) => kind !== AGENT_TASK_VIEW_KIND || counting.includes(pluginId));
  }
}
