import { pluginCommandActionSlots } from '#contracts/plugin-api/packages/contributions/commands.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { runConcurrentCleanup } from '#core/shared/lifecycle/cleanup-sequence.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import { describePluginFailure } from '../../administration/catalogue-text.ts';
import type { PluginWorkerRecord } from '../../feature.ts';
import type { PluginWorkerEntry } from '../../workers/request.ts';
import { PluginRuntimeReadiness } from '../../workers/runtime/readiness.ts';
import type { PluginWorkerRuntime } from '../../workers/runtime/worker-runtime.ts';
import type { PluginEntry, PluginFailures, PluginLifecycleTurn } from '../contract.ts';
import type { PluginLifecycleCoordinator } from '../lifecycle/coordinator.ts';
import { PluginPrincipalReleases } from '../principal-releases.ts';
import { runPluginReadyPhase } from '../ready-phase.ts';
import { createRuntimeActivationPorts } from '../runtime-activation-ports.ts';
import { withdrawAdmission, type PrincipalRelease } from './code-admissions.ts';
import { PluginRuntimeActivations, type PluginActivationTerms } from './runtime-activations.ts';
import { PluginRuntimeSettings } from './runtime-settings.ts';
import { PluginWorkerFactory, type PluginWorkerFactoryPorts } from './worker-generation.ts';
import { PluginWorkerLifecycle, type PluginWorker } from './worker-lifecycle.ts';
import { followWorkbench, readWorkerPrerequisites, workerWiring } from './worker-wiring.ts';
import { readWorkspaceAccess } from './workspace-access.ts';

export interface PluginRuntimeManagerOptions extends PluginWorkerFactoryPorts {
  readonly lifecycle: PluginLifecycleCoordinator;
  readonly failures: PluginFailures;
  /** Whether a start of the plugin that came too late may be tried again. */
  mayTryAgain(pluginId: string): boolean;
  /** Somebody stops the plugin, whether it runs or not. */
  stopped(pluginId: string): void;
  /** A generation has ended by itself. `needsListing`: only a new listing gives the plugin a principal again. */
  endedByItself(pluginId: string, needsListing: boolean): void;
  /** The host has ended a generation, and a new listing says whether there is a next one. */
  revoked(pluginId: string): void;
}

/** The owner of a window's plugin workers. */
export class PluginRuntimeManager {
  readonly activations: PluginRuntimeActivations;
  readonly factory: PluginWorkerFactory;
  /** Plugins that the host is changing: none of them starts until it has released them. */
  readonly quiesced = new Set<string>();
  readonly #options: PluginRuntimeManagerOptions;
  readonly #workers = new Map<string, PluginWorker>();
  readonly #workerLifecycle: PluginWorkerLifecycle;
  readonly #principalReleases: PluginPrincipalReleases;
  readonly #readiness: PluginRuntimeReadiness<PluginWorkerRuntime, PluginLifecycleTurn>;
  /** A listing that was made while a worker ran names that worker's bearer, also after it has been released. */
  readonly #released = new Set<string>();
  readonly #settings = new PluginRuntimeSettings();

