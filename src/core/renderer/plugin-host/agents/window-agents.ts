import type { PluginServiceSelectionJournal } from '#core/shared/plugin-api/services/selection-journal.ts';
import { AgentContributionRegistry } from './contributions/registry.ts';
import { AgentRequirementHost } from './requirements/host.ts';
import type { HostAgentTaskStore } from './tasks/host-store.ts';
import { AgentTaskIngress } from './tasks/ingress.ts';

/** What a window's plugins offer to agents and require of them. Its other features reach agents through this alone. */
export class WindowAgents {
  readonly contributions = new AgentContributionRegistry();
  readonly tasks: AgentTaskIngress;
  readonly #store: HostAgentTaskStore | null;
  readonly #selections: PluginServiceSelectionJournal;
  #requirements: AgentRequirementHost | undefined;

  /** Without a store the tasks end with the window. */
  constructor(selections: PluginServiceSelectionJournal, store: HostAgentTaskStore | null) {
    this.#selections = selections;
    this.#store = store;
    this.tasks = new AgentTaskIngress(store);
  }

  openProject(): void {
    this.#store?.open();
  }

  /** Once every plugin has stopped. */
  async leaveProject(): Promise<void> {
    await this.#store?.close();
    this.tasks.replaceProject();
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
    await this.#store?.close();
    this.#store?.dispose();
    await this.contributions.dispose();
  }
}
