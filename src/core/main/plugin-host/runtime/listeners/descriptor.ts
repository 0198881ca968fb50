import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import {
  PLUGIN_NATIVE_LIFETIME_OWNER_SCOPES,
  PLUGIN_NATIVE_LISTENER_EXPOSURE_RULES,
  type PluginNativeListenerPort,
} from '#contracts/plugin-api/native/listeners.ts';
import { manifestValues } from '#contracts/plugin-api/packages/manifest-reading.ts';
import { isRecord, isWholeNumber, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';

export interface ListenerEndpoint {
  readonly host: string;
  readonly port: number;
}

const isPort = (value: unknown): value is number => isWholeNumber(value, 1, 65_535);

export function isNumericLoopbackHost(host: string): boolean {
  return host === '::1' || /^127(?:\.(?:25[0-5]|2[0-4]\d|1\d\d|[1-9]?\d)){3}$/.test(host);
}

/** A fixed port that a setting may move counts anywhere within that setting's range. */
export function declaresEndpoint(rule: PluginNativeListenerPort, { host, port }: ListenerEndpoint): boolean {
  const { min, max } = rule.mode === 'auto' ? rule : (rule.configured ?? { min: rule.port, max: rule.port });
  return isNumericLoopbackHost(host) && isPort(port) && min <= port && port <= max;
}

/** Null, or the first reason why this is no listener that the host may start. */
export function privateListenerDescriptorIssue(descriptor: unknown): string | null {
  const { mode, bind, exposure, authentication, lifetime, ownerScope, port, consumerBindingIds, configTargetIds } =
    membersOf(descriptor);
  if (mode !== 'private-service') return 'not a private-service listener';
  if (bind !== 'numeric-loopback') return 'a private listener binds numeric loopback only';
  const rule = ownRow(PLUGIN_NATIVE_LISTENER_EXPOSURE_RULES, exposure);
  if (!rule) return 'unknown exposure';
  const lists = [
    [rule.consumers, consumerBindingIds, 'consumer bindings'],
    [rule.configTargets, configTargetIds, 'config targets'],
  ] as const;
  for (const [demand, list, name] of lists) {
    const isEmpty = manifestValues(list).length === 0;
    if (demand === 'empty' && !isEmpty) return `this exposure takes no ${name}`;
    if (demand === 'required' && isEmpty) return `this exposure requires ${name}`;
  }
  if (authentication !== rule.authentication) return 'authentication does not match the exposure';
  if (lifetime !== (rule.lifetime ?? lifetime)) return 'lifetime does not match the exposure';
  if (ownerScope !== (rule.ownerScope ?? ownerScope)) return 'owner scope does not match the exposure';
  const scopes = ownRow<readonly unknown[]>(PLUGIN_NATIVE_LIFETIME_OWNER_SCOPES, lifetime);
  if (!scopes?.includes(ownerScope)) return 'lifetime and owner scope disagree';
  if (!isRecord(port)) return 'no port rule';
  if (port['mode'] === 'fixed') return isPort(port['port']) ? null : 'invalid fixed port';
  const { min, max } = port;
  return port['mode'] === 'auto' && isPort(min) && isPort(max) && min <= max ? null : 'invalid port range';
}
