import { PLUGIN_CONTAINER_CODES } from '#contracts/plugin-api/workers/container.ts';
import { PluginFailureError } from '#core/shared/plugin-api/failures/policy.ts';
import type { PluginContributionRegistry } from '../../contributions/registry.ts';
import type { PluginWorkerParts, PluginWorkerRecord } from '../../feature.ts';
import type { PluginFailureReporter } from '../../workers/runtime/contract.ts';
import type { PluginEntry } from '../contract.ts';
import type { PluginLifecycleCoordinator } from '../lifecycle/coordinator.ts';
import type { PrincipalRelease } from './code-admissions.ts';

/** A worker's record, with what only its lifecycle may touch. */
export interface PluginWorker extends PluginWorkerRecord {
  runtime: PluginWorkerRecord['runtime'];
  workspaceAccess: PluginWorkerRecord['workspaceAccess'];
  activated: boolean;
  /** How its ready hook has ended, once it has. */
  readiness: 'ready' | 'failed' | undefined;
  readonly entry: PluginEntry;
  readonly release: PrincipalRelease;
  readonly parts: PluginWorkerParts[];
  /** Its one end, from the moment that begins. */
  ending?: Promise<void>;
  /** Whoever asks it to stop has the last word, also while it ends by itself. */
  endCause?: WorkerEnd;
}

/**
 * "asked": the window stopped it. "revoked": the host did, since the package or its permissions have changed. "lost": it
 * was active, and ended by itself.
 */
export type WorkerEnd = 'asked' | 'revoked' | 'lost';

export interface PluginWorkerLifecyclePorts {
  readonly workers: Map<string, PluginWorker>;
  readonly lifecycle: Pick<PluginLifecycleCoordinator, 'isLive'>;
  readonly contributions: Pick<PluginContributionRegistry, 'cleanupOwner'>;
  readonly reportFailure: PluginFailureReporter;
  /** An active worker has broken the protocol: it stays down until a reload. */
  failed(id: string, error: unknown): void;
  /** A generation is gone. */
  ended(worker: PluginWorker, cause: WorkerEnd): void;
}

/** The one way in which a plugin generation ends. No step that fails keeps a later one from running. */
export class PluginWorkerLifecycle {
  /** Why a plugin's last generation ended by itself. Unlike a failure, it doesn't keep the plugin from starting again. */
  readonly endReasons = new Map<string, string>();
  readonly #ports: PluginWorkerLifecyclePorts;

  constructor(ports: PluginWorkerLifecyclePorts) {
    this.#ports = ports;
  }

  current(worker: PluginWorker, generation: number): boolean {
    const { workers, lifecycle } = this.#ports;
    const isOwn = workers.get(worker.id) === worker && worker.lifecycleGeneration === generation;
    return isOwn && !worker.ending && lifecycle.isLive(generation);
  }

  /** Never fails. */
  async deactivate(pluginId: string): Promise<void> {
    this.endReasons.delete(pluginId);
    const worker = this.#ports.workers.get(pluginId);
    if (worker) await this.end(worker, 'asked');
  }

  async deactivateAll(order: readonly string[]): Promise<void> {
    for (const id of new Set([...order, ...this.#ports.workers.keys()])) await this.deactivate(id);
  }

  /** The runtime has ended. While it starts, its activation hears of that and answers for it. */
  terminated(worker: PluginWorker, error: Error | undefined): void {
    if (worker.ending || !worker.activated) return;
    this.endReasons.delete(worker.id);
    if (error instanceof PluginFailureError && error.envelope.code === PLUGIN_CONTAINER_CODES.revoked) {
      void this.end(worker, 'revoked');
      return;
    }
    if (error) {
      this.endReasons.set(worker.id, error.message);
      this.#ports.reportFailure(
        worker.id,
        'plugin.lifecycle.worker',
        'plugin_worker_ended',
        'Plugin worker ended',
        error,
      );
      if (error instanceof PluginFailureError && error.quarantine) this.#ports.failed(worker.id, error);
    }
    void this.end(worker, 'lost');
  }

  end(worker: PluginWorker, cause: WorkerEnd): Promise<void> {
    if (cause === 'asked' || !worker.ending) worker.endCause = cause;
    // In a later turn, so that whatever the steps set off finds the worker ending.
    worker.ending ??= Promise.resolve().then(() => this.#end(worker));
    return worker.ending;
  }

  async #end(worker: PluginWorker): Promise<void> {
    const ports = this.#ports;
    const steps = [
      ...worker.parts.map((parts) => () => parts.stopping?.()),
      () => worker.runtime?.deactivateOnce(),
      () => worker.scopes.dispose(),
      () => worker.scope.dispose(),
      () => ports.contributions.cleanupOwner(worker),
      // Last: the clean-ups above still speak to the host in the plugin's name.
      worker.release,
    ];
    for (const step of steps) {
      try {
        await step();
      } catch (error) {
        const message = 'Plugin deactivation failed';
        ports.reportFailure(worker.id, 'plugin.lifecycle.deactivate', 'plugin_deactivation_failed', message, error);
      }
    }
    if (ports.workers.get(worker.id) === worker) ports.workers.delete(worker.id);
    ports.ended(worker, worker.endCause ?? 'asked');
  }
}
