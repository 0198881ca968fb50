/** A loopback port on which a launched tool listens, for the host or for those whom the host lets in. */
import { freezeTree } from '../contracts/freeze-tree.ts';
import { isPluginConfigKey } from '../contracts/identity.ts';
import { manifestIssue, type PluginManifestIssue } from '../packages/manifest-issue.ts';
import { manifestValues } from '../packages/manifest-reading.ts';
import { isPluginContractDigest } from '../services/requirement.ts';
import { hasOnlyKeys, isRecord, membersOf } from '../workers/argument-primitives/primitives.ts';
import { wholeNumber } from '../workers/argument-primitives/shapes.ts';
import { firstIssue } from './checks.ts';
import { enumIssue, referenceListIssue, strayIssue } from './profile-members.ts';
import { PLUGIN_NATIVE_PROFILE_LIMITS as LIMITS } from './profile-vocabulary.ts';

/**
 * The types below are derived from these lists and `isListed` checks values against them, so a
 * word added here is accepted by both. A new exposure or lifetime also needs its row in the rule
 * tables.
 */
export const LISTENER_ENUMS = freezeTree({
  bind: ['numeric-loopback'],
  exposure: ['main-proxy-only', 'bound-consumers', 'semantic-config-targets'],
  authentication: ['per-launch-secret'],
  readiness: ['authenticated-health'],
  lifetime: ['process', 'application'],
  ownerScope: ['plugin-generation', 'application-service'],
  acquisition: ['tool-auto-reported'],
} as const);
type ListenerEnum<Name extends keyof typeof LISTENER_ENUMS> = (typeof LISTENER_ENUMS)[Name][number];

/**
 * The order decides which fault is reported first. `acquisition` is missing because it belongs to
 * the port, where `listenerPortIssue` checks it.
 */
const ENUMERATED_FIELDS = ['bind', 'exposure', 'authentication', 'readiness', 'lifetime', 'ownerScope'] as const;
export const LISTENER_FIELDS = Object.freeze([
  'mode',
  ...ENUMERATED_FIELDS,
  'protocolContractDigest',
  'port',
  'consumerBindingIds',
  'configTargetIds',
] as const);
export const CONFIGURED_PORT_FIELDS = Object.freeze(['setting', 'min', 'max'] as const);

/**
 * The two modes share no member but `mode`, and a port that mixes them, such as a fixed one with a
 * `min`, is refused as having a stray member.
 */
export type PluginNativeListenerPort =
  | {
      readonly mode: 'auto';
      readonly min: number;
      readonly max: number;
      readonly acquisition: ListenerEnum<'acquisition'>;
    }
  | {
      readonly mode: 'fixed';
      readonly port: number;
      /** A setting that may move the port within a range. */
      readonly configured?: { readonly setting: string; readonly min: number; readonly max: number };
    };

/**
 * Each enumerated member takes its type from the list of the same name, so the fields can't drift
 * from the words allowed for them.
 */
export type PluginNativeListener = { readonly [Name in (typeof ENUMERATED_FIELDS)[number]]: ListenerEnum<Name> } & {
  readonly mode: 'private-service';
  readonly protocolContractDigest: string;
  readonly port: PluginNativeListenerPort;
  readonly consumerBindingIds?: readonly string[];
  readonly configTargetIds?: readonly string[];
};

/**
 * What one exposure demands of the rest of the listener. 'empty' wants no ids, 'required' at least
 * one, and 'any' accepts both. An absent lifetime or owner scope leaves that member to the
 * listener.
 */
export interface PluginNativeListenerExposureRule {
  readonly consumers: 'empty' | 'required' | 'any';
  readonly configTargets: 'empty' | 'required' | 'any';
  readonly authentication: ListenerEnum<'authentication'>;
  readonly lifetime?: ListenerEnum<'lifetime'>;
  readonly ownerScope?: ListenerEnum<'ownerScope'>;
  readonly port: PluginNativeListenerPort['mode'];
}

/** The manifest's rule and the supervisor of listeners both judge by these two tables. */
export const PLUGIN_NATIVE_LISTENER_EXPOSURE_RULES: Readonly<
  Record<ListenerEnum<'exposure'>, PluginNativeListenerExposureRule>
> = freezeTree({
  'main-proxy-only': { consumers: 'empty', configTargets: 'empty', authentication: 'per-launch-secret', port: 'auto' },
  'bound-consumers': {
    consumers: 'required',
    configTargets: 'empty',
    authentication: 'per-launch-secret',
    port: 'auto',
  },
  // Its address is written into other programs' files, so it must stay the same and outlive any one window.
  'semantic-config-targets': {
    consumers: 'any',
    configTargets: 'required',
    authentication: 'per-launch-secret',
    lifetime: 'application',
    ownerScope: 'application-service',
    port: 'fixed',
  },
});

/**
 * Holds for each exposure, also where its rule leaves lifetime and owner scope free: a 'process'
 * listener owned by 'application-service' fails at `ownerScope`.
 */
export const PLUGIN_NATIVE_LIFETIME_OWNER_SCOPES: Readonly<
  Record<ListenerEnum<'lifetime'>, readonly ListenerEnum<'ownerScope'>[]>
> = freezeTree({ process: ['plugin-generation'], application: ['application-service'] });

