/*
 * Lists the scripts of a root package.json and of its workspace packages. discoverPackages reads
 * the root manifest, expands its workspace patterns into directories and reads the manifest in
 * each of them. A known problem at any depth is thrown as a DiscoveryRefusal, which
 * discoverNpmScripts turns into an 'invalid' listing, so one bad manifest voids the whole result.
 * Counts and lengths are checked along the way, and going over a limit refuses the listing instead
 * of shortening it; just the script previews are cut.
 */
import type { Dirent } from 'node:fs';
import { opendir } from 'node:fs/promises';
import path from 'node:path';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { isBoundedName } from '#contracts/shared/developer/launch-rules.ts';
import {
  MAX_NPM_GLOB_DIRECTORY_ENTRIES,
  MAX_NPM_MANIFEST_BYTES,
  MAX_NPM_PACKAGE_NAME_CHARS,
  MAX_NPM_PACKAGES,
  MAX_NPM_SCRIPT_NAME_CHARS,
  MAX_NPM_SCRIPT_PREVIEW_CHARS,
  MAX_NPM_SCRIPTS_PER_PACKAGE,
  MAX_NPM_WORKSPACE_PATTERNS,
  RUN_WORKFLOW_CONTRACT_VERSION,
} from '#contracts/shared/developer/run-limits.ts';
import type { NpmDiscoveryFault, NpmPackageDescriptor, NpmScriptsListing } from '#contracts/shared/developer/runs.ts';
import { isWorkspaceRelativePath } from '#contracts/shared/developer/workspace-relative-path.ts';
import { isNotFound } from '../../filesystem/file-errors.ts';
import { comparableFsPath } from '../../platform/paths/comparable-path.ts';
import { type AuthorizeInProject, digestOf, readProjectFile } from './project-file.ts';
import { parseProjectJson } from './targets/project-fs.ts';

/**
 * Carries the reason code up through the nested calls. Errors of another class are not turned into
 * a listing.
 */
export class DiscoveryRefusal extends Error {
  readonly reason: NpmDiscoveryFault;

  constructor(reason: NpmDiscoveryFault) {
    super(`The package scripts can't be listed: ${reason}`);
    this.reason = reason;
  }
}

export interface ManifestFacts {
  /**
   * Null when the manifest declares none. descriptorOf then makes up a name for display, which
   * takes no part in the duplicate check.
   */
  readonly name: string | null;
  readonly scripts: ReadonlyMap<string, string>;
  readonly workspaces: readonly string[];
  readonly digest: string;
  /**
   * The path that the read answered with. Its folder shows whether two directories lead to the
   * same package.
   */
  readonly canonicalPath: string;
}

export interface NpmDiscoveryOptions {
  readonly workspaceRoot: string;
  readonly workspaceId: string;
  readonly generation: number;
  readonly authorize: AuthorizeInProject;
}

/** The scripts of a root's package and of its workspace packages: all of them, or a reason. Runs nothing. */
export async function discoverNpmScripts(options: NpmDiscoveryOptions): Promise<NpmScriptsListing> {
  const { workspaceId, generation } = options;
  try {
    const packages = await discoverPackages(options);
    // Absent refers to the root manifest alone; a workspace folder without one is skipped.
    if (!packages) return { kind: 'absent' };
    return {
      kind: 'ok',
      snapshot: { contractVersion: RUN_WORKFLOW_CONTRACT_VERSION, workspaceId, generation, packages },
    };
  } catch (error) {
    if (error instanceof DiscoveryRefusal) return { kind: 'invalid', reason: error.reason };
    throw error;
  }
}

async function discoverPackages(options: NpmDiscoveryOptions): Promise<NpmPackageDescriptor[] | null> {
  const { workspaceRoot, workspaceId, authorize } = options;
  const manifestIn = (directory: string) =>
    readManifest(path.join(workspaceRoot, directory, 'package.json'), authorize);
  const root = await manifestIn('');
  if (!root) return null;
  const directories = new Set<string>();
  for (const pattern of root.workspaces) {
    for (const directory of await expandPattern(workspaceRoot, pattern, authorize)) directories.add(directory);
  }
  const packages: NpmPackageDescriptor[] = [];
  const [places, names] = [new Set<string>(), new Set<string | null>()];
  const add = (directory: string, facts: ManifestFacts): void => {
    const place = comparableFsPath(path.dirname(facts.canonicalPath));
    // Places are compared by canonical path, so a second route to a package is found even under
    // another directory name. Null is not put into `names`, so several packages may go unnamed.
    if (places.has(place) || names.has(facts.name)) throw new DiscoveryRefusal('duplicate');
    places.add(place);
    if (facts.name !== null) names.add(facts.name);
    packages.push(descriptorOf(workspaceId, directory, facts));
  };
  add('', root);
  for (const directory of directories) {
    // The root package counts too. The check comes before the read, so once the list is full one
    // more directory refuses, even if it holds no manifest.
    if (packages.length >= MAX_NPM_PACKAGES) throw new DiscoveryRefusal('limits');
    const facts = await manifestIn(directory);
    if (facts) add(directory, facts);
  }
  return packages;
}

