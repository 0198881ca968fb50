/*
 * Builds what a test needs of a plugin generation: a real ref registry, and a host api made of
 * event subscriptions and the members the test passes. An event sent with emit reaches the
 * listeners subscribed under its name, and messages posted over the link gather in a list.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { createPluginRefApplicationBudget } from '../../api/ref-budget.ts';
import { PluginRefRegistry } from '../../api/ref-registry.ts';

/** A generation's refs and messages, over a host that has only the given members. */
export function createTestGeneration(members: object = {}) {
  const listeners = new Map<string, Set<(event: unknown) => void>>();
  const event = (name: string) => (listener: (event: unknown) => void) => {
    listeners.set(name, (listeners.get(name) ?? new Set()).add(listener));
    return () => listeners.get(name)?.delete(listener);
  };
  const events = ['onServiceOutput', 'onServiceExit', 'onNetStream', 'onPackageInstallProgress'];
  // The given members come last, so one named like an event replaces its subscription, and emit
  // then reaches no listener there.
  const api = { ...Object.fromEntries(events.map((name) => [name, event(name)])), ...members } as unknown as HostApi;
  const posted: Record<string, unknown>[] = [];
  const registry = new PluginRefRegistry('notes', createPluginRefApplicationBudget(), (error) => {
    throw error;
  });
  return {
    api,
    registry,
    posted,
    link: { api, pluginId: 'notes', principal: 'bearer', post: (message: object) => void posted.push({ ...message }) },
    emit: (name: string, payload: unknown): void => listeners.get(name)?.forEach((listener) => listener(payload)),
  };
}
