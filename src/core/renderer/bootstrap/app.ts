/*
 * Starts one window in a fixed order: settings, texts, workbench, lifecycle, then the stored
 * session. The texts need the language from the settings, and the workbench is composed once the
 * translations are set up. The runtime slot and the plugin host slot are handed to the workbench
 * while they are still empty and are filled from its result. init can complete only once per App,
 * because both slots refuse a second value.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { loadTexts } from '#contracts/shared/i18n/texts.ts';
import { initI18n } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { AppLifecycle } from '../application/lifecycle/app-lifecycle.ts';
import { runColdStart } from '../application/lifecycle/cold-start.ts';
import type { WindowPluginHost } from '../plugin-host/contract.ts';
import type { SettingsService } from '../settings/settings-service.ts';
import { type AppRuntimeSlot, createAppRuntimeSlot, createRevocableValue } from './app-runtime.ts';
import { composeWorkbench } from './compose-workbench.ts';
import type { RendererProductOptions } from './product-options.ts';
import type { StartupMetrics } from './startup-metrics.ts';

export interface AppDependencies {
  readonly hostApi: HostApi;
  readonly product: RendererProductOptions;
  readonly startupMetrics: StartupMetrics;
  readonly settings: SettingsService;
}

/** One workbench window: builds its workbench, then brings it to where the person left it. */
export class App {
  readonly lifecycle = new AppLifecycle();
  readonly runtime: AppRuntimeSlot = createAppRuntimeSlot();
  readonly #pluginHostSlot = createRevocableValue<WindowPluginHost>();
  readonly #dependencies: AppDependencies;

  constructor(dependencies: AppDependencies) {
    this.#dependencies = dependencies;
  }

  async init(): Promise<void> {
    const { hostApi, product, settings, startupMetrics } = this.#dependencies;
    const pluginHostSlot = this.#pluginHostSlot;
    await settings.load();
    await loadTexts(settings.current.language);
    startupMetrics.reach('settings');
    initI18n(settings.current.language);
    // The workbench receives the very slot its result is committed to, so `require` throws until
    // composeWorkbench has returned; parts may keep the slot but must read it later.
    const runtime = this.runtime.commit(
      composeWorkbench({
        hostApi,
        product,
        settings,
        lifecycle: this.lifecycle,
        runtime: this.runtime,
        pluginHostSlot,
      }),
    );
    // Without a plugin host this binds undefined, which still uses up the one binding, and the
    // optional calls below then do nothing.
    pluginHostSlot.bind(runtime.pluginHost);
    // Before the session comes back: what changes meanwhile must be stored, and a close must be answered.
    this.lifecycle.start();
    startupMetrics.reach('workbench');
    const { session, workspace } = runtime.tabs;
    const reportFailure = (label: string) => (error: unknown) => {
      console.error(`[app] ${label} failed:`, error);
      runtime.status.notify(failureText(error), true);
    };
    await runColdStart({
      plugins: pluginHostSlot.current?.startup,
      adoptProjectConfiguration: () => workspace.adoptProjectConfiguration(),
      restoreSession: (preparePlugins) => session.restore(preparePlugins),
      sessionRestoreFailed: reportFailure('session restore'),
      pluginStartFailed: reportFailure('plugin start'),
      // Read from the slot again instead of being kept from above, so a plugin host that was
      // cleared meanwhile gets no call.
      pluginsPrepared: () => pluginHostSlot.current?.startup.ended?.(),
      sessionFinished() {
        runtime.refresh();
        startupMetrics.reach('session');
      },
    });
  }
}
