import type { PluginServiceSelectionJournal } from '#core/shared/plugin-api/services/selection-journal.ts';
import { AgentContributionRegistry } from './contributions/registry.ts';
import { AgentRequirementHost } from './requirements/host.ts';

/** What a window's plugins offer to agents and require of them. Its other features reach agents through this alone. */
export class WindowAgents {
  readonly contributions = new AgentContributionRegistry();
  readonly #selections: PluginServiceSelectionJournal;
  #requirements: AgentRequirementHost | undefined;

  constructor(selections: PluginServiceSelectionJournal) {
    this.#selections = selections;
  }

  agentRequirements(): AgentRequirementHost {
    const { contributions } = this;
    this.#requirements ??= new AgentRequirementHost(
      {
        list: () => contributions.snapshot({ includeHost: true }),
        subscribe: (listener) => contributions.subscribe(listener),
        admit: (canonicalId) => contributions.admitAction(canonicalId),
      },
      this.#selections,
    );
    return this.#requirements;
  }

  async dispose(): Promise<void> {
    this.#requirements?.dispose();
    await this.contributions.dispose();
  }
}
