/** The console's lines about plugins that are slow to start. Each is null while there is nothing to say. */
import { SLOW_ACTIVATION_MS, SLOW_ACTIVATION_PER_PLUGIN_MS, SLOW_DEMAND_ACTIVATION_MS } from './limits.ts';

const NAMED_PLUGINS = 5;
const LEAST_NAMED_MS = 5;
const LEAST_QUEUED_MS = 50;

export function slowActivationReport(
  spent: readonly { readonly pluginId: string; readonly ms: number }[],
  deferred: number,
): string | null {
  const total = spent.reduce((sum, { ms }) => sum + ms, 0);
  // The allowance grows with the number of plugins, but a few plugins still get the fixed minimum.
  const budget = Math.max(SLOW_ACTIVATION_MS, spent.length * SLOW_ACTIVATION_PER_PLUGIN_MS);
  if (total < budget) return null;
  // `filter` makes a new array, so the sort leaves the caller's list alone. If each plugin stayed
  // under 5 ms, the line ends with an empty list after its colon.
  const slowest = spent
    .filter(({ ms }) => ms >= LEAST_NAMED_MS)
    .sort((first, second) => second.ms - first.ms)
    .slice(0, NAMED_PLUGINS)
    .map(({ pluginId, ms }) => `${pluginId} ${ms}ms`);
  const waiting = deferred > 0 ? `, ${deferred} waiting` : '';
  return `[startup] plugins ${total}ms over ${budget}ms for ${spent.length}${waiting}: ${slowest.join(', ')}`;
}

export function demandActivationReport(
  pluginId: string,
  startedIds: readonly string[],
  totalMs: number,
  queuedMs: number,
  phases?: { readonly preparationMs: number; readonly readyQueueMs: number; readonly activationMs: number },
): string | null {
  // Written as a negation so that a NaN duration also gives null; `totalMs < limit` would let it
  // through.
  if (!(totalMs >= SLOW_DEMAND_ACTIVATION_MS)) return null;
  const ms = (value: number): string => `${Math.round(value)}ms`;
  const others = startedIds.filter((id) => id !== pluginId);
  const line = `[plugins] ${pluginId} activated on demand in ${ms(totalMs)}${others.length > 0 ? ` with ${others.join(', ')}` : ''}`;
  // `queuedMs` counts only without phases, and is named from 50 ms on. With phases, the ready
  // queue time takes its place.
  if (!phases) return queuedMs >= LEAST_QUEUED_MS ? `${line}, ${ms(queuedMs)} of it queued` : line;
  const { preparationMs, readyQueueMs, activationMs } = phases;
  return `${line}, ${ms(preparationMs)} preparation, ${ms(readyQueueMs)} ready queue, ${ms(activationMs)} activation/ready`;
}
