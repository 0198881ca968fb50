/*
 * Stands in for the plugin host, which loads only when there is a package or a kept text to show.
 * Until then the port given to the window answers with neutral values, such as an empty list,
 * false or undefined. Starting, suspending and resuming are steered by `mayRun` and `suspensions`,
 * and files that might belong to a plugin wait on `planning` until the project's plugins are
 * known. The plugin screens load separately and reach the host through the same optional access.
 */
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { lazy } from '#core/shared/lifecycle/lazy.ts';
import { isCommonText } from '#core/shared/lsp/language-ids.ts';
import type { AdministeredPlugins } from '../../plugin-host/administration/contract.ts';
import { pluginSettingsSource } from '../../plugin-host/administration/settings-source.ts';
import type { WindowPluginHost } from '../../plugin-host/contract.ts';
import type { PluginHost } from '../../plugin-host/host.ts';
import { activateApplicationServiceProviders } from '../../plugin-host/services/provider-activation.ts';
import { mayStopWithUnsaved } from '../../plugin-host/stop-question.ts';
import { subscribePluginWindowNotices } from '../../plugin-host/window-notices.ts';
import type { PluginNeighbours } from '../plugins/features.ts';
import type { WindowFeature, WorkbenchServices } from './contract.ts';

/** The person waits for the answer of a service. */
const PROVIDER_START_MS = 30_000;

/**
 * The window's plugins. This is all of them that a window without a package pays for: the plugin host and its features
 * (`bootstrap/plugins`) load when the host process says that there is one.
 */
