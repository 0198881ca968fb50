/** The catalogue while the host is still listing it: panels show early, and a click on one is held. */
import {
  isPluginCatalogueProgress,
  type PluginCatalogueProgress,
} from '#contracts/plugin-api/activation/catalogue-progress.ts';
import { PLUGIN_ACTIVATION_GRAPH_LIMITS } from '#contracts/plugin-api/activation/limits.ts';
import { pluginDeclaredPanels } from '#contracts/plugin-api/views/declarations.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginEntry } from '../contract.ts';
import type { DeferredActivation } from '../deferred/deferred-activation.ts';
import type { PendingFirstEvents } from '../deferred/first-events.ts';

export type AnnouncedPlugin = PluginCatalogueProgress['entry'];

export async function observePluginCatalogue<Answer>(
  api: Partial<Pick<HostApi, 'onPluginCatalogueProgress'>>,
  request: (requestId?: string) => Promise<Answer>,
  current: () => boolean,
  progress?: (entry: AnnouncedPlugin) => void,
  signal?: AbortSignal,
): Promise<Answer> {
  // With no one to tell, or a host that can't, the request goes out without an id.
  if (!progress || signal?.aborted || !api.onPluginCatalogueProgress) return request();
  const requestId = crypto.randomUUID();
  let sequence = 0;
  // Subscribed before the request goes out, so that its first events are not missed.
  let unsubscribe: (() => void) | undefined = api.onPluginCatalogueProgress((event) => {
    if (signal?.aborted || !current() || !isPluginCatalogueProgress(event)) return;
    // Sequences must rise: after 3, a late 2 or a second 3 is dropped. A gap is accepted.
    if (event.requestId !== requestId || event.sequence <= sequence) return;
    sequence = event.sequence;
    progress(event.entry);
  });
  // Called by the abort and by the end, whichever is first; the second call finds nothing to do.
  // An abort ends the progress, not the request.
  const stop = (): void => {
    unsubscribe?.();
    unsubscribe = undefined;
  };
  signal?.addEventListener('abort', stop, { once: true });
  try {
    return await request(requestId);
  } finally {
    signal?.removeEventListener('abort', stop);
    stop();
  }
}

export interface StartupPluginCataloguePorts {
  readonly deferred: Pick<DeferredActivation, 'createPendingFirstEvents' | 'activateForView'>;
  readonly chrome: { syncProvisionalPanels(entries: readonly AnnouncedPlugin[]): void; prune(): void };
  current(): boolean;
  viewShown(pluginId: string, viewId: string): boolean;
}

/**
 * Open until `finish` or `dispose` aborts the signal, or the pass is overtaken. While open it
 * collects announced plugins and holds clicks on their panels; afterwards `publish` and `demand`
 * do nothing.
 */
export class StartupPluginCatalogue {
  readonly #ports: StartupPluginCataloguePorts;
  readonly #entries = new Map<string, AnnouncedPlugin>();
  readonly #pending: PendingFirstEvents;
  readonly #loading = new AbortController();

  constructor(ports: StartupPluginCataloguePorts) {
    this.#ports = ports;
    this.#pending = ports.deferred.createPendingFirstEvents();
  }

  /** Aborts when loading has ended. */
  get signal(): AbortSignal {
    return this.#loading.signal;
  }

  publish(entry: AnnouncedPlugin): void {
    // At the limit even an update of a known plugin is ignored.
    if (!this.#isOpen() || this.#entries.size >= PLUGIN_ACTIVATION_GRAPH_LIMITS.manifests) return;
    this.#entries.set(entry.id, entry);
    this.#ports.chrome.syncProvisionalPanels([...this.#entries.values()]);
  }

  /** True when the request is held until the catalogue is complete. */
  demand(pluginId: string, viewId: string, interactive: boolean): boolean {
    if (!this.#isOpen() || !this.#entries.get(pluginId)?.panels.some(({ id }) => id === viewId)) return false;
    const ports = this.#ports;
    const replay = (): void => {
      // Asked again at replay: the pass may have been overtaken or the view closed since the
      // click.
      if (!ports.current() || !ports.viewShown(pluginId, viewId)) return;
      ports.deferred
        .activateForView(pluginId, viewId, interactive)
        ?.catch((error: unknown) => console.error(`[plugins] ${pluginId} did not start for ${viewId}:`, error));
    };
    this.#pending.hold(pluginId, this.#pending.capture('onView', viewId, replay));
    return true;
  }

  /** A held click is delivered only when the plugin is what it was announced as. */
  finish(entries: readonly PluginEntry[]): void {
    // When the pass was overtaken, the entries no longer count and the held clicks are dropped.
    if (!this.#isOpen()) return this.dispose();
    // Closed before the clicks are settled, so that a request made during a replay is not held
    // again.
    this.#loading.abort();
    for (const { id, name, panels } of this.#entries.values()) {
      // A disabled plugin is treated like one that is gone: its click fails.
      const manifest = entries.find((entry) => entry.id === id && entry.enabled)?.manifest;
      const isSame = manifest && describe(manifest.name, pluginDeclaredPanels(manifest)) === describe(name, panels);
      this.#pending.settle(id, isSame && this.#ports.current() ? 'activated' : 'failed');
    }
    this.#clear();
  }

  /** Drops what is held, and the panels that belong to nothing. */
  dispose(): void {
    // After `finish` this does nothing, so the panels of a complete catalogue are not pruned here.
    if (this.signal.aborted) return;
    this.#loading.abort();
    this.#clear();
    this.#ports.chrome.prune();
  }

  #isOpen(): boolean {
    return !this.signal.aborted && this.#ports.current();
  }

  #clear(): void {
    this.#pending.clear();
    this.#entries.clear();
  }
}

/**
 * Made for comparing as text: the same panels in another order count as changed, while fields
 * besides these three don't matter.
 */
function describe(name: unknown, panels: readonly { id: string; title: unknown; icon: string }[]): string {
  return JSON.stringify([name, panels.map(({ id, title, icon }) => [id, title, icon])]);
}