const isPort = wholeNumber(LIMITS.port.min, LIMITS.port.max);

function isListed(name: keyof typeof LISTENER_ENUMS, value: unknown): boolean {
  return (LISTENER_ENUMS[name] as readonly unknown[]).includes(value);
}

export function listenerIssue(id: string, value: unknown): PluginManifestIssue | null {
  const listener = membersOf(value);
  const { mode, protocolContractDigest } = listener;
  // A listener that is switched off may carry nothing but its mode, so leftover settings are
  // reported rather than ignored.
  if (mode === 'none') return strayIssue(id, 'listener', listener, ['mode']);
  if (mode !== 'private-service') return enumIssue(id, 'listener.mode', mode);
  // The first issue in this chain wins. The exposure comes last because it looks up tables by
  // `exposure` and `lifetime`; with a word that isn't listed, those lookups would give undefined
  // and the next step would throw.
  return (
    strayIssue(id, 'listener', listener, LISTENER_FIELDS) ??
    firstIssue(ENUMERATED_FIELDS, (name) =>
      isListed(name, listener[name]) ? null : enumIssue(id, `listener.${name}`, listener[name]),
    ) ??
    (isPluginContractDigest(protocolContractDigest)
      ? null
      : manifestIssue('nativeProfileContractDigest', { id, field: 'listener.protocolContractDigest' })) ??
    firstIssue(['consumerBindingIds', 'configTargetIds'], (list) =>
      listener[list] === undefined
        ? null
        : referenceListIssue(id, `listener.${list}`, listener[list], LIMITS.networkTargets, 0),
    ) ??
    exposureIssue(id, listener as PluginNativeListener)
  );
}

function exposureIssue(id: string, listener: PluginNativeListener): PluginManifestIssue | null {
  const { exposure, lifetime, ownerScope } = listener;
  const rule = PLUGIN_NATIVE_LISTENER_EXPOSURE_RULES[exposure];
  // Both sides ask whether the list is empty. For 'required' with one id, false equals false and
  // the demand is met; with no ids, false meets true and it fails.
  const meets = (demand: string, list: unknown) =>
    demand === 'any' || (demand === 'empty') === (manifestValues(list).length === 0);
  // The keys double as the field names in the issue, and their order decides which misfit is
  // reported. Where the rule leaves a member free, `??` compares the listener's value with itself,
  // which holds.
  const fits = {
    consumerBindingIds: meets(rule.consumers, listener.consumerBindingIds),
    configTargetIds: meets(rule.configTargets, listener.configTargetIds),
    authentication: listener.authentication === rule.authentication,
    lifetime: lifetime === (rule.lifetime ?? lifetime),
    ownerScope:
      ownerScope === (rule.ownerScope ?? ownerScope) &&
      PLUGIN_NATIVE_LIFETIME_OWNER_SCOPES[lifetime].includes(ownerScope),
  };
  const member = Object.entries(fits).find(([, holds]) => !holds)?.[0];
  // The port is judged once all else fits, and against the mode that this exposure demands.
  if (member === undefined) return listenerPortIssue(id, listener.port, rule.port);
  return manifestIssue('nativeProfileListenerExposure', { id, field: `listener.${member}`, exposure });
}

/**
 * Without `required`, either mode will do; with it, a port of the other mode is an issue of
 * `listener.port.mode`.
 */
export function listenerPortIssue(
  id: string,
  value: unknown,
  required?: PluginNativeListenerPort['mode'],
): PluginManifestIssue | null {
  const rule = membersOf(value);
  const { mode, min, max, port, acquisition, configured } = rule;
  if ((mode !== 'auto' && mode !== 'fixed') || mode !== (required ?? mode))
    return enumIssue(id, 'listener.port.mode', mode);
  const stray = strayIssue(
    id,
    'listener.port',
    rule,
    mode === 'fixed' ? ['mode', 'port', 'configured'] : ['mode', 'min', 'max', 'acquisition'],
  );
  if (stray) return stray;
  // Made once for the three range checks below, and returned just where one of them fails.
  const outOfRange = manifestIssue('nativeProfileListenerPort', { id, ...LIMITS.port });
  if (mode === 'auto') {
    // The ends may be equal, which leaves a range of one port.
    if (!isPort(min) || !isPort(max) || min > max) return outOfRange;
    return isListed('acquisition', acquisition) ? null : enumIssue(id, 'listener.port.acquisition', acquisition);
  }
  if (!isPort(port)) return outOfRange;
  if (configured === undefined) return null;
  const field = 'listener.port.configured';
  if (!isRecord(configured) || !hasOnlyKeys(configured, CONFIGURED_PORT_FIELDS))
    return manifestIssue('nativeProfileUse', { id, field });
  const { setting, min: lowest, max: highest } = configured;
  if (!isPluginConfigKey(setting)) return manifestIssue('nativeProfileUse', { id, field: `${field}.setting` });
  // The fixed port must lie inside its own configurable range: 4000 passes for 3000 to 5000 and
  // fails for 4500 to 5000. A range whose ends are swapped can hold no port, so it fails here
  // without a check of its own.
  return isPort(lowest) && isPort(highest) && lowest <= port && port <= highest ? null : outOfRange;
}
