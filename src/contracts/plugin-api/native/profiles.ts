/** The manifest's "nativeProfiles": their rule, and the look-ups of their rows. */
import { asText } from '../contracts/own.ts';
import { pluginDeclaredCapabilities, type PluginCapability } from '../packages/capabilities.ts';
import { isRepeat } from '../packages/contributions/rows.ts';
import { manifestIssue, type PluginManifestIssue } from '../packages/manifest-issue.ts';
import { manifestIds, manifestProperty, manifestRows } from '../packages/manifest-reading.ts';
import { isPluginContractDigest } from '../services/requirement.ts';
import { hasOnlyKeys, isRecord } from '../workers/argument-primitives/primitives.ts';
import { oneOf, optional } from '../workers/argument-primitives/shapes.ts';
import { pluginNativeAuthorityDigest } from './authority-digest.ts';
import { firstIssue } from './checks.ts';
import { listenerIssue } from './listeners.ts';
import { enumIssue, enumSetIssue, networkIssue, outputIssue, strayIssue, useRowsIssue } from './profile-members.ts';
import {
  isNativeEnum,
  isPluginNativeProfileId,
  PLUGIN_NATIVE_INTERACTIVE_HELPER_MODES,
  PLUGIN_NATIVE_INTERACTIVE_HELPERS,
  PLUGIN_NATIVE_PROFILE_ENUMS,
  PLUGIN_NATIVE_PROFILE_LIMITS as LIMITS,
  PLUGIN_NATIVE_SESSION_PROTOCOL,
  type PluginNativeAuthority,
  type PluginNativeEnum,
  type PluginNativeProfile,
} from './profile-vocabulary.ts';

/**
 * Null means that the rule is kept, which lets checks be chained with ?? until one reports
 * something.
 */
type Issue = PluginManifestIssue | null;
type Surface = PluginNativeEnum<'surface'>;

/**
 * A row with a key outside this list is refused as a whole.
 */
const ROW_FIELDS = ['id', 'platform', 'surface', 'authorityDigest', 'profile'];
/**
 * The literal types matter: each name is both the key read from the profile and the name of the
 * vocabulary it is held against.
 */
const ENUMERATED_FIELDS = ['launchEnvironment', 'workingDirectory', 'childProcesses'] as const;
/**
 * Required and optional members stand here together. The list only settles which keys may occur;
 * whether one must be there is left to the check of that member.
 */
const PROFILE_FIELDS = [
  ...ENUMERATED_FIELDS,
  'osInteractions',
  'helperClasses',
  'sourceUses',
  'writeUses',
  'network',
  'listener',
  'output',
  'sessionProtocol',
  'catalogueContractDigest',
  'interactiveHelpers',
];

/** A plugin must have declared one of these to start a process of that surface at all. */
const SURFACE_CAPABILITIES: Readonly<Record<Surface, readonly PluginCapability[]>> = {
  tool: ['exec'],
  process: ['exec', 'service', 'managed-opencode'],
  sidecar: ['service'],
  'native-child': ['service'],
  terminal: ['exec'],
  'agent-session': ['exec', 'agent-orchestration'],
};

const isHelperMode = optional(oneOf(...PLUGIN_NATIVE_INTERACTIVE_HELPER_MODES));

/**
 * Checks the whole list and gives the first issue found. Leaving "nativeProfiles" out is fine, but
 * an empty list is refused. Each row passes from its outer shape to its platform and surface, then
 * to its profile, and last to its digest, so later steps can rely on what the earlier ones have
 * settled.
 */
