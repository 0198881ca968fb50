import type { PluginServiceSelectionJournal } from '#core/shared/plugin-api/services/selection-journal.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import type { AgentContributionDescriptor } from './contributions/contract.ts';
import { AgentContributionRegistry } from './contributions/registry.ts';
import { agentGatewayRoutePort, type AgentGatewayRouteApi, type AgentGatewayRoutePort } from './gateway/routes.ts';
import type { AgentPlugins } from './providers/agent-plugins.ts';
import { createTaskExecutionDelegate, type AgentTaskExecutionDelegate } from './providers/execution-delegate.ts';
import { capturedAgentProviderPort } from './providers/providers.ts';
import { createAgentTaskViews, type AgentTaskViews, type OpenPluginView } from './providers/task-views.ts';
import { AgentRequirementHost } from './requirements/host.ts';
import type { HostAgentTaskStore } from './tasks/host-store.ts';
import { AgentTaskIngress } from './tasks/ingress.ts';
import type { AgentTaskStartGrants } from './tasks/start-grants.ts';

export interface WindowAgentsPorts {
  readonly selections: PluginServiceSelectionJournal;
  readonly gateway: AgentGatewayRouteApi;
  /** Of a running plugin. */
  principal(pluginId: string): PluginPrincipal | undefined;
  readonly openView: OpenPluginView;
  readonly agentPlugins: AgentPlugins;
}

/** How the workbench itself has agents work, in the name "builtin". */
export interface CoreIdeTaskPorts {
  hosts(): { readonly execution: AgentTaskExecutionDelegate; readonly views: AgentTaskViews } | null;
  /** With the workbench's own rows. */
  actions(): readonly AgentContributionDescriptor[];
  readonly starts: AgentTaskStartGrants;
  readonly routes: AgentGatewayRoutePort;
  /** Told of every change of `actions`, and of who carries out tasks. */
  subscribe(listener: () => void): Subscription;
}

/** What a window's plugins offer to agents and require of them. Its other features reach agents through this alone. */
export class WindowAgents {
  readonly contributions = new AgentContributionRegistry();
  readonly tasks: AgentTaskIngress;
  readonly execution: AgentTaskExecutionDelegate;
  readonly views: AgentTaskViews;
  readonly #store: HostAgentTaskStore | null;
  readonly #ports: WindowAgentsPorts;
  #requirements: AgentRequirementHost | undefined;
  #routes: AgentGatewayRoutePort | undefined;

  /** Without a store the tasks end with the window. */
  constructor(ports: WindowAgentsPorts, store: HostAgentTaskStore | null) {
    this.#ports = ports;
    this.#store = store;
    this.tasks = new AgentTaskIngress(store);
    const providers = capturedAgentProviderPort(this.contributions, ports.agentPlugins);
    this.execution = createTaskExecutionDelegate(providers);
    this.views = createAgentTaskViews(providers, ports.openView);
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
      this.#ports.selections,
    );
    return this.#requirements;
  }

  /** For the workbench's own assistants alone: no plugin ever gets any of it. */
  coreIdeTaskPorts(): CoreIdeTaskPorts {
    const { contributions, tasks, execution, views } = this;
    const { gateway, principal } = this.#ports;
    const hosts = { execution, views };
    return {
      hosts: () => hosts,
      actions: () => contributions.snapshot({ includeHost: true }),
      starts: tasks.starts,
      routes: (this.#routes ??= agentGatewayRoutePort(gateway, tasks, principal)),
      subscribe: (listener) => contributions.subscribe(listener),
    };
  }

  async dispose(): Promise<void> {
    this.#requirements?.dispose();
    await this.#store?.close();
    this.#store?.dispose();
    await this.contributions.dispose();
  }
}
