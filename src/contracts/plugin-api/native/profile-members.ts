/** The rules of a profile's sets, uses, network and output. Each answers the first issue, or null. */
import { asText } from '../contracts/own.ts';
import { isRepeat } from '../packages/contributions/rows.ts';
import { manifestIssue, type PluginManifestIssue } from '../packages/manifest-issue.ts';
import { manifestProperty, manifestValues } from '../packages/manifest-reading.ts';
import { isBoolean, isRecord, membersOf } from '../workers/argument-primitives/primitives.ts';
import { firstIssue, strayMember } from './checks.ts';
import {
  isNativeEnum,
  isNativeReference,
  PLUGIN_NATIVE_PROFILE_ENUMS,
  PLUGIN_NATIVE_PROFILE_LIMITS as LIMITS,
  TARGET_FIELDS,
  TARGET_REFERENCE_LISTS,
  USE_SPECS,
  type PluginNativeEnumName,
} from './profile-vocabulary.ts';

/**
 * Null means that the rule holds, which lets rules be chained with `??` up to the first issue.
 */
type Issue = PluginManifestIssue | null;

export function enumIssue(id: string, field: string, value: unknown): PluginManifestIssue {
  return manifestIssue('nativeProfileEnum', { id, field, value: asText(value) });
}

/**
 * The path is put before the member found: a network of mode "none" that still has `targets` is
 * reported as "network.targets".
 */
export function strayIssue(id: string, path: string, record: object, fields: readonly string[]): Issue {
  const member = strayMember(record, fields);
  return member === null ? null : manifestIssue('nativeProfileUse', { id, field: `${path}.${member}` });
}

function referenceIssue(id: string, field: string, reference: unknown): PluginManifestIssue {
  return manifestIssue('nativeProfileReference', { id, field, reference: asText(reference) });
}

/**
 * The form is tested before the repeat, so a malformed id is never held against `taken`. Both
 * failures give the same issue.
 */
function useIdIssue(id: string, field: string, use: unknown, taken: Set<string>): Issue {
  if (isNativeReference(use) && !isRepeat(taken, use)) return null;
  return manifestIssue('nativeProfileUseId', { id, field, use: asText(use) });
}

/**
 * An empty list passes here; a caller that needs an entry must test for that itself. `field` is
 * only the name reported, and differs from the set where the list is nested.
 */
export function enumSetIssue(
  id: string,
  set: PluginNativeEnumName,
  values: unknown,
  max: number,
  field: string = set,
): Issue {
  if (!Array.isArray(values)) return manifestIssue('nativeProfileField', { id, field });
  // The length is tested before the entries, so an overlong list is reported as such even if it
  // also repeats a value.
  if (values.length > max) return manifestIssue('nativeProfileLimit', { id, field, max });
  const seen = new Set<string>();
  return firstIssue(values, (value) =>
    isNativeEnum(set, value) && !isRepeat(seen, value) ? null : enumIssue(id, field, value),
  );
}

/**
 * `max` comes before `min`, and both are plain numbers, so swapped arguments would still compile.
 * A missing list and one that is too short give the same issue.
 */
export function referenceListIssue(id: string, field: string, values: unknown, max: number, min: number): Issue {
  if (!Array.isArray(values) || values.length < min) return manifestIssue('nativeProfileReferences', { id, field });
  if (values.length > max) return manifestIssue('nativeProfileLimit', { id, field, max });
  const seen = new Set<string>();
  return firstIssue(values, (value) =>
    isNativeReference(value) && !isRepeat(seen, value) ? null : referenceIssue(id, field, value),
  );
}

/** `ids` are the use ids taken so far; those of the rows are added. */
export function useRowsIssue(id: string, field: keyof typeof USE_SPECS, rows: unknown, ids: Set<string>): Issue {
  // Passing the same `ids` for both fields makes an id unique across source and write uses, not
  // just within one list.
  if (!Array.isArray(rows)) return manifestIssue('nativeProfileField', { id, field });
  if (rows.length > LIMITS[field]) return manifestIssue('nativeProfileLimit', { id, field, max: LIMITS[field] });
  const { fields, enums } = USE_SPECS[field];
  return firstIssue(rows, (row) => {
    if (!isRecord(row)) return manifestIssue('nativeProfileUse', { id, field });
    // The order decides what is reported: stray members, then the id, the enumerated members,
    // `required`, and last the operations of a write use. An id counts as taken even if a later
    // rule refuses its row.
    return (
      strayIssue(id, field, row, fields) ??
      useIdIssue(id, field, row['id'], ids) ??
      firstIssue(Object.entries<PluginNativeEnumName>(enums), ([member, set]) =>
        isNativeEnum(set, row[member]) ? null : enumIssue(id, `${field}.${member}`, row[member]),
      ) ??
      (isBoolean(row['required']) ? null : enumIssue(id, `${field}.required`, row['required'])) ??
      (field === 'writeUses' ? writeOperationsIssue(id, row['operations']) : null)
    );
  });
}

function writeOperationsIssue(id: string, operations: unknown): Issue {
  const field = 'writeUses.operations';
  // `enumSetIssue` would accept an empty list, so it is refused first. Anything that is no array
  // goes on to that function, which reports it.
  if (Array.isArray(operations) && operations.length === 0)
    return manifestIssue('nativeProfileReferences', { id, field });
  // The limit is the size of the set, three. Since repeats are refused too, no valid list can be
  // longer.
  return enumSetIssue(id, 'writeOperations', operations, PLUGIN_NATIVE_PROFILE_ENUMS.writeOperations.length, field);
}