export function pluginNativeProfilesIssue(manifest: unknown): Issue {
  const rows = manifestProperty(manifest, 'nativeProfiles');
  if (rows === undefined) return null;
  if (!Array.isArray(rows) || rows.length === 0) return manifestIssue('nativeProfiles');
  if (rows.length > LIMITS.profiles) return manifestIssue('nativeProfilesLimit', { max: LIMITS.profiles });
  const capabilities = pluginDeclaredCapabilities(manifest);
  // Shared by all rows. One id may return for another platform, so "service.start/linux" and
  // "service.start/darwin" can stand together, while a second "service.start/linux" is a
  // duplicate.
  const variants = new Set<string>();
  return firstIssue(rows, (row) => {
    // Read before the row is known to be a record, so that the issue can name the id even when the
    // row's shape is wrong.
    const id = manifestProperty(row, 'id');
    if (!isRecord(row) || !hasOnlyKeys(row, ROW_FIELDS) || !isPluginNativeProfileId(id))
      return manifestIssue('nativeProfile', { id: asText(id ?? '') });
    const { platform, surface, profile, authorityDigest } = row;
    // Platform and surface come before the duplicate test and the profile, since both build on
    // them: the platform is part of the key, and the surface picks the rules.
    if (!isNativeEnum('platform', platform)) return enumIssue(id, 'platform', platform);
    if (!isNativeEnum('surface', surface)) return enumIssue(id, 'surface', surface);
    if (isRepeat(variants, `${id}/${platform}`)) return manifestIssue('nativeProfileDuplicate', { id, platform });
    const issue = nativeProfileIssue(id, surface, profile, capabilities);
    if (issue) return issue;
    // A digest that is absent or malformed gets its own issue, apart from a well-formed one that
    // does not match.
    if (!isPluginContractDigest(authorityDigest)) return manifestIssue('nativeProfileDigestMissing', { id });
    // Computed from the row itself, so an edit to the profile, platform or surface needs a new
    // digest, while a new id or another order within lists does not.
    return authorityDigest === pluginNativeAuthorityDigest(row) ? null : manifestIssue('nativeProfileDigest', { id });
  });
}

/**
 * Checks one profile without its row's id, platform or digest, so it can be used before a digest
 * exists. The id only serves to name the profile in issues.
 */
export function nativeProfileIssue(
  id: string,
  surface: Surface,
  profile: unknown,
  capabilities: readonly string[],
): Issue {
  if (!isRecord(profile)) return manifestIssue('nativeProfileField', { id, field: 'profile' });
  // Handed to the checks of both sourceUses and writeUses, so the two lists share one space of
  // ids.
  const useIds = new Set<string>();
  // The first issue ends the chain, and the order carries meaning. The network check gets the ids
  // of sourceUses after those rows have been checked, and surfaceIssue reads listener.mode through
  // a cast that holds only because listenerIssue ran first. Moving surfaceIssue up could make it
  // throw on a profile without a listener.
  return (
    strayIssue(id, 'profile', profile, PROFILE_FIELDS) ??
    firstIssue(ENUMERATED_FIELDS, (name) =>
      isNativeEnum(name, profile[name]) ? null : enumIssue(id, name, profile[name]),
    ) ??
    enumSetIssue(id, 'osInteractions', profile['osInteractions'], PLUGIN_NATIVE_PROFILE_ENUMS.osInteractions.length) ??
    enumSetIssue(id, 'helperClasses', profile['helperClasses'], LIMITS.helperClasses) ??
    useRowsIssue(id, 'sourceUses', profile['sourceUses'], useIds) ??
    useRowsIssue(id, 'writeUses', profile['writeUses'], useIds) ??
    networkIssue(id, profile, manifestIds(profile['sourceUses'])) ??
    listenerIssue(id, profile['listener']) ??
    outputIssue(id, surface, profile['output']) ??
    interactiveHelpersIssue(id, profile['interactiveHelpers']) ??
    surfaceIssue(id, surface, profile as unknown as PluginNativeAuthority) ??
    capabilityIssue(id, surface, capabilities)
  );
}

