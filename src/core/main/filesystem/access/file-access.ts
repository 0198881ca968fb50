import { homedir, tmpdir } from 'node:os';
import path from 'node:path';

import { t } from '#contracts/shared/i18n/translation.ts';

import { comparableFsPath, isInsideFsPath, isSameFsPath } from '../../platform/paths/comparable-path.ts';
import { realPathOrParent, rootRealPathOrParent } from '../../platform/paths/real-path.ts';
import type { WorkspaceContext } from './workspace-frame.ts';
import { fileError } from '../file-errors.ts';
import { preparePrivateDirectory } from '../private-directory.ts';
import type { FileAccessMode, PluginFileCapability, PluginPathDeclaration } from './access-contract.ts';
import { pluginAccessOf, pluginRoots, throughHomeAliases } from './plugin-access.ts';
import { FileAccessWorkspaceState, type WindowAccess } from './window-state.ts';

export interface FileAccessOptions {
  readonly userData: string;
  readonly homeDir?: string;
  readonly tempDir?: string;
  /** The application's own directory. */
  readonly appPath?: string;
}

/**
 * The one authority on which paths a window, or a plugin acting through it, may read or write. Ask it first, then work
 * on the canonical path that it answers and never on the spelling that came in.
 */
export class FileAccess {
  readonly #home: string;
  readonly #userData: string;
  readonly #fixedRoots: readonly string[];
  readonly #readableFixedRoots: readonly string[];
  readonly #grants = new Set<string>();
  readonly #picked = new Set<string>();
  readonly #readableRoots = new Set<string>();
  readonly #openableFolders = new Set<string>();
  readonly #windows = new FileAccessWorkspaceState();
  #applyPolicy: (() => void) | null = null;

  constructor({ userData, homeDir = homedir(), tempDir = tmpdir(), appPath }: FileAccessOptions) {
    this.#home = path.resolve(homeDir);
    this.#userData = realPathOrParent(userData);
    this.#fixedRoots = [this.#userData, ...ownTemporaryDirectory(tempDir)];
    this.#readableFixedRoots = [...(appPath === undefined ? [] : [appPath]), tempDir].map(realPathOrParent);
  }

  /** Binds the rights to the windows' projects; `applyPolicy` calls {@link setPluginPaths} for the asking window. */
  useWorkspaceContext(context: WorkspaceContext, applyPolicy: () => void): void {
    this.#windows.bind(context);
    this.#applyPolicy = applyPolicy;
  }

