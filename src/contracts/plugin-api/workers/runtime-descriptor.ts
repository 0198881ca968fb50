import { hasOnlyDataMembers, isRecord } from './argument-primitives/primitives.ts';
import { listOf, shape, wholeNumber, type Members, type Shaped, type Test } from './argument-primitives/shapes.ts';
import { isPluginRuntimeDigest, isPluginRuntimeModuleFile } from './runtime-graph.ts';

export interface PluginRuntimeModule {
  readonly file: string;
  readonly digest: string;
  readonly length: number;
  /** Files of the same graph. */
  readonly imports: readonly string[];
}

/** One runtime of a container: its entry module, and the graph of modules that it heads. */
export interface PluginRuntimeAssetDescriptor {
  readonly file: string;
  readonly digest: string;
  readonly length: number;
  readonly graphDigest: string;
  readonly graphLength: number;
  /** Every module, the entry too, sorted by file. */
  readonly assets: readonly PluginRuntimeModule[];
}

/** A record as a literal or JSON makes it, with exactly these members and none of them computed. */
function exact<const M extends Members>(members: M): Test<Shaped<M>> {
  const hasMembers = shape(members);
  return (value): value is Shaped<M> =>
    isRecord(value) && Object.getPrototypeOf(value) !== null && hasOnlyDataMembers(value) && hasMembers(value);
}

const MAX_MODULES = 1024;
const module = { file: isPluginRuntimeModuleFile, digest: isPluginRuntimeDigest, length: wholeNumber(1) };
const isImports = listOf(isPluginRuntimeModuleFile, 0, MAX_MODULES);
const isCatalogue = listOf(exact({ ...module, imports: isImports }), 0, MAX_MODULES);

const isIdentity = exact({
  ...module,
  graphDigest: isPluginRuntimeDigest,
  graphLength: wholeNumber(1),
  entryImports: isImports,
});
const isCatalogues = exact({ realm: isCatalogue, shared: isCatalogue, presentation: isCatalogue });

/** Refuses a graph that isn't whole. It proves no digest: whoever publishes the runtime computes those again. */
export function assemblePluginRuntimeAssetDescriptor(
  identity: unknown,
  catalogues: unknown,
): PluginRuntimeAssetDescriptor {
  if (!isIdentity(identity) || !isCatalogues(catalogues)) refuse();
  const { file, digest, length, graphDigest, graphLength, entryImports } = identity;
  const assets = [{ file, digest, length, imports: entryImports }, ...Object.values(catalogues).flat()]
    .map((row) =>
      Object.freeze({
        file: row.file,
        digest: row.digest,
        length: row.length,
        imports: Object.freeze([...row.imports]),
      }),
    )
    .sort((left, right) => (left.file < right.file ? -1 : 1));
  const files = new Set(assets.map((row) => row.file));
  const isWhole =
    files.size === assets.length &&
    assets.every(({ imports }) => imports.every((imported) => files.has(imported))) &&
    assets.reduce((total, row) => total + row.length, 0) === graphLength;
  if (!isWhole) refuse();
  return Object.freeze({ file, digest, length, graphDigest, graphLength, assets: Object.freeze(assets) });
}

function refuse(): never {
  throw new Error('plugin_runtime_descriptor_invalid');
}
