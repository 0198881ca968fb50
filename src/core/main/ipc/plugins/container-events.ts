/** What the host's diagnostics hear of containers. No text of an error or of a plugin goes into them. */
import { PluginMainServiceError } from '#contracts/plugin-api/services/service-error.ts';
import { PLUGIN_CONTAINER_CODES } from '#contracts/plugin-api/workers/container.ts';
import { DIAGNOSTIC_EVENT_VERSION as version } from '#core/shared/diagnostics/limits.ts';
import type { DiagnosticEvent } from '#core/shared/diagnostics/diagnostic-event.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { PLUGIN_INVOCATION_SCOPE_REFUSALS } from '#core/shared/plugin-api/activation/invocation-scope-lifecycle.ts';
import { keepNewest } from '#core/shared/plugin-api/lanes/recent.ts';
import { PLUGIN_BROKER_FAILED } from '../../plugin-host/runtime/broker/session-broker.ts';
import type { PluginRuntimeBudget } from '../../plugin-host/runtime/containers/supervisor/contract.ts';
import type { PluginContainerDiagnostic } from '../../plugin-host/runtime/containers/watchdog/contract.ts';
import { MESSAGE_LIMIT } from '../../plugin-host/runtime/containers/watchdog/limits.ts';

/** A schedule that finds no room tries again and again; once in this time is enough to say so. */
const BACKGROUND_REFUSAL_INTERVAL_MS = 60_000;
/**
 * Bound on the plugins whose last refusal is remembered, so the map can't grow with every plugin
 * ever refused.
 */
const BACKGROUND_REFUSAL_KEYS = 128;
const OWNER = 'main:plugin-container';
/** Only the service layer's own refusals begin so: a provider's codes may not. */
const SERVICE_REFUSAL = /^(?:service|provider|host_service)_[a-z_]{1,64}$/;

/**
 * Turns what happens to containers into diagnostic events. Apart from the throttle in
 * backgroundRefused, the methods keep no state, and all of them go through one recorder.
 */
export class PluginContainerEvents {
  readonly #record: (event: Omit<DiagnosticEvent, 'version'>) => void;
  readonly #clock: Clock;
  /**
   * Time of the last recorded refusal by plugin id, ordered from the oldest to the newest.
   */
  readonly #refusedAt = new Map<string, number>();

  constructor(record: (event: DiagnosticEvent) => void, clock: Clock) {
    // Adds the version in one place; the methods below build their events without it.
    this.#record = (event) => record({ version, ...event });
    this.#clock = clock;
  }

  budgetChanged(budget: PluginRuntimeBudget): void {
    const { name: profile, applicationBytes } = budget.profile;
    // State and reason go into the message, and the remaining figures of the snapshot go into the
    // details.
    const { state, reason, ...figures } = budget.snapshot();
    this.#record({
      level: state === 'normal' ? 'info' : 'warn',
      kind: 'plugin.runtime.budget',
      code: 'plugin_runtime_budget_changed',
      ownerId: 'main:plugin-runtime',
      operationId: 'plugin.runtime.budget',
      message: `Plugin runtime ${profile}: ${state} (${reason})`,
      details: { profile, applicationBytes, ...figures },
    });
  }

  /**
   * Records at most one refusal for a plugin in each interval, as long as the plugin is still
   * remembered in the map.
   */
  backgroundRefused(pluginId: string, text: string): void {
    const now = this.#clock.now();
    // A plugin without an entry gives an infinite difference and passes. After a record at 10,000,
    // a refusal at 69,999 is dropped and one at 70,000 is recorded. A dropped one doesn't move the
    // time, so constant retries can't silence the event for good.
    if (now - (this.#refusedAt.get(pluginId) ?? -Infinity) < BACKGROUND_REFUSAL_INTERVAL_MS) return;
    // Setting an existing key would keep its old place in the map; deleting it first moves the
    // plugin to the newest end.
    this.#refusedAt.delete(pluginId);
    keepNewest(this.#refusedAt.set(pluginId, now), BACKGROUND_REFUSAL_KEYS);
    this.#record({
      level: 'info',
      kind: 'plugin.container.capacity',
      code: PLUGIN_CONTAINER_CODES.capacityExceeded,
      ownerId: OWNER,
      operationId: 'plugin.container.open',
      message: `A background run of ${pluginId} found no free plugin container slot: ${text}`.slice(0, MESSAGE_LIMIT),
    });
  }

  /**
   * The package reason is added only when there is one, so the details never hold an empty key for
   * it.
   */
  fenced(senderId: number, pluginId: string, reason: string, packageReason?: string): void {
    this.#record({
      level: 'info',
      kind: 'plugin.container.authority',
      code: PLUGIN_INVOCATION_SCOPE_REFUSALS.generationFenced,
      ownerId: `${OWNER}:${senderId}`,
      operationId: 'plugin.container.authority',
      message: 'The captured MAIN plugin authority was fenced',
      details: { pluginId, senderId, reason, ...(packageReason && { packageReason }) },
    });
  }

  /**
   * The error itself isn't recorded; the helper below reduces it to a name and, for some errors, a
   * code.
   */
  brokerFailed(windowId: number, pluginId: string, error: unknown): void {
    this.#record({
      level: 'warn',
      kind: 'plugin.container.broker',
      code: PLUGIN_BROKER_FAILED,
      ownerId: `${OWNER}:${windowId}`,
      operationId: 'plugin.container.broker',
      message: 'An admitted MAIN plugin call failed',
      details: pluginContainerBrokerFailureDetails(pluginId, error),
    });
  }

  /**
   * The time is taken out here so that the rest doesn't carry it into the details. The plugin list
   * becomes one text, for example "a, b".
   */
  watchdog({ at: _at, code, message, plugins, ...details }: PluginContainerDiagnostic): void {
    const kind = 'plugin.container.watchdog';
    const event = { kind, code, ownerId: OWNER, operationId: kind, message };
    this.#record({ ...event, level: 'warn', details: { ...details, plugins: plugins.join(', ') } });
  }
}

/**
 * Gives the class name of the error but never its message. A thrown value that isn't an Error
 * counts as "unknown".
 */
export function pluginContainerBrokerFailureDetails(pluginId: string, error: unknown): Record<string, string> {
  // Both tests must hold: the class alone would let through a code of any form. A code such as
  // "service_timed_out" fits the pattern, while one with a digit or a capital letter doesn't and
  // is left out.
  const isRefusal = error instanceof PluginMainServiceError && SERVICE_REFUSAL.test(error.code);
  return {
    pluginId,
    failure: error instanceof Error ? error.name : 'unknown',
    ...(isRefusal && { failureCode: error.code }),
  };
}
