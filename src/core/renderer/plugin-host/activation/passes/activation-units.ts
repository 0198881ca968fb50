import type { PluginEntry, PluginLifecycleTurn } from '../contract.ts';
import { providerFailure } from '../deferred/demand.ts';
import type { PluginLifecycleCoordinator } from '../lifecycle/coordinator.ts';

export interface PluginActivationUnitsRun {
  /** Each after those that it depends on. */
  readonly entries: readonly PluginEntry[];
  dependenciesOf(pluginId: string): readonly string[];
  current(): boolean;
  /** What may be done outside a lane, and while the plugin's providers still start. */
  prepare(entry: PluginEntry): Promise<unknown>;
  activate(entry: PluginEntry, turn: PluginLifecycleTurn | undefined): Promise<void>;
  /** Runs when all units have ended. */
  finish(): Promise<void>;
}

/** Starts a pass's plugins side by side, each after its providers. The consumers of a failed one are left out. */
export class PluginActivationUnits {
  readonly #lifecycle: PluginLifecycleCoordinator;
  readonly #failed: (pluginId: string, error: unknown) => void;

  constructor(lifecycle: PluginLifecycleCoordinator, failed: (pluginId: string, error: unknown) => void) {
    this.#lifecycle = lifecycle;
    this.#failed = failed;
  }

  /** Call it inside the pass's barrier, and don't wait for it there: the units start when that has ended. */
  async run(run: PluginActivationUnitsRun): Promise<void> {
    const lifecycle = this.#lifecycle;
    /** Whether each unit has succeeded. */
    const outcomes = new Map<string, Promise<boolean>>();
    for (const entry of run.entries) {
      const providers = run.dependenciesOf(entry.id).map(async (id) => {
        if ((await outcomes.get(id)) === false) throw new Error(providerFailure(id));
      });
      const unit = lifecycle.enqueue(
        async () => {
          if (run.current()) await run.activate(entry, lifecycle.captureTurn());
        },
        'background',
        Promise.all([...providers, run.prepare(entry)]),
        'current',
      );
      const outcome = unit.then(
        () => true,
        (error: unknown) => {
          if (run.current()) this.#failed(entry.id, error);
          return false;
        },
      );
      outcomes.set(entry.id, outcome);
    }
    await Promise.all(outcomes.values());
    if (run.current()) await run.finish();
  }
}
