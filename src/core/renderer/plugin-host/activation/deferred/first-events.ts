import type { PluginActivationEventKind } from '#contracts/plugin-api/activation/events.ts';
import { MAX_PENDING_FIRST_EVENTS } from '../limits.ts';

/** What asked for a plugin that doesn't run yet. */
export interface PluginFirstEvent {
  readonly kind: PluginActivationEventKind;
  readonly target: string;
  readonly at: number;
  /** "latest": a repeat takes its place, so an impatient second click runs nothing twice. */
  readonly policy: 'latest' | 'lossless';
  /** Hands the event to the running plugin. */
  dispatch(): void;
}

export type PluginFirstEventResult = 'activated' | 'failed' | 'unreached';

export interface PendingFirstEvents {
  capture(kind: PluginActivationEventKind, target: string, dispatch: () => void): PluginFirstEvent;
  /** Beyond the bound the event is dropped. */
  hold(pluginId: string, event: PluginFirstEvent): void;
  /** "activated" delivers what is held, once and in order; the others drop it. */
  settle(pluginId: string, result: PluginFirstEventResult): void;
  retain(pluginIds: ReadonlySet<string>): void;
  clear(): void;
}

export function createPendingFirstEvents(now: () => number): PendingFirstEvents {
  const held = new Map<string, readonly PluginFirstEvent[]>();
  return {
    capture: (kind, target, dispatch) => ({ kind, target, at: now(), policy: 'latest', dispatch }),
    hold(pluginId, event) {
      const isReplaced = ({ kind, target, policy }: PluginFirstEvent): boolean =>
        policy === 'latest' && kind === event.kind && target === event.target;
      const kept = (held.get(pluginId) ?? []).filter((earlier) => !isReplaced(earlier));
      if (kept.length < MAX_PENDING_FIRST_EVENTS) held.set(pluginId, [...kept, event]);
    },
    settle(pluginId, result) {
      const events = held.get(pluginId) ?? [];
      held.delete(pluginId);
      if (result !== 'activated') return;
      for (const event of events) {
        try {
          event.dispatch();
        } catch (error) {
          console.error(`[plugins] ${event.kind} handler failed:`, error);
        }
      }
    },
    retain(pluginIds) {
      for (const id of held.keys()) if (!pluginIds.has(id)) held.delete(id);
    },
    clear: () => held.clear(),
  };
}
