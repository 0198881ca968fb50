import type { PluginTunnelClass } from './plan.ts';

/** "closure-unknown": its program has been told to end, and nobody could see the port closed. */
export type PluginTunnelState = 'starting' | 'ready' | 'stopping' | 'closed' | 'closure-unknown';

/** What a plugin sees of its tunnel. */
export interface PluginTunnelSnapshot {
  /** Grows by one with every change. */
  readonly revision: number;
  readonly state: PluginTunnelState;
  readonly class: PluginTunnelClass;
  /** Where programs on this computer reach it, while it is ready; null for one toward the remote side. */
  readonly address: string | null;
  readonly port: number | null;
}
