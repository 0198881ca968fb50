import { activationEventTarget, type PluginActivationEventKind } from '#contracts/plugin-api/activation/events.ts';
import {
  selectPluginNotebookSerializers,
  type PluginNotebookClaim,
} from '#contracts/plugin-api/packages/contributions/notebook-selection.ts';
import { resolveFileHandler } from '#core/shared/files/resolve-file-handler.ts';
import type { PluginActivationHold } from '#core/shared/plugin-api/activation/provider-choice.ts';
import type { PluginActivationPriority, PluginEntry, PluginLifecycleTurn } from '../contract.ts';
import { activationEventsOf, DeferredPlan, type DeferredPlanInput } from './deferred-plan.ts';
import {
  demandPluginActivation,
  joinSelectedProvider,
  providerFailure,
  type DemandPorts,
  type DemandState,
} from './demand.ts';
import { createPendingFirstEvents, type PendingFirstEvents, type PluginFirstEvent } from './first-events.ts';

export interface DeferredActivationPorts extends DemandPorts {
  /** The plugin waits for something, mostly the person's choice. `resume` repeats the request that met the hold. */
  actionHeld(pluginId: string, hold: PluginActivationHold, interactive: boolean, resume: () => Promise<void>): void;
  /** Tells of the plugin's last failure, unless that has been done. */
  tellFailure(id: string): void;
  /** Which of these plugins declares the handler that a path goes to. */
  fileOwnerAmong(entries: readonly PluginEntry[], path: string): string | null;
}

/** The plugins that wait for their moment, and what brings that about. */
export class DeferredActivation {
  readonly plan = new DeferredPlan();
  readonly #ports: DeferredActivationPorts;
  readonly #events: PendingFirstEvents;
  readonly #state: DemandState;
  /** Those whose worker has ended while it was active. They wait, also when they would start with the window. */
  readonly #resting = new Set<string>();

  constructor(ports: DeferredActivationPorts) {
    this.#ports = ports;
    this.#events = this.createPendingFirstEvents();
    this.#state = { ports, plan: this.plan, demanded: new Map(), settle: (id, end) => this.#events.settle(id, end) };
  }

