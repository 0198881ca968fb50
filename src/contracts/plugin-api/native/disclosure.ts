/** What a native profile allows, put so that a person can decide about it. */
import type { MessageKey } from '../../shared/i18n/catalogue.ts';
import { freezeTree } from '../contracts/freeze-tree.ts';
import type { PluginNativeListenerPort } from './listeners.ts';
import type { PluginNativeAuthority, PluginNativeEnum, PluginNativeNetworkTarget } from './profile-vocabulary.ts';

interface DisclosedSource {
  readonly id: string;
  readonly resolution: PluginNativeEnum<'resolution'>;
}

/**
 * The provenance tells the variants apart, and `hostBounded` is false for 'declared-helper-owned'
 * alone. `boundsOf` tells them apart by which members they have, so a member added to one variant
 * can change what is shown for it.
 */
export type PluginNativeNetworkRow = { readonly id: string; readonly hostBounded: boolean } & (
  | {
      readonly provenance: 'validated-parameter';
      readonly parameters: readonly string[];
      readonly policies: readonly string[];
    }
  | { readonly provenance: 'source-derived'; readonly sources: readonly DisclosedSource[] }
  | { readonly provenance: 'bound-endpoint'; readonly bindings: readonly string[] }
  | { readonly provenance: 'fixed-origin'; readonly originScopes: readonly string[] }
  | {
      readonly provenance: 'declared-helper-owned';
      readonly sources: readonly DisclosedSource[];
      readonly helpers: readonly string[];
    }
);

export interface PluginNativeNetworkDisclosure {
  readonly mode: PluginNativeEnum<'networkMode'>;
  readonly rows: readonly PluginNativeNetworkRow[];
}

/**
 * A message key with the values to fill in. The words themselves come from the catalogue, so each
 * key built here needs an entry there.
 */
export interface PluginNativeAuthorityLine {
  readonly key: MessageKey;
  readonly vars: Readonly<Record<string, string>>;
}

export function describePluginNativeNetwork({
  network,
  sourceUses,
}: Pick<PluginNativeAuthority, 'network' | 'sourceUses'>): PluginNativeNetworkDisclosure {
  // Without declared targets there are no rows. A mode other than 'interactive-tool-owned' is
  // disclosed as 'none', whatever it says.
  if (network.mode !== 'declared')
    return freezeTree({ mode: network.mode === 'interactive-tool-owned' ? network.mode : 'none', rows: [] });
  return freezeTree({ mode: 'declared', rows: network.targets.map((target) => networkRow(target, sourceUses)) });
}

function networkRow(
  target: PluginNativeNetworkTarget,
  uses: PluginNativeAuthority['sourceUses'],
): PluginNativeNetworkRow {
  // Lists that the target leaves out become empty ones, so a row carries its list members even
  // when they hold nothing.
  const {
    id,
    mode,
    parameterIds = [],
    targetPolicyIds = [],
    bindingIds = [],
    originScopeIds = [],
    sourceUseIds = [],
    helperClasses = [],
  } = target;
  const sources = sourceUseIds.map((use): DisclosedSource => {
    // A use counts as bound by the host where a row with its id says so. One that has no such row
    // is disclosed as 'native-discovery' and still appears, rather than being dropped.
    const isBound = uses.some((row) => row.id === use && row.resolution === 'host-binding');
    return { id: use, resolution: isBound ? 'host-binding' : 'native-discovery' };
  });
  const bounded = { id, hostBounded: true };
  // The lists are copied into the row, so the frozen disclosure shares no list with the target it
  // was made from.
  switch (mode) {
    case 'validated-parameter':
      return { ...bounded, provenance: mode, parameters: [...parameterIds], policies: [...targetPolicyIds] };
    case 'source-derived':
      return { ...bounded, provenance: mode, sources };
    case 'bound-endpoint':
      return { ...bounded, provenance: mode, bindings: [...bindingIds] };
    case 'fixed-origin':
      return { ...bounded, provenance: mode, originScopes: [...originScopeIds] };
    // Any mode not named above lands here and is shown as not bounded by the host. A new mode
    // therefore needs a case of its own if the host does bound it.
    default:
      return { id, hostBounded: false, provenance: 'declared-helper-owned', sources, helpers: [...helperClasses] };
  }
}

