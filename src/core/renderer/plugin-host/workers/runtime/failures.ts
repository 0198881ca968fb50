/** The ways in which a worker ends by a failure, each with its class and its code. */
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { PLUGIN_CONTAINER_CODES } from '#contracts/plugin-api/workers/container.ts';
import { PLUGIN_WORKER_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import { viewContent } from '#contracts/plugin-api/workers/messages/view-content.ts';
import type { PluginCircuitTrip } from '#core/shared/plugin-api/failures/circuit-breaker.ts';
import { PluginFailureError, type PluginFailureInput } from '#core/shared/plugin-api/failures/policy.ts';

type Classification = Pick<PluginFailureInput, 'failureClass' | 'category'>;

/**
 * A failure before it is tied to a plugin: `classifyPluginWorkerFailure` adds the plugin's id and
 * the namespace, and takes the message from `cause`.
 */
export type PluginWorkerFailure = Classification &
  Pick<PluginFailureInput, 'code' | 'operation' | 'details'> & { readonly cause: Error };

const fatal = (category: Classification['category']): Classification => ({ failureClass: 'fatal_lifecycle', category });
const VIOLATION: Classification = { failureClass: 'protocol_violation', category: 'validation' };

/**
 * Container codes that need a class of their own. `containerFailure` treats any other code as a
 * fatal `unavailable`.
 */
const CONTAINER_FAULTS = new Map<string, Classification>([
  [PLUGIN_CONTAINER_CODES.frameRefused, VIOLATION],
  [PLUGIN_CONTAINER_CODES.capacityExceeded, fatal('rate_limit')],
  [PLUGIN_CONTAINER_CODES.sourceRefused, fatal('not_found')],
]);

/** A failure that can't be classified stays what it is: the classification must never replace it. */
export function classifyPluginWorkerFailure(pluginId: string, { cause, ...failure }: PluginWorkerFailure): Error {
  // Building the classified error may throw. The caller then gets the bare cause, so it can't
  // count on a `PluginFailureError` coming back.
  try {
    return new PluginFailureError({ ...failure, pluginId, namespace: 'worker', message: cause.message }, { cause });
  } catch {
    return cause;
  }
}

export function containerFailure(code: string, message: string): PluginWorkerFailure {
  // The code itself is kept even when the map doesn't know it, so an unfamiliar fault can still be
  // told apart.
  const classification = CONTAINER_FAULTS.get(code) ?? fatal('unavailable');
  return { ...classification, code, operation: 'container', cause: new Error(message) };
}

export function protocolViolation(cause: Error): PluginWorkerFailure {
  return { ...VIOLATION, code: 'plugin_protocol_violation', operation: 'protocol', cause };
}

export function pluginWorkerActivationTimeout(pluginId: string, ms: number): PluginWorkerFailure {
  const cause = overrun(`Activation of ${pluginId}`, ms);
  return { ...fatal('timeout'), code: 'plugin_activation_timeout', operation: 'activate', cause };
}

export function activationFailure(cause: Error): PluginWorkerFailure {
  return { ...fatal('unavailable'), code: 'plugin_activation_failed', operation: 'activate', cause };
}

export function deactivationFailure(cause: Error): PluginWorkerFailure {
  return { ...fatal('timeout'), code: 'plugin_deactivate_timeout', operation: 'deactivate', cause };
}

export function circuitFailure(pluginId: string, { outstanding, ceiling }: PluginCircuitTrip): PluginWorkerFailure {
  // The two numbers go into the text for a reader and into `details` for code, which then needn't
  // parse the message.
  const message = `Plugin ${pluginId} left ${outstanding} calls unanswered (limit ${ceiling}); the worker was closed`;
  const details = { outstanding, ceiling };
  return {
    ...fatal('unavailable'),
    code: 'plugin_circuit_open',
    operation: 'circuit',
    details,
    cause: new Error(message),
  };
}

/**
 * Takes milliseconds and prints seconds: 3000 gives "3s" and 2500 gives "2.5s".
 * `PluginPendingCalls.call` passes 0 for a call that has no usable time left.
 */
export function overrun(subject: string, ms: number): Error {
  return new Error(`${subject} did not finish within ${ms / 1000}s`);
}

/** Names a refused message, to be appended to a sentence; empty when it has no type. */
export function describeWorkerMessageFault(value: unknown): string {
  // The value has failed validation, so it may be anything, null included. The empty record lets
  // the destructuring work, and the missing type then ends the method.
  const { type, method, ops } = isRecord(value) ? value : ({} as Record<string, unknown>);
  if (typeof type !== 'string') return '';
  // For a batch of view operations the type alone says little, so the first refused one is named.
  // If none is found, the text falls back to the type.
  const refused = type === 'view-ops' ? viewContent.firstRefusedPluginViewOp(ops) : null;
  if (refused) return ` (view-ops: ${refused})`;
  // A message of type `broker-call` with method `x.y` gives " (broker-call x.y)". Each name is cut
  // to the id length, as the worker chose its text.
  const names = type !== 'view-ops' && typeof method === 'string' ? [type, method] : [type];
  return ` (${names.map((name) => name.slice(0, PLUGIN_WORKER_LIMITS.idLength)).join(' ')})`;
}