  createPendingFirstEvents(): PendingFirstEvents {
    return createPendingFirstEvents(() => this.#ports.now());
  }

  reset(input: DeferredPlanInput): void {
    const retained = this.plan.reset(input, this.#ports.lifecycle.currentGeneration);
    this.#events.retain(retained);
    for (const id of this.#state.demanded.keys()) if (!retained.has(id)) this.#state.demanded.delete(id);
    for (const id of this.#resting) {
      if (this.plan.entry(id)) this.plan.waiting.add(id);
      else this.#resting.delete(id);
    }
  }

  waitAgain(pluginId: string): void {
    this.#resting.add(pluginId);
    this.plan.waiting.add(pluginId);
  }

  /** It starts with the next plan as it declares. */
  restNoMore(pluginId: string): void {
    this.#resting.delete(pluginId);
  }

  /** Drops what is held for the plugin as well. */
  abandon(pluginId: string): void {
    this.restNoMore(pluginId);
    this.#state.demanded.delete(pluginId);
    this.#events.settle(pluginId, 'unreached');
  }

  /** It may run, and neither does nor has failed. */
  isPending(pluginId: string): boolean {
    return this.plan.entry(pluginId) !== undefined && this.#isAtRest(pluginId);
  }

  pending(): PluginEntry[] {
    return this.plan.ordered.filter(({ id }) => this.#isAtRest(id));
  }

  /** The entries, and the plugins that are held: their chrome shows too. */
  withHeld(entries: readonly PluginEntry[]): PluginEntry[] {
    return [...entries, ...Array.from(this.plan.holds.values(), ({ entry }) => entry)];
  }

  /** What starts with the window, and the providers that it needs. */
  eager(): PluginEntry[] {
    const { ordered, waiting } = this.plan;
    return this.plan.withDependencies(
      ordered.map(({ id }) => id).filter((id) => !waiting.has(id) && !this.#ports.hasFailed(id)),
    );
  }

  dependenciesOf(pluginId: string): readonly string[] {
    return this.plan.dependencies.get(pluginId) ?? [];
  }

  /** The waiting or held plugins that declare this event, in the plan's order. */
  ownersOf(kind: PluginActivationEventKind, target = ''): string[] {
    const wanted = target === '' ? '' : activationEventTarget(kind, target);
    const declares = (entry: PluginEntry): boolean =>
      activationEventsOf(entry).some((event) => event.kind === kind && event.target === wanted) ||
      (kind === 'onCommand' && entry.manifest?.contributes?.commands?.some(({ id }) => id === target) === true);
    return this.withHeld(this.pending())
      .filter(declares)
      .map(({ id }) => id);
  }

  ownerOf(kind: PluginActivationEventKind, target = ''): string | null {
    return this.ownersOf(kind, target)[0] ?? null;
  }

  /** The waiting plugin that would show the file: in a view of its own, or as the notebook that it reads. */
  ownerOfFile(path: string): string | null {
    const owner = this.#ports.fileOwnerAmong(this.withHeld(this.pending()), path);
    const notebookOwner = owner === null ? this.declaredNotebookSerializerOwner(path)?.pluginId : undefined;
    return owner ?? (notebookOwner !== undefined && this.isPending(notebookOwner) ? notebookOwner : null);
  }

  /** Who reads and writes the notebooks of this path's extension. A held plugin doesn't. */
  declaredNotebookSerializerOwner(path: string): PluginNotebookClaim | null {
    const plugins = this.plan.ordered.filter(({ id }) => !this.#ports.hasFailed(id));
    const { selected } = selectPluginNotebookSerializers(
      plugins.map(({ id, manifest }) => ({ pluginId: id, manifest })),
    );
    return (
      resolveFileHandler(
        path,
        selected.map((claim) => ({ ...claim, patterns: [claim.extension], owner: claim })),
      )?.claim.owner ?? null
    );
  }

  /** The waiting plugins that a file in the project would start, each with its patterns. */
  workspaceProbes(): { readonly entry: PluginEntry; readonly globs: readonly string[] }[] {
    return this.plan
      .waitingEntries('onWorkspaceContains', (id) => this.#isAtRest(id))
      .map((entry) => ({
        entry,
        globs: activationEventsOf(entry).flatMap(({ kind, target }) => (kind === 'onWorkspaceContains' ? target : [])),
      }));
  }

  async activate(
    pluginId: string,
    priority: PluginActivationPriority = 'foreground',
    unattended = false,
  ): Promise<void> {
    try {
      await demandPluginActivation(pluginId, this.#state, priority, unattended);
    } finally {
      const isWanted = this.plan.entry(pluginId) && !this.#ports.lifecycle.isDisposed;
      if (unattended && isWanted) this.#ports.tellFailure(pluginId);
    }
  }

  /** A demand is under way that tries a late start again, and tells of the last one itself. */
  mayTryAgain(pluginId: string): boolean {
    return this.#state.demanded.get(pluginId)?.unattended === true;
  }

  /** For an event that nobody waits on. A held plugin stays held. */
  async activateForEvent(owners: readonly (string | null)[]): Promise<void> {
    const waiting = new Set(owners.filter((id) => id !== null).filter((id) => this.isPending(id)));
    await Promise.all(Array.from(waiting, (id) => this.activate(id, 'foreground', true)));
  }

  /** Starts the plugin, and hands it the event once it runs. */
  async activateWith(pluginId: string, event: PluginFirstEvent): Promise<void> {
    if (this.#reportHold(pluginId, true, () => this.activateWith(pluginId, event))) return;
    this.#events.hold(pluginId, event);
    if (this.#ports.hasFailed(pluginId)) this.#events.settle(pluginId, 'failed');
    else if (!this.isPending(pluginId)) this.#events.settle(pluginId, 'activated');
    else await this.activate(pluginId);
  }

  /** Null when the plugin doesn't wait for this view. */
  activateForView(pluginId: string, viewId: string, interactive = false): Promise<void> | null {
    if (!this.ownersOf('onView', viewId).includes(pluginId)) return null;
    return this.#activateDeclaredView(pluginId, viewId, interactive);
  }

  /** Settles when the demand for the plugin, if there is one, has ended. */
  async viewOutcome(pluginId: string): Promise<void> {
    await this.#state.demanded.get(pluginId)?.completion;
  }

  async activateForAgent(pluginId: string, localId: string): Promise<void> {
    if (this.isPending(pluginId) && this.ownersOf('onAgent', localId).includes(pluginId)) {
      await this.activate(pluginId, 'foreground', true);
    } else if (!this.#ports.runtimes.hasActive(pluginId)) {
      if (this.#ports.hasFailed(pluginId)) throw new Error(providerFailure(pluginId));
      throw new Error(`Plugin ${pluginId} does not declare agent contribution ${localId}`);
    }
  }

  /** Settles when the provider is active and ready. Fails when it won't be in time, or when `assertCurrent` throws. */
  activateSelected(
    pluginId: string,
    turn: PluginLifecycleTurn | null | undefined,
    deadlineAt: number,
    assertCurrent: () => void,
  ): Promise<void> {
    return joinSelectedProvider(pluginId, this.#state, { turn, deadlineAt, assertCurrent });
  }

  /** False when no plugin waits for this command. Otherwise `run` is called once its owner has registered it. */
  runDeclaredCommand(commandId: string, run: () => void): boolean {
    const owner = this.ownerOf('onCommand', commandId);
    if (owner === null) return false;
    this.activateWith(owner, this.#events.capture('onCommand', commandId, run)).catch((error: unknown) =>
      console.error(`[plugins] ${owner} did not start for ${commandId}:`, error),
    );
    return true;
  }

  async #activateDeclaredView(pluginId: string, viewId: string, interactive: boolean): Promise<void> {
    const resume = async (): Promise<void> => this.activateForView(pluginId, viewId, interactive) ?? undefined;
    if (this.#reportHold(pluginId, interactive, resume)) return;
    await this.activate(pluginId, interactive ? 'foreground' : 'background', !interactive);
  }

  #reportHold(pluginId: string, interactive: boolean, resume: () => Promise<void>): boolean {
    const held = this.plan.holds.get(pluginId);
    if (held) this.#ports.actionHeld(pluginId, held.hold, interactive, resume);
    return held !== undefined;
  }

  #isAtRest(pluginId: string): boolean {
    return !this.#ports.runtimes.hasActive(pluginId) && !this.#ports.hasFailed(pluginId);
  }
}
