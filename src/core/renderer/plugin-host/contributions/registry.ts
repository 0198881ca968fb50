/*
 * Holds the commands, settings listeners and event listeners of plugins in three tables, where an
 * entry bears its plugin's id. Registering hands back a subscription that takes out just that
 * entry, while the cleanup of an owner removes what stands under its id and then closes its tabs.
 * Both kinds of listener share one delivery routine that filters by topic: the plugin id for
 * settings, the event kind for events. A callback that throws is logged there and doesn't keep the
 * next from being called.
 */
import type { PluginEventKind } from '#contracts/plugin-api/workers/events.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import type { PluginEventEnvelope } from '../activation/event-router.ts';
import type { PluginHostInternals } from '../internals.ts';

/**
 * Frozen because the same object goes to everyone who registers after disposal.
 */
export const NOOP_PLUGIN_SUBSCRIPTION: Subscription = Object.freeze({ dispose: () => undefined });

export interface PluginCommandContribution {
  readonly pluginId: string;
  readonly handler: () => unknown;
}

export interface PluginContributionOptions {
  readonly internals: Pick<PluginHostInternals, 'notify' | 'reportEnvironment' | 'requestCloseTab'>;
  beginGesture(pluginId: string, commandId: string): void;
}

interface Listener<Values extends unknown[]> {
  readonly pluginId: string;
  /**
   * What delivery compares: the plugin's own id for settings, so that it hears only of its own,
   * and the event kind for events.
   */
  readonly topic: string;
  readonly callback: (...values: Values) => void;
}

/** What running plugins have put into the window's shared channels: commands, and their subscriptions. */
export class PluginContributionRegistry {
  readonly #options: PluginContributionOptions;
  readonly #commands = new Map<string, PluginCommandContribution>();
  readonly #configSubs = new Set<Listener<[key: string, value: unknown]>>();
  readonly #eventSubs = new Set<Listener<[event: PluginEventEnvelope]>>();
  #disposed = false;

  constructor(options: PluginContributionOptions) {
    this.#options = options;
  }

  get disposed(): boolean {
    return this.#disposed;
  }

  get commands(): ReadonlyMap<string, PluginCommandContribution> {
    return this.#commands;
  }

  hasCommand(id: string): boolean {
    return this.#commands.has(id);
  }

  registerCommand(pluginId: string, id: string, handler: () => unknown): Subscription {
    if (this.#disposed) return NOOP_PLUGIN_SUBSCRIPTION;
    const holder = this.#commands.get(id);
    // The same plugin can't register an id twice either. It has to dispose of the first
    // registration before it makes another.
    if (holder) throw new Error(`Command ${id} is already registered by plugin ${holder.pluginId}`);
    const contribution = { pluginId, handler };
    this.#commands.set(id, contribution);
    return {
      dispose: () => {
        // The id may have a new holder by now. If a cleanup removed this command and the plugin
        // registered it again, a late dispose of the old subscription must leave the new one
        // alone.
        if (this.#commands.get(id) === contribution) this.#commands.delete(id);
      },
    };
  }

  /** Runs it as an action of the person. Only for a registered command: the plugin host's also starts its owner. */
  executeCommand(id: string): void {
    if (this.#disposed) return;
    const { internals } = this.#options;
    const command = this.#commands.get(id);
    if (!command) return internals.notify(t('plugins.commandMissing', { id }), true);
    try {
      // Comes before the handler, so that the gesture has begun when the handler runs. If this
      // call throws, the handler doesn't run and the failure is reported like the handler's own.
      this.#options.beginGesture(command.pluginId, id);
      command.handler();
    } catch (error) {
      const detail = t('plugins.commandFailed', { id, error: pluginErrorText(error) });
      internals.notify(detail, true);
      const title = t('journal.pluginCommandFailed');
      // The id is made of plugin and command alone, so repeated failures of one command are
      // reported under the same id.
      internals.reportEnvironment({
        id: `plugin:command-failed:${command.pluginId}:${id}`,
        severity: 'failed',
        title,
        detail,
      });
    }
  }

  subscribeToConfig(pluginId: string, callback: (key: string, value: unknown) => void): Subscription {
    return this.#subscribe(this.#configSubs, { pluginId, topic: pluginId, callback });
  }

  notifyConfigChanged(pluginId: string, key: string, value: unknown): void {
    emit(this.#configSubs, pluginId, [key, value], `[plugin ${pluginId}] settings change handler failed:`);
  }

  /** It ends with the plugin's generation at the latest. */
  subscribeTo(pluginId: string, kind: PluginEventKind, callback: (event: PluginEventEnvelope) => void): Subscription {
    return this.#subscribe(this.#eventSubs, { pluginId, topic: kind, callback });
  }

  hasSubscribers(kind: PluginEventKind): boolean {
    return this.#eventSubs.values().some(({ topic }) => topic === kind);
  }

  deliver(event: PluginEventEnvelope): void {
    emit(this.#eventSubs, event.kind, [event], `[plugins] ${event.kind} handler failed:`);
  }

  removeCommands(pluginId: string): void {
    for (const [id, command] of this.#commands) if (command.pluginId === pluginId) this.#commands.delete(id);
  }

  async cleanupOwner({ id, tabIds }: { readonly id: string; readonly tabIds: Set<string> }): Promise<void> {
    // All three tables are cleared of the plugin before the first wait below, so none of its
    // listeners is called through them while its tabs close.
    for (const listener of this.#eventSubs) if (listener.pluginId === id) this.#eventSubs.delete(listener);
    this.removeCommands(id);
    for (const listener of this.#configSubs) if (listener.pluginId === id) this.#configSubs.delete(listener);
    // Works on a copy, since closing a tab may change the set during the wait. Tabs close one
    // after another, and one that fails is logged without holding up the rest.
    for (const tabId of Array.from(tabIds)) {
      try {
        await this.#options.internals.requestCloseTab(tabId);
      } catch (error) {
        console.error(`[plugin ${id}] tab close failed:`, error);
      }
    }
    tabIds.clear();
  }

  dispose(): void {
    // From here on, registering and subscribing give back the empty subscription, and executing a
    // command does nothing.
    this.#disposed = true;
    for (const table of [this.#commands, this.#configSubs, this.#eventSubs]) table.clear();
  }

  #subscribe<Item>(listeners: Set<Item>, listener: Item): Subscription {
    if (this.#disposed) return NOOP_PLUGIN_SUBSCRIPTION;
    listeners.add(listener);
    return { dispose: () => void listeners.delete(listener) };
  }
}

function emit<Values extends unknown[]>(
  listeners: ReadonlySet<Listener<Values>>,
  topic: string,
  values: Values,
  failureLine: string,
): void {
  // The copy keeps listeners that a callback adds out of this round, and the check against the
  // live set skips those that a callback removes. If A's callback drops B and adds C, only A is
  // called.
  for (const listener of Array.from(listeners)) {
    if (listener.topic !== topic || !listeners.has(listener)) continue;
    try {
      listener.callback(...values);
    } catch (error) {
      console.error(failureLine, error);
    }
  }
}
