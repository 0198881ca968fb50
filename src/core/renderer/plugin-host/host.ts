/*
 * Wires one window's plugin machinery together and gives the workbench a single object to call.
 * The constructor builds contributions, runtimes, deferred activation and passes in that order,
 * and they reach one another through callbacks because each needs parts that are built later.
 * Requests then go to the passes, to the deferred plan or to the contributions, while the chrome
 * is updated by telling the joined features. The parts share one failures map, one selection
 * journal and one lifecycle, whose disposed state turns setting writes and declared-chrome updates
 * into no-ops.
 */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import type { PluginDataScope } from '#contracts/plugin-api/packages/manifest.ts';
import { pluginDeclaredPanels } from '#contracts/plugin-api/views/declarations.ts';
import type { PluginEventKind } from '#contracts/plugin-api/workers/events.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { standardLanguageId } from '#core/shared/lsp/language-ids.ts';
import type { PluginActivationHold } from '#core/shared/plugin-api/activation/provider-choice.ts';
import { PluginServiceSelectionJournal } from '#core/shared/plugin-api/services/selection-journal.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import { isLatePluginStart, type PluginEntry, type PluginFailures } from './activation/contract.ts';
import { DeferredActivation } from './activation/deferred/deferred-activation.ts';
import * as moments from './activation/deferred/moments.ts';
import { PluginEventRouter } from './activation/event-router.ts';
import { PluginLifecycleCoordinator } from './activation/lifecycle/coordinator.ts';
import { PluginActivationPasses, type PluginActivationPassesPorts } from './activation/passes/passes.ts';
import { ServiceProviderChooser } from './activation/passes/provider-chooser.ts';
import { createPluginViewStartup } from './activation/passes/restored-views.ts';
import { PluginRevivals } from './activation/revivals.ts';
import { PluginRuntimeManager } from './activation/runtimes/runtime-manager.ts';
import { PluginContributionRegistry } from './contributions/registry.ts';
import { writePluginSetting } from './contributions/setting-writes.ts';
import { PluginHostFeatures } from './feature.ts';
import { createPluginQuiesce } from './host-quiesce.ts';
import { stopPluginHost } from './host-shutdown.ts';
import type { PluginHostInternals } from './internals.ts';
import type { PluginContainerWorkerTransport } from './workers/container/transport.ts';
import type { PluginFailureReporter } from './workers/runtime/contract.ts';

export interface PluginHostOptions extends Pick<PluginActivationPassesPorts, 'idle'> {
  readonly internals: PluginHostInternals;
  readonly transport: PluginContainerWorkerTransport;
  readonly reportFailure: PluginFailureReporter;
  readonly clock: Clock;
  /** Runs it once the window has been drawn. */
  afterFrame(run: () => void): void;
}

/** The one object through which the workbench reaches a window's plugins. Its features join `features`. */
export class PluginHost {
  readonly internals: PluginHostInternals;
  readonly reportFailure: PluginFailureReporter;
  readonly features = new PluginHostFeatures();
  /**
   * Failure text by plugin id. This same Map object is handed to the runtimes, the deferred
   * activation, the passes, the chooser and the quiesce, so entries must be changed in place; a
   * copy would let them disagree about who has failed.
   */
  readonly failures: PluginFailures = new Map();
  readonly selections = new PluginServiceSelectionJournal();
  readonly lifecycle: PluginLifecycleCoordinator;
  readonly contributions: PluginContributionRegistry;
  readonly runtimes: PluginRuntimeManager;
  readonly deferred: DeferredActivation;
  readonly passes: PluginActivationPasses;
  /**
   * Field initializers run before the constructor body, so `PluginRevivals` receives a host whose
   * `internals`, `runtimes`, `deferred` and `passes` are still undefined. It may keep the
   * reference, but can read those only later.
   */
  readonly revivals = new PluginRevivals(this);
  readonly viewStartup: ReturnType<typeof createPluginViewStartup>;
  readonly quiesce: ReturnType<typeof createPluginQuiesce>;
  readonly #clock: Clock;
  readonly #chooser: ServiceProviderChooser;
  readonly #events: PluginEventRouter;
  /**
   * Null stands for no active tab, which is also the state before the first report.
   */
  #lastActiveEditorTabId: string | null = null;
  #stopPromise: Promise<void> | undefined;

