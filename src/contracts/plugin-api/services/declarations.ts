/** The manifest's "services": what a plugin provides to others, and what it needs of them. */
import { canonicalPluginServiceName, isPluginServiceName, isPluginServiceVersion } from '../contracts/service-names.ts';
import { isPackageArtifactPath } from '../packages/artifacts/inventory.ts';
import { faultyField, isRepeat, optionalListIssue } from '../packages/contributions/rows.ts';
import { manifestIssue, unknownFieldIssue, type PluginManifestIssue } from '../packages/manifest-issue.ts';
import { manifestProperty, manifestRows } from '../packages/manifest-reading.ts';
import type { PluginProvidedService, PluginRequiredService } from '../packages/manifest.ts';
import { isBoolean, isRecord } from '../workers/argument-primitives/primitives.ts';
import {
  distinct,
  listOf,
  oneOf,
  optional,
  shape,
  textLike,
  type Members,
} from '../workers/argument-primitives/shapes.ts';
import {
  PLUGIN_SERVICE_DELEGATION_LIMITS,
  pluginServiceDelegatedEffectsIssue,
  pluginServiceEffectBindingIssue,
} from './delegation-declarations.ts';
import {
  isPluginContractDigest,
  isPluginServiceProviderId,
  PLUGIN_SERVICE_SELECTIONS,
  SERVICE_LOCAL_ID_RE,
} from './requirement.ts';

/** In each of the two lists. */
export const MAX_PLUGIN_SERVICES = 32;
/**
 * Upper bound on the "contracts" of one provided service, applied to each row by itself and not to
 * the manifest as a whole.
 */
const MAX_CONTRACTS = 16;

const isContract = shape({
  consumerVersion: isPluginServiceVersion,
  contract: isPackageArtifactPath,
  digest: isPluginContractDigest,
});
/**
 * The tables below need yes-or-no tests, so the message is dropped here: a faulty binding surfaces
 * only as a fault of the field that holds it.
 */
const isEffectBinding = (binding: unknown): boolean => pluginServiceEffectBindingIssue(binding) === null;

/**
 * Contracts are told apart by consumerVersion alone. Two entries for consumer version 1 fail even
 * when their paths and digests differ, so a consumer version leads to one contract at most.
 */
const PROVIDED: Members = {
  name: isPluginServiceName,
  version: isPluginServiceVersion,
  compatibleFrom: optional(isPluginServiceVersion),
  contractDigest: optional(isPluginContractDigest),
  contracts: optional(distinct(listOf(isContract, 0, MAX_CONTRACTS), ({ consumerVersion }) => consumerVersion)),
  effectBindings: optional(listOf(isEffectBinding, 0, PLUGIN_SERVICE_DELEGATION_LIMITS.effectBindings)),
};

const REQUIRED: Members = {
  id: optional(textLike(SERVICE_LOCAL_ID_RE, 128)),
  name: isPluginServiceName,
  version: optional(isPluginServiceVersion),
  minVersion: optional(isPluginServiceVersion),
  selection: optional(oneOf(...PLUGIN_SERVICE_SELECTIONS)),
  providerId: optional(isPluginServiceProviderId),
  contractDigest: optional(isPluginContractDigest),
  optional: optional(isBoolean),
  // Needs no "optional" around it, because the check itself returns null for undefined.
  delegatedEffects: (effects) => pluginServiceDelegatedEffectsIssue(effects) === null,
};

/**
 * Returns the first issue only, or null. The order is unknown fields, then "provides", then
 * "requires", so a fault in the second list stays hidden until the first list passes.
 */
export function pluginServicesIssue(services: unknown): PluginManifestIssue | null {
  if (services === undefined) return null;
  if (!isRecord(services)) return manifestIssue('servicesObject');
  return (
    unknownFieldIssue(services, ['provides', 'requires'], 'services') ??
    rowsIssue('services.provides', services['provides'], PROVIDED, {
      // An absent compatibleFrom counts as 1 and fits every version from 1 up. Version 2 with
      // compatibleFrom 3 is reported under "compatibleFrom".
      fault: ({ version, compatibleFrom = 1 }: PluginProvidedService) =>
        compatibleFrom > version ? 'compatibleFrom' : null,
      // The version is part of the key, so one service may be provided at versions 1 and 2 in two
      // rows, while a second row for version 1 is a duplicate.
      key: ({ name, version }) => `${canonicalPluginServiceName(name)}@${version}`,
    }) ??
    rowsIssue('services.requires', services['requires'], REQUIRED, {
      // The defaults leave an absent bound open: minVersion 3 without a version passes, since 3 >
      // Infinity is false. Version 2 with minVersion 3 fails.
      fault: ({ version = Infinity, minVersion = 1 }: PluginRequiredService) =>
        minVersion > version ? 'minVersion' : null,
      key: pluginServiceRequirementId,
    })
  );
}

/**
 * Holds what both lists have in common; "passed" carries the checks for rows whose members have
 * already passed their tests.
 */
function rowsIssue<Row>(
  list: string,
  rows: unknown,
  members: Members,
  passed: { readonly fault: (row: Row) => string | null; readonly key: (row: Row) => string },
): PluginManifestIssue | null {
  // Made anew for each call, so repeats are sought within one list. A plugin may provide and
  // require the same service.
  const keys = new Set<string>();
  const rule = {
    invalid: 'servicesArray',
    tooLong: 'servicesLimit',
    max: MAX_PLUGIN_SERVICES,
    vars: { list },
  } as const;
  return optionalListIssue(rows, rule, (row) => {
    const name = manifestProperty(row, 'name') ?? '';
    // The order matters: "fault" and "key" take the row as typed, which holds only once every
    // member has passed. A row that is no object has no member to blame and is reported under
    // "name".
    const field = isRecord(row) ? (faultyField(row, members) ?? passed.fault(row as Row)) : 'name';
    if (field !== null) return manifestIssue('serviceField', { list, name, field });
    return isRepeat(keys, passed.key(row as Row)) ? manifestIssue('serviceDuplicate', { list, name }) : null;
  });
}

/** What a requirement is known by, also in the journal of selections: its own id, else its service's canonical name. */
export function pluginServiceRequirementId({ id, name }: Pick<PluginRequiredService, 'id' | 'name'>): string {
  // Ids and canonical names share one set of keys in the duplicate check. Two requirements of one
  // service therefore need an id on at least one of them, and an id equal to another row's
  // canonical name collides with it.
  return id ?? canonicalPluginServiceName(name);
}

/** The canonical names of the services that a manifest provides, each once. */
export function pluginProvidedServiceNames(manifest: unknown): string[] {
  // Takes a manifest that may not have been checked: names that fail the name test are left out
  // before the rest are made canonical.
  const names = manifestRows(manifestProperty(manifestProperty(manifest, 'services'), 'provides')).map(
    ({ name }) => name,
  );
  return [...new Set(names.filter(isPluginServiceName).map(canonicalPluginServiceName))];
}
