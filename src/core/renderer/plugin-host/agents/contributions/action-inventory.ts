import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import type { PluginWorkerRecord } from '../../feature.ts';
import type { AgentContributionRegistry } from './registry.ts';

/** Tells one plugin's worker of the plugin's own actions, as the window has derived them. */
export class WorkerActionInventory {
  readonly #registry: AgentContributionRegistry;
  readonly #pluginId: string;
  readonly #post: PluginWorkerRecord['post'];
  #changes: Subscription | undefined;
  #disposed = false;

  constructor(registry: AgentContributionRegistry, pluginId: string, post: PluginWorkerRecord['post']) {
    this.#registry = registry;
    this.#pluginId = pluginId;
    this.#post = post;
  }

  start(): void {
    if (this.#disposed || this.#changes) return;
    this.#changes = this.#registry.subscribe(() => this.publish());
    this.publish();
  }

  publish(): void {
    if (this.#disposed) return;
    const rows = this.#registry
      .snapshot()
      .filter(({ pluginId, kind }) => pluginId === this.#pluginId && kind === 'agent.action@1');
    // As text: the schema of a result may be deeper than the protocol lets a value be.
    this.#post({ type: 'agent-contributions', contributions: JSON.stringify(rows) });
  }

  dispose(): void {
    if (this.#disposed) return;
    this.#disposed = true;
    this.#changes?.dispose();
  }
}
