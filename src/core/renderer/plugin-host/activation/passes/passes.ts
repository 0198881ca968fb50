/*
 * Brings a window's plugins in line with a plan, in passes. A pass runs in a lifecycle barrier,
 * where it lists the plugins, adopts the plan in `deferred` and `#readyOrder`, and stops what the
 * plan leaves out; the starts go to `PluginActivationUnits` and run after the barrier. `#pass`
 * joins the two, so its promise settles after the starts. `#readyOrder` is compared by identity:
 * once another pass has adopted its own, units of the earlier one stop reporting. Syncs before the
 * first start or during a suspension do nothing.
 */
import { PLUGIN_ACTIVATION_DEADLINES } from '#contracts/plugin-api/activation/limits.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { runConcurrentCleanup } from '#core/shared/lifecycle/cleanup-sequence.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import type { PluginHostInternals } from '../../internals.ts';
import type { PluginFailureReporter } from '../../workers/runtime/contract.ts';
import { isPluginActivationFactsMoved, type PluginEntry, type PluginFailures } from '../contract.ts';
import type { DeferredActivation } from '../deferred/deferred-activation.ts';
import { providerFailure } from '../deferred/demand.ts';
import { slowActivationReport } from '../slow-reports.ts';
import { PluginActivationUnits } from './activation-units.ts';
import { StartupPluginCatalogue, type StartupPluginCataloguePorts } from './catalogue.ts';
import { attachDurableSelections } from './durable-selections.ts';
import { listRuntime, type PlannedCatalogue, type PluginPlanningPorts } from './planning.ts';
import { PluginCodePrewarming, type PluginCodePrewarmingPorts } from './prewarming.ts';

export interface PluginActivationPassesPorts extends PluginPlanningPorts {
  readonly internals: PluginHostInternals;
  readonly deferred: DeferredActivation;
  readonly chrome: StartupPluginCataloguePorts['chrome'] & { sync(entries: readonly PluginEntry[]): void };
  readonly failures: PluginFailures;
  readonly reportFailure: PluginFailureReporter;
  readonly clock: Clock;
  readonly idle?: PluginCodePrewarmingPorts['idle'];
  afterFirstFrame(generation: number): void;
}

/** In a record, so that a pass's barrier can end while its units go on. */
interface Dispatched {
  /**
   * Returned bare, the promise would be awaited by the barrier, while the units wait for the
   * barrier to end. Absent when nothing was dispatched.
   */
  readonly completion?: Promise<void>;
}

/** Decides which plugins run in a window, and brings the window there. Passes never overlap. */
export class PluginActivationPasses {
  readonly #ports: PluginActivationPassesPorts;
  readonly #units: PluginActivationUnits;
  readonly #prewarming: PluginCodePrewarming;
  /** Failures that follow from a plan and not from the plugin: the next plan decides them anew. */
  readonly #planFailures = new Set<string>();
  /** It also stands for the current plan. */
  #readyOrder: readonly PluginEntry[] = [];
  /**
   * Kept even when it failed, so a later `start` gets the same result and no second first pass.
   */
  #startup: Promise<void> | undefined;
  #startupCatalogue: StartupPluginCatalogue | undefined;
  #selections: Subscription | undefined;
  /**
   * The barrier of the latest pass of whatever kind, syncs included.
   */
  #preparation: Promise<unknown> = Promise.resolve();
  /** Of the latest pass but the syncs: those wait for every start under way, while the earlier plan stands. */
  #planned: Promise<unknown> = Promise.resolve();
  #queuedSync: Promise<void> | undefined;
  #suspended = false;

