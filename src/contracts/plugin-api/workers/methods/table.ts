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

export interface PluginMethodNeed {
  readonly capability: PluginCapability;
  /** The declared capabilities that meet it, each of them enough. */
  readonly met: readonly string[];
}

/** Every capability that a method's row names, but for one that the tier holds without declaring it. */
export function pluginWorkerMethodNeeds(
  method: unknown,
  tier: PluginTrustTier,
  declared: readonly string[],
): readonly PluginMethodNeed[] {
  const { capability = null, also = [], productImplicit } = ownRow(PLUGIN_WORKER_METHOD_POLICY, method) ?? {};
  const further = also.map((name) => ({ capability: name, met: declared.filter((one) => one === name) }));
  if (capability === null) return further;
  const met = pluginCapabilityCandidates(declared, capability);
  const isHeld = productImplicit === true && tier === 'product' && met.length === 0;
  return isHeld ? further : [{ capability, met }, ...further];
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
  const missing = pluginWorkerMethodNeeds(method, tier, capabilities).find(({ met }) => met.length === 0);
  return missing ? { reason: 'capability', capability: missing.capability } : null;
}

export function pluginWorkerMethodServed(
  method: unknown,
  tier: PluginTrustTier,
  capabilities: readonly string[],
): boolean {
  return pluginWorkerMethodRefusal(method, tier, capabilities) === null;
}
