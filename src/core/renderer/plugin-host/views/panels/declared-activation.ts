import { t } from '#contracts/shared/i18n/translation.ts';
import type { UnboundPanel } from '../../../ui/docks/contract.ts';
import { kitButton, setKitButtonContent } from '../../../ui/kit/kit-button.ts';
import { createFailureBanner, createLoadingBar } from '../view-states.ts';
import { liveLabel } from '../../../ui/kit/live-label.ts';

export interface ViewActivationOutcome {
  /** The plugins' lifecycle in which the activation began is still the live one. */
  current(): boolean;
  readonly failed: boolean;
}

export interface DeclaredPanelHooks {
  /** Starts the plugin for the view, or joins its start. */
  onDeclaredViewShown(pluginId: string, viewId: string, interactive: boolean): Promise<ViewActivationOutcome | void>;
  /** Why the plugin has failed, if it has. */
  onDeclaredViewFailure(pluginId: string): string | undefined;
  onDeclaredViewRetry(pluginId: string): Promise<unknown>;
}

/** Starts the plugin of a panel that was opened before it ran, and says so in the panel when that leads nowhere. */
export class DeclaredPanelActivations {
  readonly #hooks: DeclaredPanelHooks;
  /** By the panel's body, the request that alone may still draw there. */
  readonly #latest = new WeakMap<HTMLElement, object>();

  constructor(hooks: DeclaredPanelHooks) {
    this.#hooks = hooks;
  }

  /** Settles when the plugin's start has; it never fails. */
  show(panel: UnboundPanel): Promise<void> {
    const { pluginId, viewId, interactive } = panel;
    if (panel.isAbandoned) return this.#run(panel, async () => ({ current: () => true, failed: true }));
    return this.#run(panel, () => this.#hooks.onDeclaredViewShown(pluginId, viewId, interactive));
  }

  async #run(panel: UnboundPanel, request: () => Promise<ViewActivationOutcome | void>): Promise<void> {
    const { body, pluginId } = panel;
    const token = {};
    this.#latest.set(body, token);
    const isCurrent = (): boolean => panel.isWaiting() && this.#latest.get(body) === token;
    const bar = createLoadingBar();
    body.replaceChildren(bar);
    const outcome = await Promise.try(request).catch(() => ({ current: isCurrent, failed: true }));
    if (!isCurrent() || outcome?.current() === false) return;
    const reason = this.#hooks.onDeclaredViewFailure(pluginId);
    // The plugin runs: it draws the panel when it binds it.
    if (reason === undefined && !outcome?.failed) return bar.remove();
    const retry = (): void => {
      if (!isCurrent() || !outcome?.current()) return;
      // An outcome of a request that threw is tied to that request, which the retry replaces.
      const current = outcome.current === isCurrent ? () => true : () => outcome.current();
      void this.#run({ ...panel, isWaiting: () => panel.isWaiting() && current() }, async () => {
        await this.#hooks.onDeclaredViewRetry(pluginId);
        return this.#hooks.onDeclaredViewShown(pluginId, panel.viewId, false);
      });
    };
    const banner = createFailureBanner(panel.pluginName, () => reason ?? t('plugins.viewNotRunning'));
    const button = kitButton({ label: '', onClick: retry });
    banner.append(liveLabel(button, () => setKitButtonContent(button, { label: t('plugins.viewRetry') })));
    body.replaceChildren(banner);
  }
}

/** The part of a window's plugin host that the panels need. */
export interface DeclaredPanelHost {
  observeViewActivation: DeclaredPanelHooks['onDeclaredViewShown'];
  getFailure(pluginId: string): string | undefined;
  reload(pluginId: string): Promise<unknown>;
}

/** Answers the dock's port for a panel that is shown, or prepared, before its plugin has bound it. */
export function wireDeclaredPanelActivation(host: DeclaredPanelHost): (panel: UnboundPanel) => Promise<void> {
  const activations = new DeclaredPanelActivations({
    onDeclaredViewShown: (...view) => host.observeViewActivation(...view),
    onDeclaredViewFailure: (pluginId) => host.getFailure(pluginId),
    onDeclaredViewRetry: (pluginId) => host.reload(pluginId),
  });
  return (panel) => activations.show(panel);
}
