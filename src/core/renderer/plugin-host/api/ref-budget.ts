import { PLUGIN_REF_POLICY } from '#contracts/plugin-api/contracts/ref-policy.ts';
import type { PluginRefKind } from '#contracts/plugin-api/contracts/refs.ts';

/** How many refs of each kind all plugins of one window hold together. */
export interface PluginRefApplicationBudget {
  /** Takes all of them or none. */
  take(kind: PluginRefKind, count: number): boolean;
  give(kind: PluginRefKind, count: number): void;
  live(kind: PluginRefKind): number;
}

export function createPluginRefApplicationBudget(): PluginRefApplicationBudget {
  const counts = new Map<PluginRefKind, number>();
  const live = (kind: PluginRefKind): number => counts.get(kind) ?? 0;
  return {
    live,
    take(kind, count) {
      if (live(kind) + count > (PLUGIN_REF_POLICY[kind].capacity.application ?? Infinity)) return false;
      counts.set(kind, live(kind) + count);
      return true;
    },
    give(kind, count) {
      counts.set(kind, Math.max(0, live(kind) - count));
    },
  };
}
