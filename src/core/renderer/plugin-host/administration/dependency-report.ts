/** Which optional services of a plugin the plugins beside it can't give, and why. */
import {
  canonicalPluginServiceName,
  isPluginServiceName,
  isPluginServiceVersion,
} from '#contracts/plugin-api/contracts/service-names.ts';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import type { PluginProvidedService } from '#contracts/plugin-api/packages/manifest.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../ui/kit/element.ts';
import { pluginName } from './catalogue-text.ts';

/**
 * `providerId` is null exactly when the reason is `no-provider`.
 */
export interface UnmetRequirement {
  readonly service: string;
  readonly minVersion: number;
  readonly providerId: string | null;
  readonly reason: 'no-provider' | 'provider-disabled' | 'provider-version';
}

interface ProviderState {
  readonly pluginId: string;
  /**
   * Both ends are included.
   */
  readonly ranges: readonly { readonly from: number; readonly to: number }[];
  /** Also when it has not started yet. */
  readonly enabled: boolean;
}

/**
 * All providers are collected before any requirement is checked, so the place of a plugin in the
 * list doesn't decide whether its needs are met. Every listed id gets a row, with an empty array
 * when nothing is unmet.
 */
export function optionalRequirementReport(entries: readonly PluginPackageEntry[]): Map<string, UnmetRequirement[]> {
  const providers = providerStates(entries);
  return new Map(entries.map((entry) => [entry.id, unmetFromProviders(entry, providers)]));
}

/** Of several providers of a service, the one listed last. */
function providerStates(entries: readonly PluginPackageEntry[]): Map<string, ProviderState> {
  const providers = new Map<string, ProviderState>();
  for (const { id, manifest, enabled, runtime } of entries) {
    for (const provided of manifest?.services?.provides ?? []) {
      // An invalid name or version is passed over, as if the service weren't declared.
      if (!isPluginServiceName(provided.name) || !isPluginServiceVersion(provided.version)) continue;
      const service = canonicalPluginServiceName(provided.name);
      const known = providers.get(service);
      // Ranges add up only while the same plugin declares the service again; another plugin's
      // declaration starts afresh. If A declares 1 to 2 and then 4 to 4, both count; if B follows
      // with 3 to 3, only B's range is left.
      const ranges = [...(known?.pluginId === id ? known.ranges : []), ...rangesOf(provided)];
      // A blocked plugin counts as disabled even if it is switched on.
      providers.set(service, { pluginId: id, ranges, enabled: enabled && runtime !== 'blocked' });
    }
  }
  return providers;
}

/**
 * Without contracts the service covers one unbroken range: version 4 with `compatibleFrom` 2
 * serves 2 to 4, and 1 to 4 if `compatibleFrom` is missing or invalid. With contracts only the
 * listed versions count: 1 and 3 give 1 to 1 and 3 to 3, so 2 isn't served. If none of them is
 * valid, nothing is.
 */
function rangesOf({ contracts = [], compatibleFrom, version }: PluginProvidedService): ProviderState['ranges'] {
  if (contracts.length === 0)
    return [{ from: isPluginServiceVersion(compatibleFrom) ? compatibleFrom : 1, to: version }];
  const served = contracts.map(({ consumerVersion }) => consumerVersion).filter(isPluginServiceVersion);
  return served.map((one) => ({ from: one, to: one }));
}

function unmetFromProviders(
  entry: PluginPackageEntry,
  providers: ReadonlyMap<string, ProviderState>,
): UnmetRequirement[] {
  return (entry.manifest?.services?.requires ?? []).flatMap((required): UnmetRequirement[] => {
    // `version` goes before `minVersion`, and a requirement that states neither asks for 1.
    const minVersion = required.version ?? required.minVersion ?? 1;
    // Requirements that aren't marked optional are left out of this report, as are malformed ones.
    if (required.optional !== true || !isPluginServiceName(required.name) || !isPluginServiceVersion(minVersion))
      return [];
    const service = canonicalPluginServiceName(required.name);
    const provider = providers.get(service);
    const unmet = { service, minVersion, providerId: provider?.pluginId ?? null };
    if (!provider) return [{ ...unmet, reason: 'no-provider' }];
    // Tested before the version, so a provider that is off is reported as off even if its version
    // wouldn't fit either.
    if (!provider.enabled) return [{ ...unmet, reason: 'provider-disabled' }];
    // The wanted version has to lie inside a range; a newer provider alone isn't enough. A wish
    // for 3 is unmet by a provider that serves 4 to 6.
    const isServed = provider.ranges.some(({ from, to }) => from <= minVersion && minVersion <= to);
    return isServed ? [] : [{ ...unmet, reason: 'provider-version' }];
  });
}

export interface UnmetRequirementPorts {
  plugin(id: string): PluginPackageEntry | undefined;
  enable(provider: PluginPackageEntry): Promise<void>;
  button(label: string, action: () => Promise<void>, className: string): HTMLElement;
}

export function renderUnmetRequirements(unmet: readonly UnmetRequirement[], ports: UnmetRequirementPorts): HTMLElement {
  const lines = unmet.map((requirement) => {
    const { providerId, reason } = requirement;
    // A provider that is no longer in the listing is shown by its bare id and gets no button, as
    // there is no entry to enable.
    const provider = providerId === null ? undefined : ports.plugin(providerId);
    const plugin = provider ? pluginName(provider) : (providerId ?? '');
    const offer =
      reason === 'provider-disabled' &&
      provider &&
      ports.button(t('plugins.enableProvider', { plugin }), () => ports.enable(provider), 'v-text');
    return element('li', { class: 'plugin-unmet' }, describe(requirement, plugin), offer);
  });
  return element('ul', {}, ...lines);
}

function describe({ reason, service, minVersion }: UnmetRequirement, plugin: string): string {
  if (reason === 'no-provider') return t('plugins.missingProvider', { service });
  if (reason === 'provider-disabled') return t('plugins.disabledProvider', { service, plugin });
  return t('plugins.versionProvider', { service, version: String(minVersion), plugin });
}
