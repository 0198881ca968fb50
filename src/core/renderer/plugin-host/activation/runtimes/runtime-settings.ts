import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import type { PluginContributionRegistry } from '../../contributions/registry.ts';
import type { PluginWorkerRecord } from '../../feature.ts';
import type { PluginConfig } from '../../internals.ts';
import { workerSettingsSnapshot } from '../../workers/runtime/declarations.ts';

type Worker = Pick<PluginWorkerRecord, 'id' | 'manifest' | 'post'>;
/** Key → the JSON text of the value that the worker last got. */
type Cursor = Map<string, string | undefined>;

/** Keeps each running worker's copy of its settings in step with the window's. */
export class PluginRuntimeSettings {
  readonly #cursors = new WeakMap<Worker, Cursor>();

  subscribe(
    worker: Worker,
    config: PluginConfig,
    source: Pick<PluginContributionRegistry, 'subscribeToConfig'>,
  ): Subscription {
    const snapshot = Object.entries(workerSettingsSnapshot(worker.manifest, config));
    const cursor: Cursor = new Map(snapshot.map(([key, value]) => [key, JSON.stringify(value)]));
    this.#cursors.set(worker, cursor);
    const changes = source.subscribeToConfig(worker.id, (key, value) => this.#publish(worker, cursor, key, value));
    return {
      dispose: () => {
        changes.dispose();
        if (this.#cursors.get(worker) === cursor) this.#cursors.delete(worker);
      },
    };
  }

  sync(workers: Iterable<Worker>, config: (pluginId: string) => PluginConfig): void {
    for (const worker of workers) {
      const cursor = this.#cursors.get(worker);
      if (!cursor) continue;
      const snapshot = new Map(Object.entries(workerSettingsSnapshot(worker.manifest, config(worker.id))));
      for (const key of new Set([...cursor.keys(), ...snapshot.keys()])) {
        this.#publish(worker, cursor, key, snapshot.get(key));
      }
    }
  }

  /** One write is announced twice, by its writer and by the settings: the worker hears of it once. */
  #publish(worker: Worker, cursor: Cursor, key: string, value: unknown): void {
    const text = JSON.stringify(value) as string | undefined;
    if (this.#cursors.get(worker) !== cursor || cursor.get(key) === text) return;
    worker.post({ type: 'setting-changed', key, ...(value === undefined ? { removed: true } : { value }) });
    if (value === undefined) cursor.delete(key);
    else cursor.set(key, text);
  }
}