/** Null where there is none; throws a `DiscoveryRefusal` for one that can't be used. */
export async function readManifest(absolutePath: string, authorize: AuthorizeInProject): Promise<ManifestFacts | null> {
  const file = await readProjectFile(absolutePath, authorize, MAX_NPM_MANIFEST_BYTES);
  if (file.kind === 'absent') return null;
  if (file.kind === 'invalid') throw new DiscoveryRefusal(file.reason);
  const manifest = parseProjectJson(file.text);
  if (!isPlainRecord(manifest)) throw new DiscoveryRefusal('malformed');
  const scripts = scriptsOf(manifest['scripts']);
  const workspaces = patternsOf(manifest['workspaces']);
  const { name } = manifest;
  // A missing name is accepted, but one that breaks the bounds refuses the listing.
  if (name !== undefined && !isBoundedName(name, MAX_NPM_PACKAGE_NAME_CHARS)) throw new DiscoveryRefusal('limits');
  return { name: name ?? null, scripts, workspaces, digest: file.digest, canonicalPath: file.path };
}

/**
 * The default covers a manifest without scripts, which gives an empty map.
 */
function scriptsOf(declared: unknown = {}): Map<string, string> {
  if (!isPlainRecord(declared)) throw new DiscoveryRefusal('malformed');
  if (Object.keys(declared).length > MAX_NPM_SCRIPTS_PER_PACKAGE) throw new DiscoveryRefusal('limits');
  const scripts = new Map<string, string>();
  for (const [name, body] of Object.entries(declared)) {
    if (typeof body !== 'string') throw new DiscoveryRefusal('malformed');
    if (!isBoundedName(name, MAX_NPM_SCRIPT_NAME_CHARS)) throw new DiscoveryRefusal('limits');
    scripts.set(name, body);
  }
  return scripts;
}

function patternsOf(declared: unknown): string[] {
  // Takes both forms, a plain list and an object with a `packages` list. Any other value, such as
  // a string, counts as no workspaces.
  const patterns = isPlainRecord(declared) ? (declared['packages'] ?? []) : Array.isArray(declared) ? declared : [];
  if (!Array.isArray(patterns)) throw new DiscoveryRefusal('malformed');
  if (patterns.length > MAX_NPM_WORKSPACE_PATTERNS) throw new DiscoveryRefusal('limits');
  if (!patterns.every((each) => typeof each === 'string' && each !== '')) throw new DiscoveryRefusal('malformed');
  return patterns as string[];
}

/** The directories that a workspace pattern names: itself, or with "/*" at its end those directly inside it. */
export async function expandPattern(
  workspaceRoot: string,
  written: string,
  authorize: AuthorizeInProject,
): Promise<string[]> {
  const pattern = written.replaceAll('\\', '/').replace(/(?<!\/)\/+$/, '');
  const fixed = pattern.replace(/\/\*$/, '');
  if (/[*?[\]{}]/.test(fixed)) throw new DiscoveryRefusal('unsupported-pattern');
  if (!isWorkspaceRelativePath(fixed)) throw new DiscoveryRefusal('traversal');
  // Nothing was cut off, so the pattern names one directory. Whether it exists shows later, when
  // its manifest is read.
  if (fixed === pattern) return [fixed];
  const entries: Dirent[] = [];
  try {
    for await (const entry of await opendir(authorize(path.join(workspaceRoot, fixed)))) {
      // push returns the new length, so reading stops one entry past the limit. That extra entry
      // tells a folder over the limit from one that is exactly full.
      if (entries.push(entry) > MAX_NPM_GLOB_DIRECTORY_ENTRIES) break;
    }
  } catch (error) {
    // A folder that doesn't exist simply has no packages. Other failures, including a throw from
    // authorize, are reported as unauthorized.
    if (!isNotFound(error)) throw new DiscoveryRefusal('unauthorized');
  }
  if (entries.length > MAX_NPM_GLOB_DIRECTORY_ENTRIES) throw new DiscoveryRefusal('limits');
  // A directory entry for a symbolic link is not a directory here, so linked folders are left out
  // along with hidden ones.
  const packages = entries.filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'));
  // Sorted because the file system promises no order, and the order of the packages follows from
  // this one.
  return packages.map(({ name }) => `${fixed}/${name}`).toSorted();
}

/**
 * The id is a digest of workspace and directory, so it stays the same when the manifest changes.
 * An unnamed package in 'packages/api' is shown as 'api'.
 */
export function descriptorOf(workspaceId: string, directory: string, facts: ManifestFacts): NpmPackageDescriptor {
  return {
    packageId: digestOf(JSON.stringify([workspaceId, directory])),
    name: facts.name ?? (directory === '' ? 'root' : path.posix.basename(directory)),
    directory,
    scripts: Array.from(facts.scripts, ([name, body]) => ({ name, commandPreview: previewOf(body) })),
    digest: facts.digest,
  };
}

function previewOf(body: string): string {
  // Line breaks, tabs and control characters shrink to single spaces, which keeps the preview on
  // one line.
  const line = body.replace(/[\s\p{Cc}]+/gu, ' ').trim();
  if (line.length <= MAX_NPM_SCRIPT_PREVIEW_CHARS) return line;
  // One place is kept for the ellipsis, so the result has exactly the maximum length. The cut may
  // split a surrogate pair, and toWellFormed replaces the lone half.
  return `${line.slice(0, MAX_NPM_SCRIPT_PREVIEW_CHARS - 1).toWellFormed()}…`;
}
