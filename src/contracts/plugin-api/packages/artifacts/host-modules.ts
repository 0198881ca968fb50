/** What a product package ships for the host's own helper processes: codecs, and the documents that they decode. */
import { isPluginLocalId } from '../../contracts/identity.ts';
import { distinct, having, listOf, oneOf, shape, textLike } from '../../workers/argument-primitives/shapes.ts';
import { isRepeat, optionalListIssue } from '../contributions/rows.ts';
import { MAX_PLUGIN_WORKER_ENTRIES } from '../limits.ts';
import { manifestIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import { manifestProperty, manifestRows } from '../manifest-reading.ts';
import type { PluginHostCodec, PluginHostDescriptor } from '../manifest.ts';
import type { BuildResourceTest } from './entries.ts';
import { isPackageArtifactPath } from './inventory.ts';

/**
 * Caps the `operations` of one codec, not the number of codecs, which `modulesIssue` bounds by
 * `MAX_PLUGIN_WORKER_ENTRIES`.
 */
export const MAX_PLUGIN_HOST_CODEC_OPERATIONS = 32;
/**
 * One lower-case letter and up to 63 more characters, so a name has at most the 64 that `isCodec`
 * passes along with this pattern.
 */
export const PLUGIN_HOST_CODEC_OPERATION_RE = /^[a-z][A-Za-z0-9._-]{0,63}$/;

export const PLUGIN_HOST_DESCRIPTOR_SCHEMAS = Object.freeze([
  'config-targets@1',
  'product-host-contract@1',
  'native-usage@1',
  'credential-http@1',
  'machine-gateway@1',
] as const);

/**
 * A codec's entry must be built JavaScript: "codecs/usage.mjs" and "usage.cjs" fit, "usage.ts"
 * doesn't. Each codec names at least one operation, and none twice.
 */
const isCodec = shape({
  id: isPluginLocalId,
  entry: having(isPackageArtifactPath, (path) => /\.[cm]js$/.test(path)),
  operations: distinct(listOf(textLike(PLUGIN_HOST_CODEC_OPERATION_RE, 64), 1, MAX_PLUGIN_HOST_CODEC_OPERATIONS)),
});

const isDescriptor = shape({
  id: isPluginLocalId,
  entry: having(isPackageArtifactPath, (path) => path.endsWith('.json')),
  schema: oneOf(...PLUGIN_HOST_DESCRIPTOR_SCHEMAS),
  codecId: isPluginLocalId,
});

export function pluginHostCodecsIssue(codecs: unknown, resourceExists?: BuildResourceTest): PluginManifestIssue | null {
  return modulesIssue('hostCodec', codecs, isCodec, resourceExists);
}

/** With `codecs`, each descriptor must name one of them. */
export function pluginHostDescriptorsIssue(
  descriptors: unknown,
  resourceExists?: BuildResourceTest,
  codecs?: unknown,
): PluginManifestIssue | null {
  // Leaving out `codecs` skips the lookup, while an empty list makes every descriptor fail it.
  const hasCodec = (id: string) => codecs === undefined || manifestRows(codecs).some((codec) => codec['id'] === id);
  // The lookup is part of the row test, so an unknown codec is reported with the same
  // `hostDescriptor` issue as a malformed row.
  const isDecodable = having(isDescriptor, ({ codecId }) => hasCodec(codecId));
  return modulesIssue('hostDescriptor', descriptors, isDecodable, resourceExists);
}

function modulesIssue(
  kind: 'hostCodec' | 'hostDescriptor',
  rows: unknown,
  isRow: (row: unknown) => row is { readonly id: string; readonly entry: string },
  resourceExists: BuildResourceTest | undefined,
): PluginManifestIssue | null {
  // Ids and entries are kept apart, so two rows may share neither. The sets last for one call, so
  // a codec and a descriptor may have the same id.
  const ids = new Set<string>();
  const entries = new Set<string>();
  const key = `${kind}sArray` as const;
  const rule = { invalid: key, tooLong: key, max: MAX_PLUGIN_WORKER_ENTRIES, nonEmpty: true } as const;
  const issue = optionalListIssue(rows, rule, (row) => {
    if (!isRow(row) || isRepeat(ids, row.id) || isRepeat(entries, row.entry)) return manifestIssue(kind);
    // Only an explicit `false` counts as missing. Without `resourceExists` the call gives
    // undefined, and the row passes with its file unchecked.
    return resourceExists?.(kind, row.entry) === false ? manifestIssue(`${kind}Missing`, { name: row.entry }) : null;
  });
  // A fault of the list itself is rebuilt from its key alone, and a row's issue is passed on as it
  // is.
  return issue?.key === key ? manifestIssue(key) : issue;
}

/**
 * Rows that fail `isCodec` are dropped before the search, so a malformed row can't hide a later
 * valid one with the same id.
 */
export function pluginHostCodecEntry(manifest: unknown, id: string): PluginHostCodec | null {
  const codecs = manifestRows(manifestProperty(manifest, 'hostCodecs')).filter(isCodec);
  return codecs.find((codec) => codec.id === id) ?? null;
}

/**
 * Doesn't check that the descriptor's `codecId` names a codec of the manifest;
 * `pluginHostDescriptorsIssue` does so when it is given the codecs.
 */
export function pluginHostDescriptorById(manifest: unknown, id: string): PluginHostDescriptor | undefined {
  const descriptors = manifestRows(manifestProperty(manifest, 'hostDescriptors')).filter(isDescriptor);
  return descriptors.find((descriptor) => descriptor.id === id);
}