function interactiveHelpersIssue(id: string, helpers: unknown): Issue {
  if (helpers === undefined) return null;
  const field = 'interactiveHelpers';
  if (!isRecord(helpers)) return manifestIssue('nativeProfileField', { id, field });
  // Unknown helper names are refused before the modes are looked at. A bad mode is reported under
  // its full path, such as "interactiveHelpers.pager".
  return (
    strayIssue(id, field, helpers, PLUGIN_NATIVE_INTERACTIVE_HELPERS) ??
    firstIssue(Object.entries(helpers), ([name, mode]) =>
      isHelperMode(mode) ? null : enumIssue(id, `${field}.${name}`, mode),
    )
  );
}

/** What only some surfaces have. */
function surfaceIssue(id: string, surface: Surface, profile: PluginNativeAuthority): Issue {
  const { sessionProtocol, catalogueContractDigest, listener } = profile;
  // Names both the member and the surface, because the member may be right in itself and only out
  // of place here.
  const misplaced = (field: string) => manifestIssue('nativeProfileSurface', { id, field, surface });
  // The rule works both ways: an agent session must name exactly the known protocol, and any other
  // surface must leave the member out.
  if (surface === 'agent-session') {
    if (sessionProtocol !== PLUGIN_NATIVE_SESSION_PROTOCOL) return enumIssue(id, 'sessionProtocol', sessionProtocol);
  } else if (sessionProtocol !== undefined) return misplaced('sessionProtocol');
  // Only these two are started with a handshake that proves whose port it is.
  if (listener.mode !== 'none' && surface !== 'process' && surface !== 'sidecar') return misplaced('listener');
  // Any surface may carry this digest or omit it. Only its form is checked here, not what it was
  // computed from.
  if (catalogueContractDigest === undefined || isPluginContractDigest(catalogueContractDigest)) return null;
  return manifestIssue('nativeProfileContractDigest', { id, field: 'catalogueContractDigest' });
}

function capabilityIssue(id: string, surface: Surface, declared: readonly string[]): Issue {
  const candidates = SURFACE_CAPABILITIES[surface];
  // One declared capability out of the candidates is enough. A "process" passes with "service"
  // alone, for example.
  if (candidates.some((capability) => declared.includes(capability))) return null;
  // The issue suggests the first candidate only, so the order in SURFACE_CAPABILITIES decides what
  // the author of a plugin reads: "exec" for a "process" that declares none of its three.
  return manifestIssue('nativeProfileCapability', { id, surface, capability: candidates[0] });
}

/** The rows as they are written. Their type holds for a manifest that has passed its rules. */
export function pluginNativeProfiles(manifest: unknown): readonly PluginNativeProfile[] {
  // Rows whose id is not a text are dropped, because look-ups could not address them.
  const rows = manifestRows(manifestProperty(manifest, 'nativeProfiles')).filter(({ id }) => typeof id === 'string');
  // The list and each row are frozen, but the freeze is shallow: the profile inside is passed on
  // as it was read and must not be changed.
  return Object.freeze(
    rows.map(({ id, platform, surface, authorityDigest, profile }) =>
      Object.freeze({
        id,
        platform: asText(platform ?? ''),
        surface: asText(surface ?? ''),
        authorityDigest: asText(authorityDigest ?? ''),
        profile,
      } as PluginNativeProfile),
    ),
  );
}

/**
 * Reads the manifest afresh on each call. A platform without rows gives an empty list.
 */
export function nativeProfilesFor(manifest: unknown, platform: string): readonly PluginNativeProfile[] {
  return pluginNativeProfiles(manifest).filter((row) => row.platform === platform);
}

/**
 * Needs the platform as well as the id, since one id can have a row for each platform. Gives
 * undefined when that pair is not declared, and the first match if an unchecked manifest repeats
 * it.
 */
export function pluginNativeProfileById(
  manifest: unknown,
  id: string,
  platform: string,
): PluginNativeProfile | undefined {
  return nativeProfilesFor(manifest, platform).find((row) => row.id === id);
}