  constructor(options: PluginHostOptions) {
    const { internals, reportFailure, clock } = options;
    const { features, failures, selections } = this;
    const now = (): number => clock.now();
    this.internals = internals;
    this.reportFailure = reportFailure;
    this.#clock = clock;
    this.#events = new PluginEventRouter({ now });
    const lifecycle = (this.lifecycle = new PluginLifecycleCoordinator(clock));
    const contributions = (this.contributions = new PluginContributionRegistry({
      internals,
      // `runtimes` is a const declared further down. The arrow looks it up only when called, so
      // this works after construction; a call while the registry is still being constructed would
      // throw a ReferenceError.
      beginGesture: (pluginId, commandId) => runtimes.beginGesture(pluginId, commandId),
    }));
    // Carries the options as well, `idle`, `transport`, `clock` and `reportFailure` among them, so
    // the parts below take their ports from one object. The names listed after the spread win over
    // options of the same name.
    const shared = { ...options, features, failures, selections, lifecycle, contributions };
    const runtimes = (this.runtimes = new PluginRuntimeManager({
      ...shared,
      mayTryAgain: (pluginId) => deferred.mayTryAgain(pluginId),
      stopped: (pluginId) => deferred.restNoMore(pluginId),
      // The plugin is put back to waiting first, so that the pass or the pruning that follows
      // already sees it in that state. A full pass runs only when the plugins must be listed
      // again; otherwise redrawing the declared chrome is enough.
      endedByItself: (pluginId, needsListing) => {
        deferred.waitAgain(pluginId);
        if (needsListing) passes.syncInBackground();
        else this.pruneDeclared();
      },
      // Abandons the plugin before the pass starts, so the pass does not begin with its deferred
      // start still standing.
      revoked(pluginId) {
        deferred.abandon(pluginId);
        passes.syncInBackground();
      },
    }));
    const deferred: DeferredActivation = (this.deferred = new DeferredActivation({
      lifecycle,
      runtimes,
      now,
      hasFailed: (id) => failures.has(id),
      // Clears the failure only if it is that of a late start. Any other failure stays in the map,
      // and the plugin still counts as failed.
      forgetLateStart: (id) => isLatePluginStart(failures.get(id)) && failures.delete(id),
      tellFailure: (id) => runtimes.activations.tellFailure(id),
      // Records the failure with the passes and also tells the person, since the plugin named here
      // did not fail by itself but through one it depends on.
      dependencyFailed: (id, message) => {
        passes.dependencyFailed(id, message);
        internals.notify(t('plugins.activationFailed', { id, error: message }), true);
      },
      replan: () => passes.syncEnabled(),
      report: (id, operation, code, message) => reportFailure(id, operation, code, message, new Error(message)),
      actionHeld: (...held) => this.#actionHeld(...held),
      fileOwnerAmong: (entries, path) => features.ports.fileOwnerAmong(entries, path),
    }));
    const passes: PluginActivationPasses = (this.passes = new PluginActivationPasses({
      ...shared,
      runtimes,
      deferred,
      chrome: {
        sync: (entries) => this.#syncDeclared(entries),
        prune: () => this.pruneDeclared(),
        syncProvisionalPanels: (entries) => features.tell((feature) => feature.syncProvisionalPanels?.(entries)),
      },
      // The generation is checked when the frame has been drawn, not when the callback is
      // registered: the lifecycle may have moved on in between, and features must not hear of a
      // generation that is no longer live.
      afterFirstFrame: (generation) =>
        options.afterFrame(() => {
          if (lifecycle.isLive(generation)) features.tell((feature) => feature.afterFirstFrame?.(generation));
        }),
    }));
    this.#chooser = new ServiceProviderChooser({
      ...shared,
      list: () => internals.api.pluginsList(),
      // Read at each call, so a port that a feature supplies after construction is still found.
      chooseNative: () => features.ports.chooseNative,
      syncEnabled: () => passes.syncEnabled(),
    });
    this.viewStartup = createPluginViewStartup({ lifecycle, passes, deferred, clock });
    this.quiesce = createPluginQuiesce({ runtimes, passes, deferred, failures });
  }

  isActive(pluginId: string): boolean {
    return this.runtimes.hasActive(pluginId);
  }

  getFailure(pluginId: string): string | undefined {
    return this.failures.get(pluginId);
  }

  /**
   * A hold for a service is reported before mere waiting. Being in the plan's waiting set is not
   * enough: the start must also still be pending, or the answer is undefined.
   */
  getHoldReason(pluginId: string): string | undefined {
    const held = this.deferred.plan.holds.get(pluginId);
    if (held) return t('plugins.heldForService', { service: held.hold.service });
    const isWaiting = this.deferred.plan.waiting.has(pluginId) && this.deferred.isPending(pluginId);
    return isWaiting ? t('plugins.startsWhenNeeded') : undefined;
  }

  reload(pluginId: string): Promise<void> {
    return this.passes.reload(pluginId);
  }

  syncEnabled(): Promise<void> {
    return this.passes.syncEnabled();
  }

  /**
   * Stops the plugin, and lets nothing start it until `change` has settled: an agent's task that has lost it asks for it
   * again at once. It goes on if it may still run. `change` lists the plugins anew itself.
   */
  async stoppedDuring(pluginId: string, change: () => Promise<void>): Promise<void> {
    // Both phases carry the same operation id and order; for a plugin `demo` these are
    // `switch-off:demo` and `['demo']`.
    const notice = { opId: `switch-off:${pluginId}`, order: [pluginId] };
    // Awaited before `change` begins, so the change does not overlap the draining.
    await this.quiesce({ ...notice, phase: 'draining' });
    try {
      await change();
    } finally {
      // Runs also when `change` rejects, so a failed change does not leave the plugin held back.
      // The rejection still reaches the caller.
      await this.quiesce({ ...notice, phase: 'released' }, true);
    }
  }

  /** Runs alone, after the lifecycle work that is queued. */
  enqueueLifecycle<Value>(task: () => Promise<Value>): Promise<Value> {
    return this.lifecycle.enqueue(task);
  }

  /** As the person's action, from the palette, a key, a menu or a button. A waiting owner starts first. */
  executeCommand(commandId: string): void {
    moments.executePluginCommand(commandId, {
      commands: this.contributions,
      deferred: this.deferred,
      busy: () => this.lifecycle.busy,
      enqueue: (task) => this.enqueueLifecycle(task),
    });
  }

  observeViewActivation(pluginId: string, viewId: string, interactive: boolean) {
    return moments.observeViewActivation(this.passes, this.deferred, this.lifecycle, pluginId, viewId, interactive);
  }

  openFileWhenHandlerArrives(path: string, open: () => void, undelivered: () => void): boolean {
    return moments.openFileWhenHandlerArrives(this.deferred, () => this.#clock.now(), path, open, undelivered);
  }

  demandFileOpen(path: string): void {
    // Either lookup may find nothing. The `flatMap` below drops missing ids: `['json', undefined]`
    // becomes `['json']`.
    const languageIds = [standardLanguageId(path), this.features.ports.declaredLanguageId(path)];
    inBackground(
      moments.demandFileOpen(
        this.deferred,
        path,
        languageIds.flatMap((id) => id ?? []),
      ),
    );
  }

  activateForMarkdownFence(language: string): void {
    inBackground(this.deferred.activateForEvent(this.deferred.ownersOf('onMarkdown', language)));
  }

  activateForMarkdownDocument(): void {
    inBackground(this.deferred.activateForEvent(this.deferred.ownersOf('onMarkdownDocument')));
  }

  /** The rules of plugins that may not run yet. */
  readonly markdownRules = {
    // Undefined when the plugin is not in the plan, declares no markdown rules, or has no rule
    // with this id.
    markdownRuleOf: (pluginId: string, ruleId: string) =>
      this.deferred.plan.entry(pluginId)?.manifest?.contributes?.markdown?.rules?.find(({ id }) => id === ruleId),
    // Starts the plugin only if it declares the rule, so an unknown plugin or rule id does
    // nothing.
    activateForMarkdownRule: (pluginId: string, ruleId: string): void => {
      if (this.markdownRules.markdownRuleOf(pluginId, ruleId)) inBackground(this.deferred.activateForEvent([pluginId]));
    },
  };

  getSetting(pluginId: string, key: string, fallback?: unknown): unknown {
    // `??` replaces null as well as undefined, so a stored null gives the fallback, while false, 0
    // and an empty string are kept.
    return ownRow(this.internals.getPluginConfig(pluginId), key) ?? fallback;
  }

  setSetting(
    pluginId: string,
    key: string,
    value: unknown,
    scope: PluginDataScope = 'project',
    fallback?: unknown,
  ): void {
    // After disposal the write is dropped silently: nothing is persisted and no subscriber is
    // told.
    if (this.lifecycle.isDisposed) return;
    writePluginSetting(value, {
      persist: () => this.internals.setPluginConfig(pluginId, key, value, scope),
      // Reads with the same fallback as the caller's, so the current value is the one `getSetting`
      // would show that caller.
      readCurrent: () => this.getSetting(pluginId, key, fallback),
      publish: (current) => this.notifyConfigChanged(pluginId, key, current),
      failed: (error) => this.internals.notify(pluginErrorText(error), true),
    });
  }

  notifyConfigChanged(pluginId: string, key: string, value: unknown): void {
    this.contributions.notifyConfigChanged(pluginId, key, value);
  }

  /** Tells the subscribers of a fact of the workbench, after this turn. A document's events name it as `partition`. */
  publish(kind: PluginEventKind, payload: unknown, partition?: string): void {
    // Without subscribers nothing is queued, so one that subscribes later does not receive earlier
    // facts.
    if (!this.contributions.hasSubscribers(kind)) return;
    const deliver = (): void => {
      for (const event of this.#events.drain()) this.contributions.deliver(event);
    };
    // When the queue refuses the event, what it holds is delivered at once, within this call, and
    // the same event is then offered again. This is the one case where subscribers hear something
    // before `publish` returns.
    if (!this.#events.publish(kind, payload, partition).accepted) {
      // A full queue of saves is emptied, never skipped.
      deliver();
      this.#events.publish(kind, payload, partition);
    }
    queueMicrotask(deliver);
  }

  /** The payload is the active tab's id. Told only when that is another. */
  activeEditorChanged(): void {
    // Turns undefined into null so that the comparison works from the start. Reports of no tab,
    // `a`, `a`, no tab publish twice: `a`, then null.
    const tabId = this.internals.activeTabId() ?? null;
    if (tabId !== this.#lastActiveEditorTabId) this.publish('activeEditor', tabId);
    // Remembered even if nobody was subscribed, so a new subscriber hears nothing until the tab
    // changes again.
    this.#lastActiveEditorTabId = tabId;
  }

  onTabClosed(tabId: string, filePath: string | undefined): void {
    // Each worker forgets the tab and closes the file's retention scope before the features are
    // told.
    for (const { tabIds, refs } of this.runtimes.workers.values()) {
      tabIds.delete(tabId);
      refs.closeRetentionScope('document', filePath);
    }
    this.features.tell((feature) => feature.tabClosed?.(tabId, filePath));
  }

  async prepareDocumentClose(...values: Parameters<NonNullable<PluginHostFeatures['all'][number]['prepareClose']>>) {
    // Asks the features one after another and stops at the first that answers false; later ones
    // are not asked. Only a strict false refuses: a feature without the hook, or one that answers
    // undefined, agrees. The hook is called detached from its feature, so it cannot rely on
    // `this`.
    for (const { prepareClose } of this.features.all) if ((await prepareClose?.(...values)) === false) return false;
    return true;
  }

  /** Leaves the chrome of the plugins that run, wait or are held, and of a failed one whose open panel says why. */
  pruneDeclared(): void {
    const { deferred } = this;
    // A plugin without a failure stays. A failed one stays if at least one of its declared panels
    // is shown: with one panel open and another closed it is kept, with both closed it goes.
    const stays = ({ id, manifest }: PluginEntry): boolean =>
      !this.failures.has(id) ||
      pluginDeclaredPanels(manifest).some((panel) => this.features.ports.viewShown(id, panel.id));
    this.#syncDeclared(deferred.withHeld(deferred.plan.ordered.filter(stays)));
  }

  stop(): Promise<void> {
    // The first call starts the shutdown and later calls get the same promise, so the host is
    // stopped once however often this is asked.
    return (this.#stopPromise ??= stopPluginHost(this));
  }

  #syncDeclared(entries: readonly PluginEntry[]): void {
    if (!this.lifecycle.isDisposed) this.features.tell((feature) => feature.syncDeclared?.(entries));
  }

  #actionHeld(pluginId: string, hold: PluginActivationHold, interactive: boolean, resume: () => Promise<void>): void {
    // A start that no person asked for stays held without a message. Otherwise the person chooses
    // a provider if the hold offers a selection, and `resume` goes to the chooser; if it does not,
    // a notice names the missing service and `resume` is unused.
    if (!interactive) return;
    if (hold.selection) inBackground(this.#chooser.choose(pluginId, hold, resume));
    else this.internals.notify(`${pluginId}: ${t('plugins.heldForService', { service: hold.service })}`, true);
  }
}

/**
 * For callers that do not wait for the start. Catching here keeps a failed activation from
 * becoming an unhandled rejection, and the caller does not learn of it.
 */
function inBackground(activation: Promise<unknown>): void {
  activation.catch((error: unknown) => console.error('[plugins] activation failed:', error));
}