function line(key: MessageKey, vars: PluginNativeAuthorityLine['vars'] = {}): PluginNativeAuthorityLine {
  return { key, vars };
}

/**
 * Gives a list of no line or one, so that the caller can spread it and an empty set of names
 * leaves no blank statement behind.
 */
function listed(key: MessageKey, names: readonly string[]): PluginNativeAuthorityLine[] {
  return names.length === 0 ? [] : [line(key, { names: names.join(', ') })];
}

/** What bounds the target. */
function boundsOf(row: PluginNativeNetworkRow): readonly string[] {
  // The order matters for rows with two lists. A 'validated-parameter' row is described by its
  // policies, not its parameters, and a 'declared-helper-owned' row by its helpers, which must be
  // asked for before the sources it has as well.
  if ('policies' in row) return row.policies;
  if ('helpers' in row) return row.helpers;
  if ('sources' in row) return row.sources.map(({ id }) => id);
  return 'bindings' in row ? row.bindings : row.originScopes;
}

function targetLine(row: PluginNativeNetworkRow): PluginNativeAuthorityLine {
  // The provenance is part of the key, so a 'fixed-origin' row uses
  // `nativeAuthority.target.fixed-origin`.
  return line(`nativeAuthority.target.${row.provenance}`, { id: row.id, names: boundsOf(row).join(', ') });
}

function portsOf(rule: PluginNativeListenerPort): string {
  // An automatic port from 4000 to 4100 reads "4000–4100". A fixed 4000 reads "4000", or "4000
  // (3000–5000)" where a setting may move it within that range.
  if (rule.mode === 'auto') return `${rule.min}–${rule.max}`;
  return rule.configured ? `${rule.port} (${rule.configured.min}–${rule.configured.max})` : String(rule.port);
}

/** Of the `profile` of a row that has passed its rule; it throws for one that can't be read. */
export function describePluginNativeAuthority(profile: PluginNativeAuthority): {
  readonly lines: readonly PluginNativeAuthorityLine[];
} {
  const { listener, output, interactiveHelpers = {} } = profile;
  const network = describePluginNativeNetwork(profile);
  // The lines stand in the order in which they are shown. Environment, directory, child processes
  // and output have a line in any case, while helpers, interactions, sources, writes and a
  // listener add lines just where the profile has them. Of the interactive helpers, those with the
  // mode 'user' are named and the others are passed over.
  const lines = [
    line(`nativeAuthority.environment.${profile.launchEnvironment}`),
    line(`nativeAuthority.directory.${profile.workingDirectory}`),
    line(`nativeAuthority.children.${profile.childProcesses}`),
    ...listed('nativeAuthority.helpers', profile.helperClasses),
    ...listed(
      'nativeAuthority.interactiveHelpers',
      Object.entries(interactiveHelpers).flatMap(([name, mode]) => (mode === 'user' ? [name] : [])),
    ),
    ...listed('nativeAuthority.interactions', profile.osInteractions),
    ...profile.sourceUses.map((use) =>
      line(`nativeAuthority.source.${use.resolution}`, { class: use.class, access: use.access }),
    ),
    ...profile.writeUses.map((use) =>
      line('nativeAuthority.write', { class: use.class, operations: use.operations.join(', ') }),
    ),
    ...(network.mode === 'declared' ? network.rows.map(targetLine) : [line(`nativeAuthority.network.${network.mode}`)]),
    ...(listener.mode === 'none' ? [] : [line('nativeAuthority.listener', { ports: portsOf(listener.port) })]),
    line('nativeAuthority.output', { ...output }),
  ];
  return freezeTree({ lines });
}
