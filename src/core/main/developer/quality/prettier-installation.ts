/** Which Prettier formats a project's files: its own, else the application's. */
import path from 'node:path';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { isInsideFsPath } from '../../platform/paths/comparable-path.ts';
import {
  developerToolError,
  type InstalledTool,
  type ToolProgress,
} from '../../language-services/packages/developer-tools.ts';
import { executableFingerprint, executableIdentity } from '../debug/tools/executables.ts';
import { type DeveloperToolManager, resolvePayloadEntry } from '../debug/tools/tool-manager.ts';
import { PRETTIER_PACKAGE_JSON_LIMIT } from './limits.ts';
import { existingRealDirectory, existingRealFile, readManifest } from './project-files.ts';

/**
 * `entryIdentity` is taken when the project's package is resolved and compared again just before
 * the start, so a script replaced in between is refused. The managed kind carries its `root`
 * instead, from which the run derives the folder whose modules may load.
 */
export type PrettierResolution = { readonly version: string; readonly entryPath: string } & (
  | { readonly source: 'project-local'; readonly entryIdentity: string }
  | { readonly source: 'managed'; readonly digest: string; readonly root: string }
);

/** The versions that understand the options which they are given. */
const SUPPORTED_VERSION = /^[23]\.\d+\.\d+/;

/** Null as well for a package that a link brings in from outside the project. */
export function resolveProjectPrettier(workspaceRoot: string): PrettierResolution | null {
  const root = existingRealDirectory(workspaceRoot);
  const folder = root && existingRealDirectory(path.join(root, 'node_modules', 'prettier'));
  // `existingRealDirectory` follows links wherever they lead, so the folder has to be held against
  // the root here.
  if (!root || !folder || !isInsideFsPath(folder, root)) return null;
  const manifest = existingRealFile(path.join(folder, 'package.json'), root);
  // Without a manifest all three members are undefined, and the check of the name below turns that
  // into null.
  const { name, version, bin } = manifest === null ? {} : readManifest(manifest, PRETTIER_PACKAGE_JSON_LIMIT);
  // A package may give `bin` as a string or by command name: `'./cli.js'` and `{ prettier:
  // './cli.js' }` lead to the same entry.
  const entry = isPlainRecord(bin) ? bin['prettier'] : bin;
  if (name !== 'prettier' || typeof version !== 'string' || !SUPPORTED_VERSION.test(version)) return null;
  // The entry is held against the project's root, not the package's folder, so it may lie
  // elsewhere in the project but not outside it.
  const entryPath = typeof entry === 'string' ? existingRealFile(path.join(folder, entry), root) : null;
  const entryIdentity = entryPath && entryFingerprint(entryPath);
  return entryPath && entryIdentity ? { source: 'project-local', version, entryPath, entryIdentity } : null;
}

/** Another once the file is replaced, or reached through another link. */
export function entryFingerprint(entryPath: string): string | null {
  const identity = executableIdentity(entryPath);
  return identity && executableFingerprint(identity);
}

export async function managedPrettierResolution(
  manager: DeveloperToolManager,
  onProgress?: (progress: ToolProgress) => void,
  signal?: AbortSignal,
): Promise<PrettierResolution> {
  // This comes first because the recipe's entry is looked up under the root that `ensure` returns.
  const { root, version, digest } = await manager.ensure('prettier', onProgress, signal);
  const recipe = manager.catalog.tools.prettier?.recipe;
  // Only a recipe of this kind names a script that the run can hand to Node. Any other is thrown
  // as a catalogue error, not answered with null.
  if (recipe?.kind !== 'node-entry') {
    throw developerToolError('VORN_DEVTOOL_CATALOG_INVALID', 'prettier catalog entry is not a node-entry tool');
  }
  return { source: 'managed', root, version, digest, entryPath: resolvePayloadEntry('prettier', root, recipe.entry) };
}

/** The one among the application's own packages. */
export function shippedPrettier(appPath: string): InstalledTool | null {
  const root = path.join(appPath, 'node_modules', 'prettier');
  const { version } = readManifest(path.join(root, 'package.json'), PRETTIER_PACKAGE_JSON_LIMIT);
  // A missing or unreadable manifest reads as `{}`, so there is no version and the answer is null.
  return typeof version === 'string' ? { root, version, digest: '' } : null;
}
