/** The methods that plugin code may call. One without a row does not exist: its call is refused. */
import type { PluginTrustTier } from '../../contracts/identity.ts';
import { joinFamilies, mapRows, ownRow, type JoinedFamilies } from '../../contracts/own.ts';
import { pluginCapabilityCandidates, type PluginCapability } from '../../packages/capabilities.ts';
import { isPluginWorkerRpcList } from '../values.ts';
import * as families from './families.ts';
import type { PluginMethodRow } from './row.ts';

type Rows = JoinedFamilies<typeof families>;
export type PluginBrokerMethod = keyof Rows;

/** The arguments of a call that `isPluginWorkerBrokerCall` has passed. */
export type PluginMethodArguments<Method extends PluginBrokerMethod> = Rows[Method]['args'] extends ((
  value: any, // oxlint-disable-line typescript/no-explicit-any -- only `any` is wider than whatever a check proves
) => value is infer Proved)
  ? Proved
  : readonly unknown[];

export type PluginWorkerMethodRefusal =
  | { readonly reason: 'unknown' | 'tier' }
  | { readonly reason: 'capability'; readonly capability: PluginCapability };

export const PLUGIN_WORKER_METHODS = joinFamilies<PluginMethodRow>(families);
export const PLUGIN_WORKER_METHOD_POLICY = mapRows(PLUGIN_WORKER_METHODS, (row) => row.policy);
export const PLUGIN_WORKER_BROKER_METHODS = Object.freeze(Object.keys(PLUGIN_WORKER_METHODS) as PluginBrokerMethod[]);

const CALL_POLICY = mapRows(PLUGIN_WORKER_METHODS, ({ deadlineMs }) => Object.freeze({ deadlineMs }));

export function isPluginWorkerBrokerMethod(method: unknown): method is PluginBrokerMethod {
  return ownRow(PLUGIN_WORKER_METHODS, method) !== undefined;
}

export function pluginBrokerCallPolicy(method: unknown): { readonly deadlineMs: number } | null {
  return ownRow(CALL_POLICY, method) ?? null;
}

/** What every call must be before its method's own check reads it: a list that is a worker value. */
export function isPluginWorkerArgumentEnvelope(method: unknown, args: unknown): args is readonly unknown[] {
  return isPluginWorkerBrokerMethod(method) && isPluginWorkerRpcList(args);
}

/** The form of a call alone. Ask `pluginWorkerMethodRefusal` first whether the plugin may make it. */
export function isPluginWorkerBrokerCall(method: unknown, args: unknown): boolean {
  return isPluginWorkerArgumentEnvelope(method, args) && ownRow(PLUGIN_WORKER_METHODS, method)?.args(args) === true;
}

/** Why a plugin of this tier with these declared capabilities may not call a method, or null. */
export function pluginWorkerMethodRefusal(
  method: unknown,
  tier: PluginTrustTier,
  capabilities: readonly string[],
): PluginWorkerMethodRefusal | null {
  const policy = ownRow(PLUGIN_WORKER_METHOD_POLICY, method);
  if (!policy) return { reason: 'unknown' };
  if (!policy.tiers.includes(tier)) return { reason: 'tier' };
  const { capability } = policy;
  const implicit = policy.productImplicit === true && tier === 'product';
  if (capability !== null && !implicit && pluginCapabilityCandidates(capabilities, capability).length === 0) {
    return { reason: 'capability', capability };
  }
  const missing = policy.also?.find((name) => !capabilities.includes(name));
  return missing === undefined ? null : { reason: 'capability', capability: missing };
}

export function pluginWorkerMethodServed(
  method: unknown,
  tier: PluginTrustTier,
  capabilities: readonly string[],
): boolean {
  return pluginWorkerMethodRefusal(method, tier, capabilities) === null;
}
