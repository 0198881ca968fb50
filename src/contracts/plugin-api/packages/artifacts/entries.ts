/** The modules that a package runs beside its main one, and the files that it names by an id. */
import { isPluginLocalId } from '../../contracts/identity.ts';
import { isPluginFeatureId, MAX_PLUGIN_FEATURE_ENTRIES } from '../../features/addresses.ts';
import { isRecord } from '../../workers/argument-primitives/primitives.ts';
import { isPluginContainerComputeName } from '../../workers/container.ts';
import { isRepeat, optionalListIssue } from '../contributions/rows.ts';
import { MAX_PLUGIN_ASSET_IDS, MAX_PLUGIN_WORKER_ENTRIES } from '../limits.ts';
import { manifestIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import { manifestProperty, manifestValues } from '../manifest-reading.ts';
import { isPluginRelativePath } from '../paths.ts';
import { isPackageArtifactPath } from './inventory.ts';

/**
 * Tells the caller's test, and the reader of an issue, which part of the manifest named the file.
 */
export type BuildResourceKind = 'workerEntry' | 'featureEntry' | 'hostCodec' | 'hostDescriptor';
/** Whether a file that the manifest names is there. Without one every file counts as there. */
export type BuildResourceTest = (kind: BuildResourceKind, path: string) => boolean;

/**
 * Captures the last part of a path without its ending: "host/codec.mjs" gives "codec". A ".cjs"
 * file does not match. Without the global flag the pattern keeps no position between calls, so it
 * can be shared.
 */
const MODULE_NAME = /([^/]+)\.m?js$/;

/** A compute worker is declared by its module, "workers/sum.js", and started by that file's name, "sum". */
export function pluginWorkerEntryName(entry: unknown): string | undefined {
  // Gives undefined for what is no artifact path or no module. The name found must then also pass
  // as a compute name, because a worker is started by it.
  const name = isPackageArtifactPath(entry) ? MODULE_NAME.exec(entry)?.[1] : undefined;
  return isPluginContainerComputeName(name) ? name : undefined;
}

export function isPluginWorkerEntry(value: unknown): value is string {
  return pluginWorkerEntryName(value) !== undefined;
}

/** The paths of the compute workers' modules. */
export function pluginDeclaredWorkerEntries(manifest: unknown): string[] {
  // Entries that do not qualify are skipped silently; reporting them is the task of
  // pluginWorkerEntriesIssue.
  return manifestValues(manifestProperty(manifest, 'workerEntries')).filter(isPluginWorkerEntry);
}

export function pluginWorkerEntryFor(manifest: unknown, name: string): string | null {
  // The first match wins, which is unambiguous once the rule below has refused repeated names.
  return pluginDeclaredWorkerEntries(manifest).find((entry) => pluginWorkerEntryName(entry) === name) ?? null;
}

export function pluginWorkerEntriesIssue(
  entries: unknown,
  resourceExists?: BuildResourceTest,
): PluginManifestIssue | null {
  // Holds names and not paths, since the name is what starts a worker: "workers/sum.js" and
  // "other/sum.mjs" would both be "sum" and cannot stand together.
  const names = new Set<string | undefined>();
  const max = MAX_PLUGIN_WORKER_ENTRIES;
  const rule = { invalid: 'workerEntriesArray', tooLong: 'workerEntriesLimit', max, nonEmpty: true } as const;
  return optionalListIssue(entries, rule, (entry) => {
    if (!isPluginWorkerEntry(entry)) return manifestIssue('workerEntry', { name: entry });
    if (isRepeat(names, pluginWorkerEntryName(entry))) return manifestIssue('workerEntryDuplicate', { name: entry });
    return missingResourceIssue('workerEntry', entry, resourceExists);
  });
}

function missingResourceIssue(
  kind: BuildResourceKind,
  path: string,
  resourceExists: BuildResourceTest | undefined,
): PluginManifestIssue | null {
  // Only an explicit false counts as missing. Without a test the call gives undefined, and the
  // file passes.
  return resourceExists?.(kind, path) === false ? manifestIssue('manifestBuildResourceMissing', { kind, path }) : null;
}

export interface PluginFeatureEntry {
  readonly id: string;
  readonly entry: string;
}

/**
 * Looser than the rule for compute workers: the file's name need not be a compute name, because a
 * feature is addressed by its key.
 */
export function isPluginFeatureEntry(value: unknown): value is string {
  return isPackageArtifactPath(value) && MODULE_NAME.test(value);
}

export function pluginFeatureEntriesIssue(
  value: unknown,
  resourceExists?: BuildResourceTest,
  main?: unknown,
): PluginManifestIssue | null {
  if (value === undefined) return null;
  if (!isRecord(value)) return manifestIssue('featureEntriesObject');
  const features = Object.entries(value);
  const max = MAX_PLUGIN_FEATURE_ENTRIES;
  // An empty object is refused; a package without features leaves the member out.
  if (features.length === 0 || features.length > max) return manifestIssue('featureEntriesLimit', { max });
  // Starts with the main module, so that a feature cannot load it a second time. Each accepted
  // entry has to differ from the earlier ones too.
  const used = new Set([main]);
  for (const [id, entry] of features) {
    if (!isPluginFeatureId(id) || !isPluginFeatureEntry(entry)) return manifestIssue('featureEntry', { name: id });
    if (isRepeat(used, entry)) return manifestIssue('featureEntryDuplicate', { name: entry });
    const missing = missingResourceIssue('featureEntry', entry, resourceExists);
    if (missing) return missing;
  }
  return null;
}

/** Throws for a manifest whose "featureEntries" would not pass. */
export function pluginDeclaredFeatureEntries(manifest: unknown): readonly PluginFeatureEntry[] {
  const declared = manifestProperty(manifest, 'featureEntries');
  // No file test is passed, so this judges what is declared and not what is there. The main entry
  // goes along because a feature that repeats it is an error.
  if (pluginFeatureEntriesIssue(declared, undefined, manifestProperty(manifest, 'main'))) {
    throw new TypeError('plugin_feature_entries_invalid');
  }
  // An absent member passes the rule above and gives an empty list here. The cast holds because
  // every id and entry has just been checked.
  const features = Object.entries((declared ?? {}) as Readonly<Record<string, string>>);
  return Object.freeze(features.map(([id, entry]) => Object.freeze({ id, entry })));
}

export const isPluginAssetId = isPluginLocalId;

/**
 * Unlike feature entries, an empty object is allowed, and two ids may name the same file. Paths
 * are checked for their form only, not for whether the file exists.
 */
export function pluginManifestAssetsIssue(assets: unknown): PluginManifestIssue | null {
  if (assets === undefined) return null;
  if (!isRecord(assets)) return manifestIssue('manifestAssets');
  const named = Object.entries(assets);
  if (named.length > MAX_PLUGIN_ASSET_IDS) return manifestIssue('manifestAssetsLimit', { max: MAX_PLUGIN_ASSET_IDS });
  for (const [id, path] of named) {
    if (!isPluginAssetId(id)) return manifestIssue('manifestAssetId', { id });
    if (!isPluginRelativePath(path)) return manifestIssue('manifestAssetPath', { id });
  }
  return null;
}

/**
 * The form tells the caller whether the request was resolved through the manifest or handed back
 * as it came.
 */
export interface PluginAssetTarget {
  readonly path: string;
  readonly form: 'id' | 'path';
}

/** What names no asset is taken for a path, and is not checked here. */
export function pluginAssetTarget(manifest: unknown, requested: string): PluginAssetTarget {
  // With an asset "logo" for "logo.png", asking for "logo" gives that path with the form "id". A
  // request that cannot be an id skips the look-up.
  const path = isPluginAssetId(requested) ? manifestProperty(manifestProperty(manifest, 'assets'), requested) : null;
  return typeof path === 'string' && path !== '' ? { path, form: 'id' } : { path: requested, form: 'path' };
}
