/** The fingerprint of a native profile, which a reviewer signs off and the product pins. Order doesn't count in it. */
import { sha256Hex } from '../../shared/json/sha256.ts';
import { canonicalJson } from '../contracts/canonical-json.ts';
import { asText } from '../contracts/own.ts';
import { manifestValues } from '../packages/manifest-reading.ts';
import { isRecord, membersOf } from '../workers/argument-primitives/primitives.ts';
import { CONFIGURED_PORT_FIELDS, LISTENER_FIELDS } from './listeners.ts';
import { PLUGIN_NATIVE_INTERACTIVE_HELPERS, TARGET_REFERENCE_LISTS, USE_SPECS } from './profile-vocabulary.ts';

/**
 * Part of the hashed text, so another value here changes the digest of every profile.
 */
export const PLUGIN_NATIVE_PROFILE_FORMAT = 'vorn-native-profile@1';

const TARGET_MEMBERS = ['id', 'mode', ...TARGET_REFERENCE_LISTS, 'helperClasses'];

/**
 * Null and undefined count as the empty text, so a required member that is left out still has its
 * place in the preimage.
 */
function textOf(value: unknown): string {
  return asText(value ?? '');
}

/**
 * Sorted by code units, which no locale can influence: the same entries give the same list on
 * every machine.
 */
function sortedTexts(list: unknown): string[] {
  return Array.from(manifestValues(list), asText).sort();
}

/** Every list inside a profile's records is a set. Nothing nested is kept, so the preimage has a fixed depth. */
function flattened(value: unknown): unknown {
  // Numbers and booleans keep their type, so 1 and "1" give different digests. A nested record is
  // turned into text and not walked, which is why callers pick such records apart themselves.
  if (Array.isArray(value)) return sortedTexts(value);
  return value === undefined || typeof value === 'number' || typeof value === 'boolean' ? value : asText(value);
}

/**
 * Only the named members are taken. Any other member of the record leaves the digest as it is.
 */
function pick(record: unknown, names: readonly string[]): Record<string, unknown> {
  const members = membersOf(record);
  return Object.fromEntries(names.map((name) => [name, flattened(members[name])]));
}

function sortedById(rows: unknown, names: readonly string[]): unknown[] {
  const picked = Array.from(manifestValues(rows), (row) => pick(row, names));
  // The two comparisons make -1, 0 or 1: for "a" and "b" it is 0 - 1, so "a" comes first.
  return picked.sort(
    ({ id: left }, { id: right }) => Number(textOf(left) > textOf(right)) - Number(textOf(left) < textOf(right)),
  );
}

/**
 * Targets count only in the mode "declared". In another mode they are left out, so leftover
 * targets do not change the digest.
 */
function networkPreimage(network: unknown): unknown {
  const { mode, targets } = membersOf(network);
  return mode === 'declared' ? { mode, targets: sortedById(targets, TARGET_MEMBERS) } : { mode: textOf(mode) };
}

function listenerPreimage(listener: unknown): unknown {
  const { mode, port, consumerBindingIds, configTargetIds } = membersOf(listener);
  // As with the network, every other mode is reduced to its name, and ports or bindings beside it
  // do not count.
  if (mode !== 'private-service') return { mode: textOf(mode) };
  const { configured } = membersOf(port);
  // The port and both id lists stand after the spread, so they replace any plain copy that
  // `LISTENER_FIELDS` brings in. `configured` gets its own pick, because `flattened` would reduce
  // the record to text.
  return {
    ...pick(listener, LISTENER_FIELDS),
    port: {
      ...pick(port, ['mode', 'min', 'max', 'port', 'acquisition']),
      configured: isRecord(configured) ? pick(configured, CONFIGURED_PORT_FIELDS) : undefined,
    },
    consumerBindingIds: sortedTexts(consumerBindingIds),
    configTargetIds: sortedTexts(configTargetIds),
  };
}

/** The row's id is no part of it. An optional member enters only when declared, so that older digests hold. */
export function authorityPreimage(row: unknown): string {
  const { platform, surface, profile: authority } = membersOf(row);
  const profile = membersOf(authority);
  // Taken out because each is optional: a value of the wrong type is treated as undeclared and not
  // turned into text.
  const { sessionProtocol, catalogueContractDigest, interactiveHelpers } = profile;
  // A new member that is present in every preimage would change all pinned digests; one that stays
  // undefined until declared does not.
  return canonicalJson({
    format: PLUGIN_NATIVE_PROFILE_FORMAT,
    platform: textOf(platform),
    surface: textOf(surface),
    launchEnvironment: textOf(profile['launchEnvironment']),
    workingDirectory: textOf(profile['workingDirectory']),
    childProcesses: textOf(profile['childProcesses']),
    osInteractions: sortedTexts(profile['osInteractions']),
    helperClasses: sortedTexts(profile['helperClasses']),
    sourceUses: sortedById(profile['sourceUses'], USE_SPECS.sourceUses.fields),
    writeUses: sortedById(profile['writeUses'], USE_SPECS.writeUses.fields),
    network: networkPreimage(profile['network']),
    listener: listenerPreimage(profile['listener']),
    output: pick(profile['output'], ['stdout', 'stderr']),
    sessionProtocol: typeof sessionProtocol === 'string' ? sessionProtocol : undefined,
    catalogueContractDigest: typeof catalogueContractDigest === 'string' ? catalogueContractDigest : undefined,
    interactiveHelpers: isRecord(interactiveHelpers)
      ? pick(interactiveHelpers, PLUGIN_NATIVE_INTERACTIVE_HELPERS)
      : undefined,
  });
}

/** Of a whole row, or of a record of `platform`, `surface` and `profile`. */
export function pluginNativeAuthorityDigest(row: unknown): string {
  // The prefix belongs to the digest, so a pinned value has to carry it too.
  return `sha256:${sha256Hex(authorityPreimage(row))}`;
}
