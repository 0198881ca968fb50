/*
 * Takes the local servers that terminals report through `offers`, draws them as buttons in the
 * status bar, and opens a chosen one in a tab. The tab controller is loaded with the first `open`,
 * and asks the plugin host to stage a page through `stage`. The setting is read anew at each step,
 * as it can change at any time.
 */
import type { WebPreviewContext } from '#contracts/shared/web-preview.ts';
import { lazy } from '#core/shared/lifecycle/lazy.ts';
import { DevServerPreviewOffers } from '../../ui/web-preview/dev-server-offers.ts';
import { mountWebPreviewOffers } from '../../ui/web-preview/offer-buttons.ts';
import type { WindowFeature, WorkbenchServices } from './contract.ts';

type Services = Pick<WorkbenchServices, 'hostApi' | 'settings' | 'tabs' | 'page' | 'pluginHost'>;

export interface WebPreviews extends WindowFeature {
  /** Whoever shows a program's output tells it here. */
  readonly offers: DevServerPreviewOffers;
}

/** Offers the local servers that terminals print in the status bar, and shows their pages in tabs. */
export function createWebPreviewComposition({ hostApi, settings, tabs, page, pluginHost }: Services): WebPreviews {
  const life = new AbortController();
  const offers = new DevServerPreviewOffers();
  const enabled = (): boolean => settings.current['workbench.webPreview'];

  // Failures are thrown as codes: the setting is off, the host refused with a code of its own, or
  // there is no host or no code, which gives `web_preview_unavailable`.
  async function stage(context: WebPreviewContext): Promise<void> {
    if (!enabled()) throw new Error('web_preview_disabled');
    const result = await pluginHost()?.stageWebPreview(context);
    if (!result?.ok) throw new Error(result?.code ?? 'web_preview_unavailable');
  }

  const controller = lazy(
    () => import('../../application/web-preview/web-preview-tabs.ts'),
    ({ WebPreviewTabController }) =>
      new WebPreviewTabController({
        api: hostApi.webPreview,
        // `onClosed` is kept under the tab's id as its disposer, so the controller hears of the
        // tab's end.
        addTab(tab, onClosed) {
          tabs.groups.active.tabManager.addTab(tab);
          tabs.sessions.setPluginDisposer(tab.id, onClosed);
        },
        removeTab: (id) => tabs.closeTab(id),
        activateTab: (id) => tabs.groups.activateTab(id),
        stage,
      }),
    life.signal,
  );
  async function open(url: string): Promise<string> {
    const loaded = await controller.load();
    // `applySettings` reaches only a loaded controller, so one that has just come must be told the
    // current state before it opens anything.
    loaded.setEnabled(enabled());
    return loaded.open(url);
  }

  let drawOffers: (() => void) | undefined;
  const unmount = mountWebPreviewOffers(page.statusBar.offers, offers, open, {
    enabled,
    // Keeps the mounted buttons' draw function, so that changed settings or labels can redraw
    // them; the returned function lets go of it.
    watch(render) {
      drawOffers = render;
      return () => (drawOffers = undefined);
    },
  });
  return {
    offers,
    applySettings() {
      controller.current?.setEnabled(enabled());
      drawOffers?.();
    },
    refreshLabels() {
      controller.current?.refreshLabels();
      drawOffers?.();
    },
    // Aborts first, then removes the buttons, and returns the controller's own clean-up so that
    // the caller can wait for it.
    dispose() {
      life.abort();
      unmount();
      return controller.current?.dispose();
    },
  };
}
