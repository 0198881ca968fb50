/*
 * Resolves the paths a plugin declares into real directories and derives from them the roots for
 * one read or write. pluginAccessOf turns a declaration into a PluginAccess, pluginRoots combines
 * that with grants and workspace folders for a mode, and throughHomeAliases uses its homeAliases
 * to redirect a target. Nothing is kept between calls, so a place that moves shows up only when
 * the declaration is resolved again.
 */
import path from 'node:path';

import { isInsideFsPath } from '../../platform/paths/comparable-path.ts';
import { observedRealPathOrParent, realPathOrParent } from '../../platform/paths/real-path.ts';
import type {
  FileAccessMode,
  HomeAlias,
  PluginAccess,
  PluginGrants,
  PluginPathDeclaration,
} from './access-contract.ts';

/** Longer than any sensible place below the home directory. */
const MAX_DECLARED_PATH_LENGTH = 120;

/** Turns a plugin's declaration into the canonical places that it stands for now. */
export function pluginAccessOf(declaration: PluginPathDeclaration, home: string, userData: string): PluginAccess {
  const { id, dataDirectory, homeLocation, readPaths, writePaths } = declaration;
  const homeAliases: HomeAlias[] = [];
  // Also fills homeAliases as a side effect. An entry that fails the check, or for which
  // homeLocation returns undefined, yields no root instead of an error.
  const located = (entries: readonly string[]): string[] =>
    entries.filter(isDeclaredHomePath).flatMap((entry) => {
      const from = path.join(home, ...entry.split('/'));
      const to = homeLocation === undefined ? from : homeLocation(entry);
      if (to === undefined) return [];
      if (path.resolve(to) !== from) homeAliases.push({ from, to: path.resolve(to) });
      return [observedRealPathOrParent(to)];
    });
  const privateRoot = realPathOrParent(dataDirectory ?? path.join(userData, 'plugin-data', id));
  // Properties are evaluated in order, so both located calls have filled homeAliases before
  // toSorted copies it. Longest `from` first lets a nested place win over its parent in
  // throughHomeAliases.
  return {
    read: located(readPaths),
    write: [privateRoot, ...located(writePaths)],
    workspaceAccess: declaration.workspaceAccess,
    fileScopes: declaration.fileScopes,
    privateRoot,
    homeAliases: homeAliases.toSorted((left, right) => right.from.length - left.from.length),
  };
}

/** The roots in which a plugin may read or write. */
export function pluginRoots(
  mode: FileAccessMode,
  access: PluginAccess,
  grants: PluginGrants | undefined,
  workspaceRoots: readonly string[],
): readonly string[] {
  const { fileScopes, privateRoot } = access;
  const writable = [...(grants?.write ?? [])];
  const readable = mode === 'read' ? [...(grants?.read ?? [])] : [];
  // Once fileScopes is set, workspaceAccess and the declared paths have no effect, and an empty
  // list gives no roots.
  if (fileScopes === undefined) {
    return [
      ...(access.workspaceAccess ? workspaceRoots : []),
      ...writable,
      ...access.write,
      ...readable,
      ...(mode === 'read' ? access.read : []),
    ];
  }
  return [
    ...(fileScopes.includes('workspace') ? workspaceRoots : []),
    ...(fileScopes.includes('picked') ? [...writable, ...readable] : []),
    ...(fileScopes.includes('private') ? [privateRoot] : []),
  ];
}

/** Leads a path below a declared home place to where that place really lies for the project. */
export function throughHomeAliases(target: string, aliases: readonly HomeAlias[]): string {
  const alias = aliases.find(({ from }) => isInsideFsPath(target, from));
  return alias === undefined ? target : path.join(alias.to, path.relative(alias.from, target));
}

function isDeclaredHomePath(entry: string): boolean {
  if (entry.length > MAX_DECLARED_PATH_LENGTH || /[\0\\]|^[a-z]:/i.test(entry)) return false;
  // Splitting "", "/a", "a//b" or "a/" leaves an empty segment, so all of them are refused.
  return entry.split('/').every((segment) => segment !== '' && segment !== '.' && segment !== '..');
}
