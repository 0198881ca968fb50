/*
 * Keeps the diagnostic events of plugins in memory, in one bounded buffer for each plugin, and
 * decides how often a plugin may tell one. The registry and the rate limit share no state:
 * `record` does not consult the limit, so the caller has to ask it first. Both take their clock
 * from outside, which lets tests control time.
 */
import { sanitizePluginDiagnosticEvent } from '#contracts/plugin-api/contracts/diagnostic-event.ts';
import type { PluginDiagnosticEntry, RecordingAnswer } from '#contracts/shared/channels/diagnostics.ts';
import {
  DIAG_DEFAULT_MAX_EVENTS_PER_PLUGIN,
  DIAG_DEFAULT_MAX_PLUGINS,
  RATE_LIMIT_MAX_EVENTS,
  RATE_LIMIT_WINDOW_MS,
} from './limits.ts';

export interface PluginDiagnosticsOptions {
  readonly maxPlugins?: number;
  readonly maxEventsPerPlugin?: number;
  readonly now?: () => number;
}

/** The latest events that each plugin told about itself. Nothing of it is stored. */
export class PluginDiagnosticsRegistry {
  readonly #options: Required<PluginDiagnosticsOptions>;
  readonly #buffers = new Map<string, PluginDiagnosticEntry[]>();

  constructor(options: PluginDiagnosticsOptions = {}) {
    this.#options = {
      maxPlugins: DIAG_DEFAULT_MAX_PLUGINS,
      maxEventsPerPlugin: DIAG_DEFAULT_MAX_EVENTS_PER_PLUGIN,
      now: Date.now,
      ...options,
    };
  }

  record(pluginId: string, input: unknown): RecordingAnswer {
    const { maxPlugins, maxEventsPerPlugin, now } = this.#options;
    const event = sanitizePluginDiagnosticEvent(input);
    if (event === null) return { ok: false, reason: 'invalid' };
    // Only a new plugin can be refused here; a known one goes on recording when the registry is
    // full. Invalid input has returned before, so it never takes a plugin's place.
    if (!this.#buffers.has(pluginId) && this.#buffers.size >= maxPlugins) return { ok: false, reason: 'capacity' };
    const buffer = this.#buffers.get(pluginId) ?? [];
    // The oldest entry makes room first: with a limit of 2, `a`, `b`, `c` leaves `b`, `c`.
    if (buffer.length >= maxEventsPerPlugin) buffer.shift();
    buffer.push({ ts: now(), ...event });
    this.#buffers.set(pluginId, buffer);
    return { ok: true };
  }

  /** A copy of one plugin's entries, oldest first, or of those of all plugins. */
  snapshot(pluginId: string): PluginDiagnosticEntry[];
  snapshot(): Record<string, PluginDiagnosticEntry[]>;
  snapshot(pluginId?: string): PluginDiagnosticEntry[] | Record<string, PluginDiagnosticEntry[]> {
    // The deep copy keeps callers from changing the buffers; an unknown plugin gives an empty
    // list.
    return structuredClone(
      pluginId === undefined ? Object.fromEntries(this.#buffers) : (this.#buffers.get(pluginId) ?? []),
    );
  }

  clear(pluginId?: string): void {
    if (pluginId === undefined) this.#buffers.clear();
    else this.#buffers.delete(pluginId);
  }
}

/** Answers whether a plugin may tell one more event now. A refusal is not counted. */
export function createPluginRateLimit(now: () => number): (pluginId: string) => boolean {
  const admitted = new Map<string, number[]>();
  return (pluginId) => {
    const time = now();
    // A sliding window with an exclusive edge: at time 1,010,000 a call admitted at 1,000,000 no
    // longer counts, one at 1,000,001 does.
    const recent = (admitted.get(pluginId) ?? []).filter((at) => at > time - RATE_LIMIT_WINDOW_MS);
    // Stored before the check, so that expired times go even on a refusal and the `push` below
    // lands in the stored list.
    admitted.set(pluginId, recent);
    if (recent.length >= RATE_LIMIT_MAX_EVENTS) return false;
    recent.push(time);
    return true;
  };
}