/**
 * `sourceIds` must already hold the ids of the profile's source uses, or valid targets that refer
 * to them are refused.
 */
export function networkIssue(id: string, profile: unknown, sourceIds: ReadonlySet<unknown>): Issue {
  const network = membersOf(manifestProperty(profile, 'network'));
  const { mode, targets } = network;
  if (!isNativeEnum('networkMode', mode)) return enumIssue(id, 'network.mode', mode);
  const stray = strayIssue(id, 'network', network, mode === 'declared' ? ['mode', 'targets'] : ['mode']);
  // Only a declared network has targets to check; for the other modes the stray check is the last
  // word.
  if (stray || mode !== 'declared') return stray;
  const field = 'network.targets';
  const max = LIMITS.networkTargets;
  if (!Array.isArray(targets) || targets.length === 0) return manifestIssue('nativeProfileReferences', { id, field });
  if (targets.length > max) return manifestIssue('nativeProfileLimit', { id, field, max });
  // This set is separate from the use ids, so a target may share its id with a use.
  const ids = new Set<string>();
  return firstIssue(
    targets,
    (target) =>
      networkTargetIssue(id, target, sourceIds, profile) ?? useIdIssue(id, field, manifestProperty(target, 'id'), ids),
  );
}

/**
 * The mode is settled first, because it decides which lists the target may have and which it must
 * have.
 */
export function networkTargetIssue(
  id: string,
  value: unknown,
  sourceIds: ReadonlySet<unknown>,
  profile: unknown,
): Issue {
  const target = membersOf(value);
  const { mode } = target;
  if (!isNativeEnum('targetMode', mode)) return enumIssue(id, 'network.targets.mode', mode);
  const lists: readonly string[] = TARGET_FIELDS[mode];
  const isHelperOwned = mode === 'declared-helper-owned';
  // A target that the host bounds is nothing without its lists; a helper may find its own.
  const checked = TARGET_REFERENCE_LISTS.filter(
    (list) => target[list] !== undefined || (!isHelperOwned && lists.includes(list)),
  );
  // A list that belongs to another mode is stray. "validated-parameter" needs both `parameterIds`
  // and `targetPolicyIds`, while a helper-owned target may omit `sourceUseIds`. The minimum of 1
  // refuses a list that is present but empty, for a helper too.
  return (
    strayIssue(id, 'network.targets', target, ['id', 'mode', ...lists]) ??
    firstIssue(checked, (list) =>
      referenceListIssue(id, `network.targets.${list}`, target[list], LIMITS.networkTargets, 1),
    ) ??
    firstIssue(manifestValues(target['sourceUseIds']), (use) =>
      sourceIds.has(use) ? null : referenceIssue(id, 'network.targets.sourceUseIds', use),
    ) ??
    (isHelperOwned ? helperOwnedIssue(id, target['helperClasses'], profile) : null)
  );
}

/**
 * The classes must be well formed, then listed by the profile itself, and the profile must allow
 * declared helpers. With "signer" on the target and only "vcs-hook" on the profile, "signer" is
 * reported.
 */
function helperOwnedIssue(id: string, classes: unknown, profile: unknown): Issue {
  const malformed = enumSetIssue(id, 'helperClasses', classes, LIMITS.helperClasses);
  if (malformed) return malformed;
  const { helperClasses, childProcesses } = membersOf(profile);
  const named = manifestValues(classes);
  // `find` on an empty list would give undefined, which below means that nothing is unlisted. The
  // other branch keeps an empty list from passing.
  const unlisted = named.length === 0 ? '' : named.find((name) => !manifestValues(helperClasses).includes(name));
  if (unlisted !== undefined) return referenceIssue(id, 'network.targets.helperClasses', unlisted);
  if (childProcesses === 'declared-helpers') return null;
  return manifestIssue('nativeProfileHelperOwned', { id, childProcesses: asText(childProcesses) });
}

/**
 * These are both the only members allowed and the ones required: a missing stream has an undefined
 * route, which is no member of the set.
 */
const STREAMS = ['stdout', 'stderr'] as const;

export function outputIssue(id: string, surface: string, output: unknown): Issue {
  if (!isRecord(output)) return manifestIssue('nativeProfileField', { id, field: 'output' });
  return (
    strayIssue(id, 'output', output, STREAMS) ??
    firstIssue(STREAMS, (stream) => {
      const route = output[stream];
      if (!isNativeEnum('outputRoute', route)) return enumIssue(id, `output.${stream}`, route);
      // The route is known to be a valid one by now; what is left is whether it suits this surface
      // and stream.
      return routeFits(route, surface, stream)
        ? null
        : manifestIssue('nativeProfileOutputRoute', { id, stream, route, surface });
    })
  );
}

/**
 * The two protocol routes each belong to the stdout of one surface, so a sidecar's stderr can't be
 * "framed-protocol".
 */
function routeFits(route: string, surface: string, stream: string): boolean {
  if (route === 'framed-protocol') return surface === 'sidecar' && stream === 'stdout';
  if (route === 'private-child-protocol') return surface === 'native-child' && stream === 'stdout';
  // Both sides must agree: a terminal takes nothing but "visible-terminal", on either stream, and
  // no other surface takes it. "discard" on a terminal compares false with true and fails;
  // "host-log" on a tool compares false with false and fits.
  return (route === 'visible-terminal') === (surface === 'terminal');
}