export function composePlugins(services: WorkbenchServices, neighbours: PluginNeighbours): WindowFeature {
  const { terminals } = neighbours;
  const { hostApi, lifecycle, tabs, runBackground } = services;
  const stopped = new AbortController();
  const agentListeners = new Set<() => void>();
  const agentsChanged = (): void => agentListeners.forEach((listener) => listener());
  const host = lazy(
    () => import('../plugins/plugin-host.ts'),
    ({ createPluginHost }): PluginHost => {
      const plugins = createPluginHost(services, neighbours);
      // `screens` is declared further down. That works because this function runs after the whole
      // composition is done, and it does nothing while the screens are not loaded.
      const showStates = (): void => screens.current?.refreshStates();
      plugins.features.join({ syncDeclared: showStates, worker: () => ({ activated: showStates }) });
      plugins.features.ports.coreIdeTasks?.().subscribe(agentsChanged);
      return plugins;
    },
    AbortSignal.any([lifecycle.signal, stopped.signal]),
  );
  /** The project's configuration is adopted, and the window has begun to start its plugins. */
  let mayRun = false;
  /** The first is that of the window's start, which goes on to start the plugins itself. */
  let suspensions = 0;
  // Asks the host process again at each call as long as no host is loaded. This is how a window
  // that began without packages finds its first one. Undefined means that there is none.
  const whenPresent = async () => host.current ?? ((await hostApi.pluginsPresent()) ? await host.load() : undefined);

  /** Also for the first package of a window that had none. */
  async function syncEnabled(): Promise<void> {
    const plugins = mayRun ? await whenPresent() : undefined;
    // Checked a second time because the window may have been suspended or stopped while the host
    // was loading. Going on would start plugins for a project that is being left.
    if (!plugins || !mayRun) return;
    // A host that has run before is brought in line with the settings, while a fresh one gets its
    // first start.
    await (plugins.lifecycle.hasStarted ? plugins.syncEnabled() : plugins.passes.start());
    agentsChanged();
  }

  // A count and not a flag, since switches may overlap. With two under way, the end of the first
  // leaves 1, and `isSwitching` stays true until the second ends too.
  let switches = 0;
  async function switchEnabled(change: () => Promise<unknown>): Promise<void> {
    switches += 1;
    try {
      await change();
    } finally {
      // Lowered before the sync, so that the sync no longer counts as part of the switch. Both
      // steps also run when the change fails, and its error still reaches the caller if the sync
      // succeeds.
      switches -= 1;
      // Also for what the settings said meanwhile, which nobody else acts on.
      await syncEnabled();
    }
  }

  let first: ReturnType<typeof whenPresent> | undefined;
  const begin = (): ReturnType<typeof whenPresent> => {
    mayRun = true;
    // `prepare` and `start` share one promise, so the host process is asked once for the window's
    // start, whichever of them comes first.
    return (first ??= whenPresent());
  };

  /** Until it settles, nobody can tell which of the project's plugins shows a file. */
  let planning: Promise<unknown> | undefined;
  // Makes a plan the one that files wait for. Errors are swallowed, because a failed plan must
  // still let the files go on.
  function awaitPlan(plan: Promise<unknown>): void {
    const latest = plan
      .catch(() => undefined)
      .finally(() => {
        // Only the latest plan clears the field. If plan B has replaced plan A, the end of A
        // leaves B in place, and files that waited for A find B and wait again.
        if (planning === latest) planning = undefined;
      });
    planning = latest;
  }
  const startPlanned = Promise.withResolvers<void>();
  awaitPlan(startPlanned.promise);
  /** Files that were opened since the last project's plugins began to stop go on to wait for the plan of the next. */
  let endSuspension = (): void => {};

  const pluginHost: WindowPluginHost = {
    startup: {
      prepare: async () => {
        const preparation = begin().then((plugins) => plugins?.passes.prepared());
        // Released on failure as well. Otherwise a file opened during a broken start would never
        // be shown.
        return preparation.finally(startPlanned.resolve);
      },
      async start() {
        await (await begin())?.passes.start();
        agentsChanged();
      },
      ended: startPlanned.resolve,
    },
    loaded: () => host.current,
    async activateServiceProviders(ids) {
      if (!host.current || ids.length === 0) return;
      // The deadline is a point in time, 30 seconds from now, shared by all the ids of this call
      // instead of granted to each.
      const deadline = systemClock.now() + PROVIDER_START_MS;
      await activateApplicationServiceProviders(host.current.deferred, ids, deadline, () => undefined, systemClock);
    },
    syncEnabled,
    get isSwitching() {
      return switches > 0;
    },
    get isSuspended() {
      return !mayRun;
    },
    async suspend() {
      mayRun = false;
      suspensions += 1;
      // The first suspension needs no wait of its own, as `startPlanned` is already pending. From
      // the second on, the new wait is installed before the old one is released, so files let go
      // by the old one find the new one instead of an empty field.
      if (suspensions > 1) {
        const suspended = Promise.withResolvers<void>();
        awaitPlan(suspended.promise);
        endSuspension();
        endSuspension = suspended.resolve;
      }
      await host.current?.passes.suspend();
    },
    resume() {
      // With fewer than two suspensions this is still the window's own start, and `startup` starts
      // the plugins. Resuming here as well would start them twice.
      if (suspensions < 2) return;
      mayRun = true;
      const plugins = host.current;
      // Plugins that ran for the last project are all reloaded for the new one. Otherwise
      // `syncEnabled` looks for packages, loads the host if there are some, and starts it.
      runBackground('start plugins', plugins?.lifecycle.hasStarted ? () => plugins.passes.reloadAll() : syncEnabled);
      // The window may leave this project too before its first plugin host has come.
      awaitPlan(whenPresent().then((loaded) => (mayRun ? loaded?.passes.prepared() : undefined)));
      // Comes after the new plan is in place, for the same reason as in `suspend`: the released
      // files must find a plan to wait for.
      endSuspension();
    },
    stageWebPreview: async (context) =>
      (await host.current?.features.ports.agentContext?.stageWebPreview(context)) ?? {
        ok: false,
        code: 'task_ingress_unavailable',
      },
    fileForAgent: (...given) => host.current?.features.ports.agentContext?.fileForAgent(...given),
    hasAgentFor: (rowId) => host.current?.features.ports.agentContext?.hasAgentFor(rowId) ?? false,
    coreIdeTaskPorts: () => host.current?.features.ports.coreIdeTasks?.(),
    onAgentsChanged(listener) {
      agentListeners.add(listener);
      return () => void agentListeners.delete(listener);
    },
    async stop() {
      // Set first, so that a sync which is still waiting gives up at its second check instead of
      // starting plugins in a window that is closing.
      mayRun = false;
      stopped.abort();
      await host.current?.stop();
    },
    fireTheme: (type) => host.current?.publish('theme', type),
    fireLanguage: (language) => host.current?.publish('language', language),
    syncSettings: () => host.current?.runtimes.syncSettings(),
    activeEditorChanged: () => host.current?.activeEditorChanged(),
    tabClosed: (tabId, filePath) => host.current?.onTabClosed(tabId, filePath),
    // Without a host no plugin can object, so the answer is true and the tab may close.
    prepareClose: async (tabId, capture) => host.current?.prepareDocumentClose(tabId, capture) ?? true,
    demandFileOpen: (path) => host.current?.demandFileOpen(path),
    openFileWhenHandlerArrives(path, open, undelivered) {
      // Common text is not worth the wait.
      if (!planning || isCommonText(path)) {
        return host.current?.openFileWhenHandlerArrives(path, open, undelivered) ?? false;
      }
      // Asks again once the plan has settled, which may lead to another wait if a newer plan has
      // come. The caller has already been told true, so `undelivered` is its only way to learn
      // that no plugin takes the file.
      void planning.then(() => pluginHost.openFileWhenHandlerArrives(path, open, undelivered) || undelivered());
      return true;
    },
    activateForMarkdownFence: (language) => host.current?.activateForMarkdownFence(language),
    activateForMarkdownDocument: () => host.current?.activateForMarkdownDocument(),
    markdownRules: {
      markdownRuleOf: (...values) => host.current?.markdownRules.markdownRuleOf(...values),
      activateForMarkdownRule: (...values) => host.current?.markdownRules.activateForMarkdownRule(...values),
    },
  };

  const recovery = () => host.current?.features.ports.documentRecovery;
  const administered: AdministeredPlugins = {
    isActive: (id) => host.current?.isActive(id) ?? false,
    getFailure: (id) => host.current?.getFailure(id) ?? host.current?.runtimes.endReason(id),
    getHoldReason: (id) => host.current?.getHoldReason(id),
    refusedKeys: (id) => host.current?.features.ports.refusedKeys(id) ?? [],
    unsavedInPlugin: (id) => host.current?.features.ports.unsavedInPlugin(id) ?? [],
    reload: async (id) => host.current?.reload(id),
    // Without a host there is nothing to observe, but the change itself must still be made.
    stoppedDuring: (id, change) => host.current?.stoppedDuring(id, change) ?? change(),
    syncEnabled,
    switchEnabled,
    getSetting: (id, key, fallback) => host.current?.getSetting(id, key, fallback) ?? fallback,
    setSetting(...values) {
      // Reading a setting falls back quietly, but writing must not: the caller would take a lost
      // value for a saved one.
      if (!host.current) throw new Error('this window runs no plugins');
      host.current.setSetting(...values);
    },
    waitingDocumentSummaries: () => recovery()?.waitingDocumentSummaries() ?? [],
    exportWaitingDocument: async (key) => recovery()?.exportWaitingDocument(key) ?? false,
    retainedDocumentSummaries: () => recovery()?.retainedDocumentSummaries() ?? [],
    exportRetainedDocument: async (key) => recovery()?.exportRetainedDocument(key) ?? false,
    discardRetainedDocument: (key) => recovery()?.discardRetainedDocument(key) ?? false,
  };
  /** Texts may outlive the last plugin, and only the plugin host shows them. A session that can't be read has none. */
  const hasKeptTexts = (): Promise<boolean> =>
    hostApi.pluginTextsAfterRemoval(tabs.session.projectFolder, []).then(
      ({ retained, hasUnsaved }) => hasUnsaved || retained.length > 0,
      () => false,
    );
  const api = {
    ...hostApi,
    /** Whoever shows a plugin goes on to read its settings and its state, which the plugin host has. */
    async pluginsList() {
      if (!(await whenPresent()) && (await hasKeptTexts())) await host.load();
      return hostApi.pluginsList();
    },
  };
  const screens = lazy(
    () => import('../plugins/screens.ts'),
    ({ createPluginScreens }) => createPluginScreens(services, { api, host: administered, notify: services.notify }),
    lifecycle.signal,
  );
  const openPlugins = (): void => runBackground('open plugins', async () => (await screens.load()).openPlugins());

  services.docks.sidePanels.pinAction({
    id: 'plugins',
    titleKey: 'plugins.title',
    icon: 'blocks',
    side: 'left',
    onClick: openPlugins,
  });

  const notices = subscribePluginWindowNotices({
    api: hostApi,
    notify: services.notify,
    syncEnabled,
    quiesce: (notice) => host.current?.quiesce(notice),
    documentRecovery: recovery,
    mayStop: (id) => mayStopWithUnsaved(administered.unsavedInPlugin(id)),
    schedules: () => host.current?.features.ports.schedules(),
    openHostTerminal: (runToken, title) => terminals.terminalTabs.openHostTerminal(runToken, title),
    flushSession: () => tabs.session.flush(tabs.workspace.folders),
  });
  return {
    routes: { plugins: openPlugins },
    ports: { pluginHost, pluginSettings: pluginSettingsSource(administered, api) },
    refreshLabels: () => screens.current?.refreshLanguage(),
    projectChanged: () => screens.current?.projectChanged(),
    dispose: () => notices.forEach((unsubscribe) => unsubscribe()),
  };
}