  constructor(options: PluginRuntimeManagerOptions) {
    const { internals, lifecycle, failures, clock } = options;
    this.#options = options;
    this.factory = new PluginWorkerFactory(options);
    this.#principalReleases = new PluginPrincipalReleases((bearer) => {
      this.#released.add(bearer);
      return internals.api.pluginsReleasePrincipal(bearer);
    });
    this.#readiness = new PluginRuntimeReadiness({
      clock,
      lifecycle,
      projection: (runtime) => this.#workers.values().find((worker) => worker.runtime === runtime),
    });
    this.#workerLifecycle = new PluginWorkerLifecycle({
      ...options,
      workers: this.#workers,
      failed(id, error) {
        failures.set(id, pluginErrorText(error));
        const { summary } = describePluginFailure(pluginErrorText(error));
        internals.notify(t('plugins.wasStopped', { id, error: summary }), true);
      },
      ended({ id, entry }, cause) {
        const needsListing = !withdrawAdmission(entry);
        if (cause === 'lost') options.endedByItself(id, needsListing);
        else if (cause === 'revoked') options.revoked(id);
      },
    });
    const effects = {
      clock,
      hasActive: (id: string) => this.hasActive(id),
      mayTryAgain: (id: string) => options.mayTryAgain(id),
      release: (principal: string) => () => this.#releaseUnheld(principal),
      activate: (entry: PluginEntry, generation: number, _release: PrincipalRelease, terms: PluginActivationTerms) =>
        this.#activateWorker(entry, generation, terms),
    };
    this.activations = new PluginRuntimeActivations(
      createRuntimeActivationPorts({ ...options, api: internals.api }, effects),
    );
  }

  /** Also those that are starting or ending, the oldest first. */
  get workers(): ReadonlyMap<string, PluginWorkerRecord> {
    return this.#workers;
  }

  /** Why a plugin that does not run now has ended by itself. */
  endReason(pluginId: string): string | undefined {
    return this.hasActive(pluginId) ? undefined : this.#workerLifecycle.endReasons.get(pluginId);
  }

  hasActive(pluginId: string): boolean {
    const worker = this.#workers.get(pluginId);
    return worker?.activated === true && !worker.ending && worker.runtime?.active === true;
  }

  /** Whether it runs and its ready hook has not failed. */
  isSound(pluginId: string): boolean {
    return this.hasActive(pluginId) && this.#workers.get(pluginId)?.readiness !== 'failed';
  }

  async activate(entry: PluginEntry, generation: number, terms?: PluginActivationTerms): Promise<void> {
    await this.#afterLastGeneration(entry);
    if (!this.quiesced.has(entry.id)) await this.activations.activate(entry, generation, terms);
  }

  readonly prepareForProbe: PluginRuntimeActivations['prepareForProbe'] = async (entry, ...terms) => {
    await this.#afterLastGeneration(entry);
    if (this.quiesced.has(entry.id)) return null;
    // A second admission would hand out the bearer that the starting worker has.
    return this.#workers.has(entry.id) ? entry : this.activations.prepareForProbe(entry, ...terms);
  };

  promotePreparation(entry: PluginEntry, generation: number): void {
    this.activations.promotePreparation(entry, generation);
  }

  /** True when the plugin runs and its ready hook, which runs once, has succeeded. */
  async readyNow(
    pluginId: string,
    generation: number,
    deadlineAt?: number,
    turn = this.#options.lifecycle.captureTurn(),
  ): Promise<boolean> {
    const worker = this.#workers.get(pluginId);
    const runtime = worker?.runtime;
    if (!runtime || !worker.activated || !this.#workerLifecycle.current(worker, generation)) return false;
    const ready = await runPluginReadyPhase(
      pluginId,
      (budgetMs, until) => this.#readiness.ready(runtime, budgetMs, until, turn),
      (...failure) => void (worker.ending ?? this.#options.reportFailure(...failure)),
      deadlineAt,
      this.#options.clock,
    );
    // Whoever had no time to wait for the hook doesn't undo its success.
    if (ready || !worker.readiness) worker.readiness = ready ? 'ready' : 'failed';
    return ready && this.#workerLifecycle.current(worker, generation);
  }

  /** At its ceiling of gestures the command still runs, and is refused what needs one. */
  beginGesture(pluginId: string, commandId: string): void {
    const worker = this.#workers.get(pluginId);
    try {
      worker?.actions.beginGesture(pluginCommandActionSlots(worker.manifest, commandId));
    } catch (error) {
      this.#options.internals.reportPluginLog({ level: 'warn', pluginId, text: pluginErrorText(error) });
    }
  }

  syncSettings(): void {
    this.#settings.sync(this.#workers.values(), (id) => this.#options.internals.getPluginConfig(id));
  }

  deactivate(pluginId: string): Promise<void> {
    this.#options.stopped(pluginId);
    return this.#workerLifecycle.deactivate(pluginId);
  }

  deactivateAll(order: readonly string[]): Promise<void> {
    return this.#workerLifecycle.deactivateAll(order);
  }

  /** Ends the workers that are not through their start: one that hangs there would hold up the barrier that follows. */
  abortStarting(pluginId?: string): void {
    for (const worker of this.#workers.values()) {
      if (!worker.readiness && (pluginId ?? worker.id) === worker.id) void this.#workerLifecycle.end(worker, 'asked');
    }
  }

  cancelActivations(): void {
    this.activations.cancel();
    this.abortStarting();
  }

  /** Gives back the principals and admissions of all plugins but the kept ones and those that have a worker. */
  releaseUnowned(entries: readonly PluginEntry[], kept: Iterable<string>): Promise<void> {
    const retained = this.activations.retaining(new Set([...kept, ...this.#workers.keys()]));
    const unowned = entries.filter(({ id }) => !retained.has(id));
    return runConcurrentCleanup('Releasing plugin principals', [
      () => this.activations.releaseUnowned(retained, entries),
      ...unowned.map((entry) => async () => {
        const { principal } = entry;
        if (principal === undefined) return;
        withdrawAdmission(entry);
        await this.#releaseUnheld(principal);
      }),
    ]);
  }

  /** The generation before holds the principal until it has ended; the next one needs its own. */
  async #afterLastGeneration(entry: PluginEntry): Promise<void> {
    await this.#workers.get(entry.id)?.ending;
    if (this.#released.has(entry.principal ?? '')) withdrawAdmission(entry);
  }

  /** A plugin has one bearer in a window, whoever asked for it: its worker alone releases it while there is one. */
  async #releaseUnheld(principal: string): Promise<void> {
    if (this.#workers.values().some((worker) => worker.principal === principal)) return;
    await this.#principalReleases.once(principal)();
  }

  async #activateWorker(entry: PluginEntry, generation: number, terms: PluginActivationTerms): Promise<void> {
    const options = this.#options;
    const lifecycle = this.#workerLifecycle;
    if (this.#workers.has(entry.id) || this.quiesced.has(entry.id) || !options.lifecycle.isLive(generation)) return;
    const admitted = entry as PluginEntry & PluginWorkerEntry;
    const release = this.#principalReleases.once(admitted.principal);
    const worker = this.factory.createRecord(admitted, generation, release, terms.turn);
    this.#workers.set(worker.id, worker);
    const assertCurrent = (): void => {
      if (!lifecycle.current(worker, generation)) throw new Error('The plugin is no longer running');
    };
    try {
      const language = options.internals.language();
      const prerequisites = await readWorkerPrerequisites(worker, options, terms.source, assertCurrent);
      worker.workspaceAccess = await readWorkspaceAccess(worker, options.internals.api);
      assertCurrent();
      const runtime = this.factory.createRuntime(worker, prerequisites, {
        ...workerWiring(worker, options),
        onTerminated: (error) => lifecycle.terminated(worker, error),
      });
      followWorkbench(worker, options, this.#settings, language);
      await runtime.activate(terms.budgetMs, terms.deadlineAt);
      assertCurrent();
      for (const parts of worker.parts) await parts.activated?.();
      assertCurrent();
      if (!runtime.active) throw runtime.terminalError ?? new Error('Plugin worker stopped');
      worker.activated = true;
    } catch (error) {
      // One that was told to stop has not failed.
      const wasStopped = !lifecycle.current(worker, generation);
      await lifecycle.end(worker, 'asked');
      if (!wasStopped) throw error;
    } finally {
      worker.phase.turn = undefined;
    }
  }
}