  constructor(ports: PluginActivationPassesPorts) {
    const { lifecycle, runtimes, clock, idle } = ports;
    this.#ports = ports;
    this.#units = new PluginActivationUnits(lifecycle, (id, error) =>
      this.dependencyFailed(id, (error instanceof Error && error.message) || 'Plugin dependency readiness failed'),
    );
    this.#prewarming = new PluginCodePrewarming({
      idle,
      now: () => clock.now(),
      live: (generation) => lifecycle.isLive(generation),
      prepare: (entry, generation, deadlineAt) =>
        runtimes.prepareForProbe(entry, generation, deadlineAt, 'speculative'),
    });
  }

  /** The window's first pass. Settles when its plugins have started or failed. */
  start(): Promise<void> {
    const { lifecycle, deferred, chrome, features, internals, selections } = this.#ports;
    this.#startup ??= this.#pass(async (current) => {
      lifecycle.markStarted();
      this.#suspended = false;
      features.tell((feature) => feature.starting?.());
      const viewShown = (pluginId: string, viewId: string): boolean => features.ports.viewShown(pluginId, viewId);
      const catalogue = new StartupPluginCatalogue({ deferred, chrome, current, viewShown });
      this.#startupCatalogue = catalogue;
      try {
        // A choice adopted from the host later on asks for a sync, which is a pass of its own.
        this.#selections = await attachDurableSelections(internals.api, selections, () => this.syncInBackground());
        const listed = await listRuntime(this.#ports, (entry) => catalogue.publish(entry), catalogue.signal);
        const dispatched = await this.#bringUp(listed, current);
        // Comes after the plan is adopted: a held click replayed earlier would meet the plan from
        // before.
        catalogue.finish(listed.entries);
        return dispatched;
      } finally {
        // After `finish` this does nothing. When the pass fails, it drops the held clicks and
        // prunes the provisional panels.
        catalogue.dispose();
      }
    });
    return this.#startup;
  }

  /** Settles when the window has a plan and the declared chrome stands. */
  async prepared(): Promise<void> {
    // Whoever started the window's plugins hears of the failure.
    this.start().catch(() => undefined);
    // Read after `start`, which sets it when it makes the first pass. This is the barrier alone,
    // so the plugins may still be starting.
    await this.#planned;
  }

  demandView(pluginId: string, viewId: string, interactive: boolean): boolean {
    return this.#startupCatalogue?.demand(pluginId, viewId, interactive) ?? false;
  }

  /** Settles when the plugin is active, and fails when it won't be. */
  async ownerReady(pluginId: string): Promise<void> {
    const { lifecycle, deferred, clock } = this.#ports;
    const generation = lifecycle.currentGeneration;
    // The time counts from the call, so waiting for a pass uses it up too.
    const deadlineAt = clock.now() + PLUGIN_ACTIVATION_DEADLINES.planMs;
    const assertCurrent = (): void => {
      if (lifecycle.isLive(generation) && clock.now() < deadlineAt) return;
      throw new Error('Plugin owner activation context expired');
    };
    await this.prepared();
    // `prepared` leaves syncs out; one that was queued by now is waited for here, so that the
    // activation uses its plan.
    await this.#preparation;
    assertCurrent();
    await deferred.activateSelected(pluginId, null, deadlineAt, assertCurrent);
  }

  /** Stops the plugin, forgets its failure and those of its providers, and starts it as the host has it now. */
  reload(pluginId: string): Promise<void> {
    const { runtimes, deferred, failures } = this.#ports;
    this.cancelStartupCatalogue();
    // Done at the call and not in the pass, which must first wait its turn.
    runtimes.abortStarting(pluginId);
    return this.#pass(async (current) => {
      if (this.#suspended) return {};
      await runtimes.deactivate(pluginId);
      failures.delete(pluginId);
      // The providers come from the plan that stands before the new listing. The plugin is deleted
      // by itself above, as that plan may not hold it.
      for (const { id } of deferred.plan.withDependencies([pluginId])) failures.delete(id);
      deferred.abandon(pluginId);
      return this.#bringUp(await listRuntime(this.#ports), current, pluginId);
    });
  }

  /** Also ends a suspension. */
  reloadAll(): Promise<void> {
    this.cancelStartupCatalogue();
    this.#ports.runtimes.abortStarting();
    return this.#pass(async (current) => {
      // Changed inside the pass, so that those queued earlier still find the window suspended.
      this.#suspended = false;
      await this.#stopAll();
      this.#ports.features.tell((feature) => feature.starting?.());
      return this.#bringUp(await listRuntime(this.#ports), current);
    });
  }

  /** Stops all plugins for a change of the project. None runs until `reloadAll`. */
  suspend(): Promise<void> {
    this.cancelStartupCatalogue();
    this.#ports.runtimes.abortStarting();
    return this.#pass(async () => {
      this.#suspended = true;
      // Taken first, because `#stopAll` empties the order.
      const entries = this.#readyOrder;
      await this.#stopAll();
      this.#ports.chrome.sync([]);
      await this.#ports.runtimes.releaseUnowned(entries, []);
      await runConcurrentCleanup(
        'Leaving the project',
        this.#ports.features.all.map((feature) => () => feature.suspended?.()),
      );
      return {};
    });
  }

  /** Follows what was switched, installed, removed or chosen. Calls share a sync that has not started. */
  syncEnabled(): Promise<void> {
    this.#queuedSync ??= this.#pass(async (current) => {
      // Cleared before the listing, which may miss a later change. Three calls before this point
      // share one sync; a fourth during the listing queues another.
      this.#queuedSync = undefined;
      if (!this.#ports.lifecycle.hasStarted || this.#suspended) return {};
      return this.#bringUp(await listRuntime(this.#ports), current);
    }, 'sync');
    return this.#queuedSync;
  }

  syncInBackground(): void {
    this.syncEnabled().catch((error: unknown) => console.error('[plugins] sync failed:', error));
  }

  /** Consumers before their providers: a worker starts after those that it needs. */
  teardownOrder(): string[] {
    // Keys come in the order of insertion: workers added as A, B, C are stopped as C, B, A.
    return [...this.#ports.runtimes.workers.keys()].reverse();
  }

  dependencyFailed(pluginId: string, message: string): void {
    const { failures, runtimes, deferred } = this.#ports;
    // A failure of its own is kept, a running plugin is not marked, and neither is one outside the
    // plan.
    if (failures.has(pluginId) || runtimes.hasActive(pluginId) || !deferred.plan.entry(pluginId)) return;
    failures.set(pluginId, message);
    this.#planFailures.add(pluginId);
  }

  cancelStartupCatalogue(): void {
    this.#startupCatalogue?.dispose();
  }

  dispose(): void {
    this.#prewarming.dispose();
    this.#selections?.dispose();
    // The new empty array also makes the units under way stale.
    this.#adoptOrder([]);
  }

  /** A pass that the stop overtakes ends quietly. */
  #pass(body: (current: () => boolean) => Promise<Dispatched>, kind?: 'sync'): Promise<void> {
    const { lifecycle, deferred } = this.#ports;
    // Taken at the call: a pass still queued when the generation moves does nothing when its turn
    // comes.
    const generation = lifecycle.currentGeneration;
    const current = (): boolean => lifecycle.isLive(generation) && !lifecycle.isDisposed;
    const barrier = lifecycle
      .enqueue<Dispatched>(async () => (current() ? body(current) : {}))
      .catch((error: unknown): Dispatched => {
        if (current()) throw error;
        return {};
      });
    this.#preparation = barrier;
    if (kind !== 'sync') this.#planned = barrier;
    const pass = barrier.then(({ completion }) => completion);
    this.#prewarming.after(pass, () => deferred.pending(), generation);
    return pass;
  }

  async #stopAll(): Promise<void> {
    const order = this.teardownOrder();
    // Before the stop, so that units under way are stale and don't report their plugins as failed
    // for being stopped.
    this.#adoptOrder([]);
    await this.#ports.runtimes.deactivateAll(order);
    this.#ports.failures.clear();
  }

  #adoptOrder(ordered: readonly PluginEntry[], listed?: PlannedCatalogue): void {
    const { deferred = [], dependencies = new Map(), awaiting } = listed?.plan ?? {};
    const held = (listed?.entries ?? []).flatMap((entry) => {
      const hold = awaiting?.get(entry.id);
      return hold ? [{ entry, hold }] : [];
    });
    this.#ports.deferred.reset({ ordered, deferred, dependencies, held, facts: listed?.facts });
    this.#readyOrder = ordered;
  }

  #recordFailures({ entries, plan }: PlannedCatalogue): void {
    const { failures, runtimes } = this.#ports;
    const enabled = new Set(entries.filter((entry) => entry.enabled).map(({ id }) => id));
    for (const [id, text] of failures) {
      // A plugin's own failure outlasts a new plan, so a sync does not start it again. It goes
      // when the plugin runs, is disabled or awaits something, or when its text says that the
      // facts moved.
      const isOver = this.#planFailures.has(id) || isPluginActivationFactsMoved(text) || runtimes.hasActive(id);
      if (isOver || !enabled.has(id) || plan.awaiting.has(id)) failures.delete(id);
    }
    this.#planFailures.clear();
    for (const [id, text] of plan.blocked) {
      failures.set(id, text);
      this.#planFailures.add(id);
    }
  }

  /** Adopts the plan, stops what it leaves out, and dispatches what starts with it: with `only`, that plugin alone. */
  async #bringUp(listed: PlannedCatalogue, current: () => boolean, only?: string): Promise<Dispatched> {
    const { runtimes, deferred, chrome } = this.#ports;
    const { ordered } = listed.plan;
    this.#recordFailures(listed);
    this.#adoptOrder(ordered, listed);
    // After the adoption, as the new plan decides who stays; one at a time, so that consumers have
    // stopped before their providers do.
    for (const id of this.teardownOrder()) if (!deferred.plan.entry(id)) await runtimes.deactivate(id);
    // The stops take time, and another generation may have begun meanwhile: then nothing is
    // dispatched.
    if (!current()) {
      await runtimes.releaseUnowned(listed.entries, []);
      return {};
    }
    chrome.prune();
    // With `only`, its providers come along; `isDue` passes over those that are active already.
    const eager = only === undefined ? deferred.eager() : deferred.plan.withDependencies([only]);
    return { completion: this.#activationCompletion(listed.entries, eager) };
  }

  #activationCompletion(entries: readonly PluginEntry[], eager: readonly PluginEntry[]): Promise<void> {
    const ports = this.#ports;
    const { lifecycle, runtimes, deferred, failures, clock } = ports;
    const [generation, order] = [lifecycle.currentGeneration, this.#readyOrder];
    // Narrower than the `current` of a pass: it also turns false when a later pass adopts its
    // order.
    const current = (): boolean => lifecycle.isLive(generation) && this.#readyOrder === order;
    // Asked when preparing and again when activating: in between the plugin may have been started
    // on demand or have failed.
    const isDue = ({ id }: PluginEntry): boolean => !runtimes.hasActive(id) && !failures.has(id);
    const spent: { pluginId: string; ms: number }[] = [];
    return this.#units.run({
      entries: eager.filter(({ id }) => !runtimes.quiesced.has(id)),
      current,
      dependenciesOf: (id) => deferred.dependenciesOf(id),
      prepare: async (entry) => isDue(entry) && runtimes.prepareForProbe(entry, generation, Infinity),
      async activate(entry, turn) {
        if (isDue(entry)) {
          // Monotonic, so that a change of the system time does not distort the measure.
          const began = clock.monotonic();
          await runtimes.activate(entry, generation, { turn });
          spent.push({ pluginId: entry.id, ms: Math.round(clock.monotonic() - began) });
        }
        lifecycle.releaseActivation(turn);
        // A unit that returns counts as a success for its consumers, an overtaken one too. It
        // throws when the plugin is not ready and has failed or is still active.
        if (!current() || (await runtimes.readyNow(entry.id, generation, undefined, turn))) return;
        // One that was stopped meanwhile has not failed, and neither have its consumers.
        if (failures.has(entry.id) || runtimes.hasActive(entry.id)) throw new Error(providerFailure(entry.id));
      },
      async finish() {
        const waiting = deferred.pending().map(({ id }) => id);
        const line = slowActivationReport(spent, waiting.length);
        if (line !== null) console.info(line);
        await runtimes.releaseUnowned(entries, waiting);
        // The release takes time, and a newer plan may have taken over since.
        if (!current()) return;
        ports.chrome.prune();
        ports.afterFirstFrame(generation);
      },
    });
  }
}
