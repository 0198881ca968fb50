/*
 * Turns the build's records of the runtimes into the addresses and pins that a container serves,
 * once the records prove to agree with themselves. The kinds go through `publish` in turn, and the
 * first refusal makes the whole result null. For a graph the shape of the rows is checked before
 * their contents, because the later checks read fields without testing for them. No file is opened
 * here; whether the bytes match is settled when they are read.
 */
import { PLUGIN_CONTAINER_FRAME_LIMITS } from '#contracts/plugin-api/workers/container.ts';
import type { PluginRuntimeModule } from '#contracts/plugin-api/workers/runtime-descriptor.ts';
import {
  isPluginRuntimeDigest,
  isPluginRuntimeModuleFile,
  PLUGIN_RUNTIME_KINDS,
  type PluginRuntimeAssetEntry,
  pluginRuntimeAssetUrl,
  pluginRuntimeGraphIdentity,
  type PluginRuntimeKind,
  pluginRuntimeModuleUrl,
} from '#contracts/plugin-api/workers/runtime-graph.ts';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { type AssetPin, digestOf } from './pinned-reads.ts';

/** One runtime as the build recorded it: a single module, or with `graphDigest` and `assets` a graph of them. */
export interface PluginRuntimeAsset extends PluginRuntimeAssetEntry {
  readonly file: string;
  readonly assets?: readonly PluginRuntimeModule[] | undefined;
}

export type PluginRuntimeAssets = Readonly<Record<PluginRuntimeKind, PluginRuntimeAsset>>;

export interface PluginRuntimePublicationEntry extends AssetPin {
  readonly url: string;
  /** Below the runtime directory. */
  readonly file: string;
}

/**
 * In sorted order, because `isRowList` sorts a row's keys before it compares them.
 */
const ROW_KEYS = ['digest', 'file', 'imports', 'length'].join();

/** Every runtime module that a container may load, or null when any record is inconsistent: then it gets none. */
export function capturePluginRuntimePublication(
  origin: string,
  runtimes: PluginRuntimeAssets,
): readonly PluginRuntimePublicationEntry[] | null {
  const entries: PluginRuntimePublicationEntry[] = [];
  for (const kind of PLUGIN_RUNTIME_KINDS) {
    const published = publish(origin, kind, runtimes[kind]);
    if (!published) return null;
    entries.push(...published);
  }
  return Object.freeze(entries.map((entry) => Object.freeze(entry)));
}

/** The digest under which a graph is published: that of its rows as compact JSON. */
export function pluginRuntimeGraphDigest(rows: readonly PluginRuntimeModule[]): string {
  // Writes the four fields in a fixed order, so the order of keys in a row has no effect, while
  // the order of rows and imports has.
  return digestOf(JSON.stringify(rows.map(({ file, digest, length, imports }) => ({ file, digest, length, imports }))));
}

function publish(
  origin: string,
  kind: PluginRuntimeKind,
  runtime: PluginRuntimeAsset,
): PluginRuntimePublicationEntry[] | null {
  if (!hasIdentity(runtime)) return null;
  const { file, digest, length, graphDigest, graphLength, assets } = runtime;
  if (graphDigest === undefined) {
    // Rows or a total without a graph digest contradict each other, so the record is refused
    // rather than read as a single module.
    if (assets !== undefined || graphLength !== undefined) return null;
    return [{ url: pluginRuntimeAssetUrl(origin, kind, digest), file, digest, length }];
  }
  if (!isPluginRuntimeDigest(graphDigest) || !isRowList(assets) || !isWholeGraph(runtime, assets)) return null;
  const entryOf = (url: string, row: AssetPin & { readonly file: string }): PluginRuntimePublicationEntry => ({
    url,
    file: `${kind}/${row.file}`,
    digest: row.digest,
    length: row.length,
  });
  // The entry is also one of the rows and so gets two addresses, by file name and by digest, for
  // the same file.
  return [
    ...assets.map((row) => entryOf(pluginRuntimeModuleUrl(origin, kind, graphDigest, row.file), row)),
    entryOf(pluginRuntimeAssetUrl(origin, kind, digest, graphDigest), runtime),
  ];
}

function hasIdentity(module: PluginRuntimeAsset | undefined): boolean {
  if (!module || !isPluginRuntimeModuleFile(module.file)) return false;
  // The identity check reports a bad digest or length by throwing, which becomes false here.
  try {
    pluginRuntimeGraphIdentity(
      { digest: module.digest, length: module.length },
      PLUGIN_CONTAINER_FRAME_LIMITS.sourceBytes,
    );
    return true;
  } catch {
    return false;
  }
}

function isRowList(rows: unknown): rows is readonly PluginRuntimeModule[] {
  // The keys must be exactly those four: a further one would escape the graph digest, which covers
  // no others.
  const isRow = (row: unknown): boolean =>
    isPlainRecord(row) && Object.keys(row).sort().join() === ROW_KEYS && Array.isArray(row['imports']);
  return Array.isArray(rows) && rows.length > 0 && rows.every(isRow);
}

function isWholeGraph(runtime: PluginRuntimeAsset, rows: readonly PluginRuntimeModule[]): boolean {
  const files = new Set(rows.map(({ file }) => file));
  const total = rows.reduce((sum, { length }) => sum + length, 0);
  // Undefined when no row has the entry's file; the comparison of digests then fails before
  // `own.length` is read.
  const own = rows.find(({ file }) => file === runtime.file);
  // Rows of 4 and 6 bytes pass with a `graphLength` of 10 or none, and fail with 11. The strict
  // `<` between neighbours refuses a repeated file as well as a wrong order.
  return (
    pluginRuntimeGraphDigest(rows) === runtime.graphDigest &&
    total <= PLUGIN_CONTAINER_FRAME_LIMITS.sourceBytes &&
    total === (runtime.graphLength ?? total) &&
    rows.every((row, index) => index === 0 || (rows[index - 1] as PluginRuntimeModule).file < row.file) &&
    rows.every((row) => hasIdentity(row) && row.imports.every((imported) => files.has(imported))) &&
    own?.digest === runtime.digest &&
    own.length === runtime.length
  );
}
