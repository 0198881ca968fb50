/**
 * The durable choice of a provider for one requirement. It carries the requirement's digest, so that a choice no longer
 * holds once an update has changed what is required. Host and window must compute the same digests.
 */
import { sha256Hex } from '../../shared/json/sha256.ts';
import type { PluginAgentRequirement } from '../agents/declarations.ts';
import { canonicalJson } from '../contracts/canonical-json.ts';
import { isPluginId } from '../contracts/identity.ts';
import { asText } from '../contracts/own.ts';
import { canonicalPluginServiceName, isPluginServiceName } from '../contracts/service-names.ts';
import { manifestContribution, manifestProperty, manifestRows } from '../packages/manifest-reading.ts';
import type { PluginRequiredService } from '../packages/manifest.ts';
import { isNonEmptyString } from '../workers/argument-primitives/primitives.ts';
import {
  distinct,
  either,
  having,
  listOf,
  nullable,
  oneOf,
  shape,
  text,
  wholeNumber,
  type Tested,
} from '../workers/argument-primitives/shapes.ts';

export const PLUGIN_SELECTION_JOURNAL_FORMAT = 'plugin-selection-journal@1';

export const PLUGIN_SELECTION_JOURNAL_LIMITS = Object.freeze({
  entries: 4096,
  /** A caller without a digest passes the service's name and version. */
  digestChars: 256,
  coordinateChars: 512,
  providers: 64,
});
const LIMITS = PLUGIN_SELECTION_JOURNAL_LIMITS;

/** The consumer of what the window needs for itself. */
export const PLUGIN_APPLICATION_CONSUMER = '@application';

const MAX_REQUIREMENT_ID_LENGTH = 128;
const MAX_DIGESTS = 1024;

const isCoordinate = text(1, LIMITS.coordinateChars);
const providers = distinct(listOf(isCoordinate, 0, LIMITS.providers));
const COMMON = { digest: text(1, LIMITS.digestChars), selectionRevision: wholeNumber() };

export const isPluginSelectionRecord = either(
  having(
    shape({
      kind: oneOf('service'),
      ...COMMON,
      mode: oneOf('single', 'user'),
      providers,
      /** The plugin that provides each coordinate. */
      families: listOf(nullable(isCoordinate), 0, LIMITS.providers),
    }),
    (record) => record.families.length === record.providers.length,
  ),
  shape({
    kind: oneOf('agent'),
    ...COMMON,
    mode: oneOf('single', 'user', 'set'),
    /** Null until somebody has chosen. */
    providers: nullable(providers),
  }),
);
export type PluginSelectionRecord = Tested<typeof isPluginSelectionRecord>;

export function pluginSelectionKey(kind: PluginSelectionRecord['kind'], consumer: string, id: string): string {
  return [kind, consumer, id].join('\0');
}

export function isPluginSelectionKey(key: unknown): key is string {
  const [kind, consumer, id, ...more] = typeof key === 'string' ? key.split('\0', 4) : [];
  return (
    (kind === 'service' || kind === 'agent') &&
    (isPluginId(consumer) || consumer === PLUGIN_APPLICATION_CONSUMER) &&
    isNonEmptyString(id, MAX_REQUIREMENT_ID_LENGTH) &&
    more.length === 0
  );
}

/** A record under a key of its own kind. */
export function isPluginSelectionEntry(key: unknown, record: unknown): record is PluginSelectionRecord {
  return isPluginSelectionKey(key) && isPluginSelectionRecord(record) && key.startsWith(`${record.kind}\0`);
}

/** Every plan of activation asks for the digest of every requirement again. */
const digests = new Map<string, string>();

function digestOf(requirement: object): string {
  const preimage = canonicalJson(requirement);
  const known = digests.get(preimage);
  if (known) return known;
  if (digests.size >= MAX_DIGESTS) digests.delete(digests.keys().next().value!);
  const digest = `sha256:${sha256Hex(preimage)}`;
  digests.set(preimage, digest);
  return digest;
}

/** A default that is written out changes nothing. Throws for a name that is no service's. */
export function pluginServiceRequirementDigest(requirement: PluginRequiredService): string {
  if (!isPluginServiceName(requirement.name))
    throw new Error(`Invalid plugin service name: ${asText(requirement.name)}`);
  const name = canonicalPluginServiceName(requirement.name);
  return digestOf({
    format: 'vorn-service-requirement@1',
    id: requirement.id ?? name,
    name,
    version: requirement.version ?? requirement.minVersion ?? 1,
    contractDigest: requirement.contractDigest ?? null,
    selection: requirement.selection ?? 'single',
    providerId: requirement.providerId ?? null,
    optional: requirement.optional === true,
    delegatedEffects: requirement.delegatedEffects ?? [],
  });
}

export function pluginAgentRequirementDigest(requirement: PluginAgentRequirement): string {
  return digestOf({
    format: 'vorn-agent-requirement@1',
    id: requirement.id,
    kind: requirement.kind,
    optional: requirement.optional === true,
    selection: requirement.selection ?? 'single',
    providers: requirement.providers,
  });
}

/** Selection key → digest, for every service and agent that a manifest requires. */
export function pluginSelectionRequirementDigests(pluginId: string, manifest: unknown): Record<string, string> {
  const byKey: Record<string, string> = {};
  for (const row of manifestRows(manifestProperty(manifestProperty(manifest, 'services'), 'requires'))) {
    const { name } = row;
    if (!isPluginServiceName(name)) continue;
    const id = row['id'] ?? canonicalPluginServiceName(name);
    if (typeof id !== 'string' || id === '') continue;
    byKey[pluginSelectionKey('service', pluginId, id)] = pluginServiceRequirementDigest({ ...row, name });
  }
  for (const row of manifestRows(manifestContribution(manifest, 'agentRequirements'))) {
    const { id } = row;
    if (typeof id !== 'string' || id === '') continue;
    byKey[pluginSelectionKey('agent', pluginId, id)] = pluginAgentRequirementDigest(row as PluginAgentRequirement);
  }
  return byKey;
}
