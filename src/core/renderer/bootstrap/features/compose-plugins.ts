import { lazy } from '#core/shared/lifecycle/lazy.ts';
import type { WindowPluginHost } from '../../plugin-host/contract.ts';
import { subscribePluginWindowNotices } from '../../plugin-host/window-notices.ts';
import type { WindowFeature, WorkbenchServices } from './contract.ts';

/**
 * The window's plugins. This is all of them that a window without a package pays for: the plugin host and its features
 * (`bootstrap/plugins`) load when the host process says that there is one.
 */
export function composePlugins(services: WorkbenchServices): WindowFeature {
  const { hostApi, lifecycle, tabs, runBackground } = services;
  const stopped = new AbortController();
  const host = lazy(
    () => import('../plugins/plugin-host.ts'),
    ({ createPluginHost }) => createPluginHost(services),
    AbortSignal.any([lifecycle.signal, stopped.signal]),
  );
  /** The project's configuration is adopted, and the window has begun to start its plugins. */
  let mayRun = false;
  /** The first is that of the window's start, which goes on to start the plugins itself. */
  let suspensions = 0;
  const whenPresent = async () => host.current ?? ((await hostApi.pluginsPresent()) ? await host.load() : undefined);

  /** Also for the first package of a window that had none. */
  async function syncEnabled(): Promise<void> {
    const plugins = mayRun ? await whenPresent() : undefined;
    if (plugins && mayRun) await (plugins.lifecycle.hasStarted ? plugins.syncEnabled() : plugins.passes.start());
  }

  let first: ReturnType<typeof whenPresent> | undefined;
  const begin = (): ReturnType<typeof whenPresent> => {
    mayRun = true;
    return (first ??= whenPresent());
  };

  const pluginHost: WindowPluginHost = {
    startup: {
      prepare: async () => (await begin())?.passes.prepared(),
      start: async () => (await begin())?.passes.start(),
    },
    loaded: () => host.current,
    syncEnabled,
    async suspend() {
      mayRun = false;
      suspensions += 1;
      await host.current?.passes.suspend();
    },
    resume() {
      if (suspensions < 2) return;
      mayRun = true;
      const plugins = host.current;
      runBackground('start plugins', plugins?.lifecycle.hasStarted ? () => plugins.passes.reloadAll() : syncEnabled);
    },
    async stop() {
      mayRun = false;
      stopped.abort();
      await host.current?.stop();
    },
    fireTheme: (type) => host.current?.publish('theme', type),
    fireLanguage: (language) => host.current?.publish('language', language),
    syncSettings: () => host.current?.runtimes.syncSettings(),
    activeEditorChanged: () => host.current?.activeEditorChanged(),
    tabClosed: (tabId, filePath) => host.current?.onTabClosed(tabId, filePath),
    prepareClose: async (tabId, capture) => host.current?.prepareDocumentClose(tabId, capture) ?? true,
    demandFileOpen: (path) => host.current?.demandFileOpen(path),
    openFileWhenHandlerArrives: (...values) => host.current?.openFileWhenHandlerArrives(...values) ?? false,
    activateForMarkdownFence: (language) => host.current?.activateForMarkdownFence(language),
    activateForMarkdownDocument: () => host.current?.activateForMarkdownDocument(),
    markdownRules: {
      markdownRuleOf: (...values) => host.current?.markdownRules.markdownRuleOf(...values),
      activateForMarkdownRule: (...values) => host.current?.markdownRules.activateForMarkdownRule(...values),
    },
  };

  const notices = subscribePluginWindowNotices({
    api: hostApi,
    syncEnabled,
    quiesce: (notice) => host.current?.quiesce(notice),
    flushSession: () => tabs.session.flush(tabs.workspace.folders),
  });
  return { ports: { pluginHost }, dispose: () => notices.forEach((unsubscribe) => unsubscribe()) };
}