  /** Lets the window, or a plugin in it, use a path that a person picked. */
  grant(target: string, pluginId?: string, mode: FileAccessMode = 'write'): void {
    if (target === '') return;
    const canonical = realPathOrParent(target);
    if (pluginId === undefined) {
      (mode === 'write' ? this.#grants : this.#readableRoots).add(canonical);
      return;
    }
    const { pluginGrants } = this.#accessOf(pluginId);
    const grants = pluginGrants.get(pluginId) ?? { read: new Set<string>(), write: new Set<string>() };
    grants[mode].add(canonical);
    pluginGrants.set(pluginId, grants);
  }

  /** Lets the window use a file that a person chose by name, now and whenever its session comes back. */
  pick(file: string): void {
    this.grant(file);
    this.#picked.add(realPathOrParent(file));
  }

  isPicked(file: string): boolean {
    return this.#picked.size > 0 && this.#picked.has(realPathOrParent(file));
  }

  /** Lets a folder, and any below it, become a workspace root: one that a person chose now or in an earlier session. */
  allowFolder(folder: string): void {
    if (folder !== '') this.#openableFolders.add(realPathOrParent(folder));
  }

  mayOpenFolder(target: string): boolean {
    if (target === '') return false;
    const canonical = realPathOrParent(target);
    return isWithin(canonical, [...this.#openableFolders]);
  }

  setWorkspaceRoots(folders: readonly string[]): void {
    this.#windows.current().workspaceRoots = folders.map(realPathOrParent);
  }

  /** Those of the asking window, canonical. */
  workspaceRoots(): readonly string[] {
    return this.#windows.current().workspaceRoots;
  }

  /** The canonical workspace root that a path names, or null. */
  workspaceRoot(target: string): string | null {
    const canonical = realPathOrParent(target);
    return this.#windows.current().workspaceRoots.find((root) => isSameFsPath(root, canonical)) ?? null;
  }

  /** The innermost workspace root that holds a path, or null. */
  workspaceRootForPath(target: string): string | null {
    const canonical = realPathOrParent(target);
    const holding = this.#windows.current().workspaceRoots.filter((root) => isInsideFsPath(canonical, root));
    return holding.toSorted((left, right) => right.length - left.length)[0] ?? null;
  }

  /** Replaces what all plugins may reach in the asking window's project. */
  setPluginPaths(declarations: readonly PluginPathDeclaration[]): void {
    this.#windows.applied();
    const { perPlugin, pluginGrants } = this.#windows.current();
    perPlugin.clear();
    for (const declaration of declarations) {
      perPlugin.set(declaration.id, pluginAccessOf(declaration, this.#home, this.#userData));
    }
    for (const pluginId of pluginGrants.keys()) if (!perPlugin.has(pluginId)) pluginGrants.delete(pluginId);
  }

  /** Makes every window ask for the plugins' declarations again. */
  invalidatePolicy(): void {
    this.#windows.invalidatePolicy();
  }

  allowedRoots(mode: FileAccessMode, pluginId?: string): readonly string[] {
    const access = this.#accessOf(pluginId);
    if (pluginId !== undefined) {
      const plugin = access.perPlugin.get(pluginId);
      if (plugin === undefined) return [];
      return pluginRoots(mode, plugin, access.pluginGrants.get(pluginId), access.workspaceRoots);
    }
    const writable = [...access.workspaceRoots, ...this.#grants, ...this.#fixedRoots];
    return mode === 'write' ? writable : [...writable, ...this.#readableFixedRoots, ...this.#readableRoots];
  }

  /** The absolute path that a plugin means when it spells a place below the home directory. */
  pluginPath(target: string, pluginId?: string): string {
    const absolute = path.resolve(target);
    if (pluginId === undefined) return absolute;
    return throughHomeAliases(absolute, this.#accessOf(pluginId).perPlugin.get(pluginId)?.homeAliases ?? []);
  }

  /** The canonical path to work on, links followed; throws when the caller may not use it. */
  assert(target: string, mode: FileAccessMode = 'write', pluginId?: string): string {
    const canonical = realPathOrParent(this.pluginPath(target, pluginId));
    if (!isWithin(canonical, this.allowedRoots(mode, pluginId))) throw notAllowed(target);
    return canonical;
  }

  /** As {@link assert}, for creating, renaming and removing: a link at the end stands for itself. */
  assertEntry(target: string, mode: FileAccessMode = 'write', pluginId?: string): string {
    if (target === '') throw notAllowed(target);
    const written = this.pluginPath(target, pluginId);
    const entry = path.join(realPathOrParent(path.dirname(written)), path.basename(written));
    if (!isWithin(entry, this.allowedRoots(mode, pluginId))) throw notAllowed(target);
    return entry;
  }

  assertAll(targets: readonly string[], mode: FileAccessMode, pluginId?: string): string[] {
    return targets.map((target) => this.assert(target, mode, pluginId));
  }

  allows(target: string, mode: FileAccessMode, pluginId?: string): boolean {
    const canonical = realPathOrParent(this.pluginPath(target, pluginId));
    return isWithin(canonical, this.allowedRoots(mode, pluginId));
  }

  /** {@link allows} for many canonical paths within one turn. */
  allowing(mode: FileAccessMode, pluginId?: string): (canonical: string) => boolean {
    const roots = this.allowedRoots(mode, pluginId);
    return (canonical) => isWithin(canonical, roots);
  }

  /** Both canonical paths, provided that the target lies inside the root. */
  resolveWithin(
    target: string,
    root: string,
    mode: FileAccessMode = 'read',
    pluginId?: string,
  ): { canonicalRoot: string; canonicalPath: string } {
    const canonicalRoot = this.assert(root, mode, pluginId);
    const canonicalPath = this.assert(target, mode, pluginId);
    if (!isInsideFsPath(canonicalPath, canonicalRoot)) throw notAllowed(target);
    return { canonicalRoot, canonicalPath };
  }

  /** The capability on which a plugin's open file depends: once that is taken away, the file must close. */
  fileCapabilityFor(target: string, pluginId: string): PluginFileCapability | null {
    const access = this.#accessOf(pluginId);
    const plugin = access.perPlugin.get(pluginId);
    if (plugin === undefined || !this.allows(target, 'read', pluginId)) return null;
    const { fileScopes, privateRoot } = plugin;
    if (fileScopes === undefined) return 'files';
    const canonical = realPathOrParent(this.pluginPath(target, pluginId));
    const liesIn = (root: string): boolean => isInsideFsPath(canonical, rootRealPathOrParent(root));
    if (fileScopes.includes('private') && liesIn(privateRoot)) return 'files-private';
    if (fileScopes.includes('workspace') && access.workspaceRoots.some(liesIn)) return 'files-workspace';
    return fileScopes.includes('picked') ? 'files-picked' : null;
  }

  #accessOf(pluginId: string | undefined): WindowAccess {
    const access = this.#windows.current();
    if (pluginId === undefined || this.#applyPolicy === null || !this.#windows.needsPolicy(access)) return access;
    access.preparing = true;
    try {
      this.#applyPolicy();
    } finally {
      access.preparing = false;
    }
    return access;
  }
}

function isWithin(canonical: string, roots: readonly string[]): boolean {
  const target = comparableFsPath(canonical);
  return roots.some((root) => isInsideFsPath(target, root));
}

function notAllowed(target: string): Error {
  return fileError('EACCES', t('ipcErrors.pathNotAllowed', { path: target === '' ? '' : path.resolve(target) }));
}

/** Everybody can write into the shared temporary directory, so our part of it counts only while it is ours. */
function ownTemporaryDirectory(tempDir: string): readonly string[] {
  try {
    return [realPathOrParent(preparePrivateDirectory(path.join(tempDir, 'vorn')))];
  } catch (error) {
    console.warn(`[file-access] the temporary directory is not used: ${String(error)}`);
    return [];
  }
}
