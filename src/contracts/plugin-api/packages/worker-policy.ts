/** What a valid manifest may still not declare, because of its package's trust tier. */
import type { ProductPolicy } from '../../shared/product/policy.ts';
import { PLUGIN_API_VERSION, type PluginTrustTier } from '../contracts/identity.ts';
import { isLegacyAiServiceAlias } from '../contracts/service-names.ts';
import { pluginDeclaredPanels } from '../views/declarations.ts';
import { isPluginIconId } from '../views/icons.ts';
import { pluginWorkerCapabilitiesFor } from './capabilities.ts';
import { MAX_PLUGIN_VIEWS } from './limits.ts';
import { pluginMachineScopeAuthoringIssue, pluginMachineScopeIssue } from './machine-scope.ts';
import { manifestIssue, type PluginManifestIssue } from './manifest-issue.ts';
import { manifestContribution, manifestProperty, manifestRows, manifestValues } from './manifest-reading.ts';

/** What plugins are held to of the product's policy. An absent list is empty. */
export type PluginProductPolicy = Partial<
  Pick<ProductPolicy, 'legacyServiceAliases' | 'infrastructureCredentials' | 'authorityPins'>
>;

/** `authoring`: the package is being written, and not admitted. */
export function workerManifestPolicyIssue(
  manifest: unknown,
  tier: PluginTrustTier,
  authoring = false,
  policy: PluginProductPolicy = {},
): PluginManifestIssue | null {
  // The manifest is unknown data and the comparison is strict, so a missing `api` or one written
  // as text ends here too.
  if (manifestProperty(manifest, 'api') !== PLUGIN_API_VERSION) return manifestIssue('workerApiRequired');
  // The product tier skips both checks. For the other, the first issue found is the one returned,
  // so the order of the checks decides what a manifest with several faults is told.
  const reserved = tier === 'product' ? null : (reservedIssue(manifest, policy) ?? chromeIssue(manifest));
  if (reserved) return reserved;
  // Just the admission check gets the policy's credentials. A secret that differs from its record
  // there can still be written, but not admitted.
  const machine = authoring
    ? pluginMachineScopeAuthoringIssue(manifest, tier)
    : pluginMachineScopeIssue(manifest, tier, policy.infrastructureCredentials);
  // The issue's own members, such as `surface` and `id`, become variables of the message beside
  // the tier.
  if (machine) return manifestIssue('workerMachineScopeUnsupported', { ...machine, tier });
  // An optional capability that is not served is never granted, and the method table refuses the tier.
  const served: readonly unknown[] = pluginWorkerCapabilitiesFor(tier);
  // The list is typed as unknown values so that an unchecked capability can be looked up in it.
  // The first one that is not served is named.
  for (const capability of manifestValues(manifestProperty(manifest, 'capabilities'))) {
    if (!served.includes(capability)) return manifestIssue('workerCapabilityUnsupported', { capability, tier });
  }
  return null;
}

function reservedIssue(
  manifest: unknown,
  { legacyServiceAliases = [] }: PluginProductPolicy,
): PluginManifestIssue | null {
  // A list that is stated but empty counts as not declared.
  const lists = (field: string): boolean => manifestValues(manifestProperty(manifest, field)).length > 0;
  const services = (list: string) => manifestRows(manifestProperty(manifestProperty(manifest, 'services'), list));
  // A kept name is refused on both sides, whether the plugin provides the service or requires it.
  const isKept = (name: unknown): boolean => isLegacyAiServiceAlias(name, legacyServiceAliases);
  if (lists('hostCodecs')) return manifestIssue('workerHostCodecsUnsupported');
  if (lists('hostDescriptors')) return manifestIssue('workerHostDescriptorsUnsupported');
  // A provider with `contracts: []` is refused for the empty list, whatever its name; one with a
  // contract is refused just for a kept name.
  if (services('provides').some(({ name, contracts }) => manifestValues(contracts).length === 0 || isKept(name))) {
    return manifestIssue('workerServiceProvidersUnsupported');
  }
  // `{ name: 'a', version: 1 }` is refused because it states no `contractDigest`: a version alone
  // does not say which contract is meant.
  if (services('requires').some(({ name, version, contractDigest }) => !version || !contractDigest || isKept(name))) {
    return manifestIssue('workerServicesUnsupported');
  }
  return lists('readPaths') || lists('writePaths') ? manifestIssue('workerHomePathsUnsupported') : null;
}

function chromeIssue(manifest: unknown): PluginManifestIssue | null {
  const rows = (kind: string) => manifestRows(manifestContribution(manifest, kind));
  // Panels and activity actions share one limit. Rows of the toolbar and the title bar have their
  // icons checked but are not counted.
  const docked = [...pluginDeclaredPanels(manifest), ...rows('activityActions')];
  const items = [...rows('toolbar'), ...rows('titleBar'), ...docked];
  // An icon may be left out: of `[{}, { icon: '<svg/>' }]` the second row is the one at fault.
  if (items.some(({ icon }) => icon !== undefined && !isPluginIconId(icon)))
    return manifestIssue('workerIconUnsupported');
  if (docked.length > MAX_PLUGIN_VIEWS) return manifestIssue('workerChromeLimit', { max: MAX_PLUGIN_VIEWS });
  const readsRemotely = rows('terminalLocations').some(({ remoteText }) => remoteText !== undefined);
  return readsRemotely ? manifestIssue('workerTerminalLocationsUnsupported') : null;
}
