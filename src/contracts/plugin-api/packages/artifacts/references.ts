/** A package is a closed set of files: the manifest names each of them, for one kind of loader. */
import { asText } from '../../contracts/own.ts';
import {
  isPluginManifestRecord,
  manifestContribution,
  manifestProperty,
  manifestRows,
  manifestValues,
} from '../manifest-reading.ts';
import { pluginDeclaredFeatureEntries, pluginDeclaredWorkerEntries } from './entries.ts';
import {
  isPackageArtifactPath,
  isPortableArtifactName,
  packageArtifactAlias,
  type PackageArtifactKind,
} from './inventory.ts';
import { pluginSidecarEntries } from './sidecar-entries.ts';

export const PLUGIN_MANIFEST_FILE = 'plugin.json';
/** Of a builtin package, which lists it among its `assets`. */
export const DECLARED_PLUGIN_STYLESHEET = 'styles.css';

/**
 * The path is still unchecked here. Role and name together form the owner, and a reference without
 * a name is owned by its role alone.
 */
type Reference = readonly [path: unknown, kind: PackageArtifactKind, role: string, name?: unknown];

/**
 * Yields every reference as the manifest has it, repeats and malformed paths included, and leaves
 * the judging to `declaredPluginArtifactKinds`. The order matters: visuals come before visual
 * scripts, because the first claim on a path is the one that later claims are compared with.
 */
function* referencesOf(manifest: unknown): Generator<Reference> {
  const field = (name: string): unknown => manifestProperty(manifest, name);
  const built = (name: string) => manifestValues(manifestProperty(field('build'), name));
  // Anything but a record counts as having no members, since `Object.entries` would throw for
  // undefined or null.
  const membersOf = (record: unknown) => Object.entries(isPluginManifestRecord(record) ? record : {});

  yield [PLUGIN_MANIFEST_FILE, 'data', 'manifest'];
  yield [field('main'), 'main-worker', 'main'];
  for (const { id, entry } of pluginDeclaredFeatureEntries(manifest)) yield [entry, 'worker-feature', 'feature', id];
  // The path serves as the name, so a worker entry that is listed twice has one owner and is no
  // conflict.
  for (const entry of pluginDeclaredWorkerEntries(manifest)) yield [entry, 'compute-worker', 'worker', entry];
  for (const { id, entry } of manifestRows(field('hostCodecs'))) yield [entry, 'host-codec', 'host-codec', id];
  for (const { id, entry } of manifestRows(field('hostDescriptors'))) {
    yield [entry, 'host-descriptor', 'host-descriptor', id];
  }
  for (const [id, path] of membersOf(field('assets'))) yield [path, 'data', 'asset', id];
  for (const [tag, path] of membersOf(manifestContribution(manifest, 'locales'))) yield [path, 'data', 'locale', tag];
  for (const { id, entry, contract } of manifestRows(manifestContribution(manifest, 'visuals'))) {
    yield [entry, 'visual-sandbox', 'visual', id];
    yield [contract, 'data', 'visual-contract', id];
  }
  for (const path of built('visualScripts')) yield [path, 'visual-sandbox', 'visual-script', path];
  for (const path of built('packageData')) yield [path, 'data', 'package-data', path];
  for (const { name, contracts } of manifestRows(manifestProperty(field('services'), 'provides'))) {
    for (const { contract } of manifestRows(contracts)) yield [contract, 'data', 'service-contract', name];
  }
  for (const sidecar of manifestRows(field('sidecars'))) {
    // All entries of one sidecar have the same owner, so several platforms may launch the same
    // file.
    for (const entry of pluginSidecarEntries(sidecar)) yield [entry, 'sidecar', 'sidecar', sidecar['id']];
  }
}

/** Throws for a reference that is no path, and for code that two owners would load. */
export function declaredPluginArtifactKinds(manifest: unknown): Map<string, PackageArtifactKind> {
  const claims = new Map<string, { kind: PackageArtifactKind; role: string; owner: string }>();
  for (const [path, kind, role, name] of referencesOf(manifest)) {
    const owner = name === undefined ? role : `${role}:${asText(name)}`;
    if (!isPackageArtifactPath(path)) throw new Error(`invalid artifact reference: ${owner}: ${asText(path)}`);
    // A path that is new is compared with its own claim, which has the same kind and owner and so
    // passes.
    const first = claims.get(path) ?? { kind, role, owner };
    // A visual's entry may be listed among the visual scripts too.
    const mayShare = kind === 'data' || first.owner === owner || (kind === 'visual-sandbox' && first.role !== role);
    // If visual "a" claims "v.js" and `visualScripts` lists it too, the roles differ and both may
    // stand. If visual "b" claims it as well, the role is the same but the owner isn't, so this
    // throws. Data may have many owners, yet a file can't be both data and code.
    if (first.kind !== kind || !mayShare) throw new Error(`conflicting artifact loaders: ${path}`);
    // Keeps the first claim, not the latest, so that a shared path stays bound to its first owner
    // and role.
    claims.set(path, first);
  }
  return new Map(Array.from(claims, ([path, { kind }]) => [path, kind]));
}

/** The kind of each of a package's files. Throws unless they are exactly the files that the manifest names. */
export function projectPluginArtifactKinds(
  manifest: unknown,
  files: Iterable<string>,
): Map<string, PackageArtifactKind> {
  // Faults in the manifest's own references throw here, before any file is looked at.
  const declared = declaredPluginArtifactKinds(manifest);
  const aliases = new Set<string>();
  const kinds = new Map<string, PackageArtifactKind>();
  for (const name of files) {
    const alias = packageArtifactAlias(name);
    // "Readme.md" and "README.md" have one alias, so the second of them throws, as does a name
    // that `files` gives twice.
    if (aliases.has(alias) || !isPortableArtifactName(name)) throw new Error(`invalid or aliased artifact: ${name}`);
    aliases.add(alias);
    // The lookup takes the exact name, not the alias: a manifest that says "Main.js" doesn't cover
    // a file "main.js".
    const kind = declared.get(name);
    if (!kind) throw new Error(`unreferenced production artifact: ${name}`);
    kinds.set(name, kind);
  }
  // The loop proved that each file is declared; this proves the reverse. `plugin.json` is always
  // declared, so a package without it fails here.
  for (const path of declared.keys()) if (!kinds.has(path)) throw new Error(`missing declared artifact: ${path}`);
  return kinds;
}
