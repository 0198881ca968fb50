/*
 * Tries the path rights on folders and links that exist on disk, since they are judged by
 * canonical paths. Each test starts with a new `FileAccess` whose only workspace root is
 * `project`, while `other` mostly stands for a place outside. Windows come first, then plugins,
 * then the switch between projects; the last test runs the question about external files alone, on
 * ports made up for it.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';

import { beforeEach, describe, expect, it, vi } from 'vitest';

import type { WorkspaceFrame } from './workspace-frame.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import type { PluginPathDeclaration } from './access-contract.ts';
import { type ExternalFileChoice, ExternalFileAccess } from './external-file.ts';
import { FileAccess } from './file-access.ts';

let folder: string;
let access: FileAccess;
/**
 * The project that the workspace context reports; a test switches projects by assigning it.
 */
let frame: WorkspaceFrame | null;

const at = (...names: string[]): string => path.join(folder, ...names);

beforeEach(() => {
  folder = temporaryFolder();
  for (const name of ['home/notes', 'data', 'temp', 'app', 'project', 'other'])
    mkdirSync(at(name), { recursive: true });
  access = new FileAccess({ userData: at('data'), homeDir: at('home'), tempDir: at('temp'), appPath: at('app') });
  frame = null;
  access.setWorkspaceRoots([at('project')]);
});

function plugin(declaration: Partial<PluginPathDeclaration> = {}): PluginPathDeclaration {
  return { id: 'tool', readPaths: [], writePaths: [], workspaceAccess: false, ...declaration };
}

it('lets a window use its roots, grants and the application’s places, and nothing else', () => {
  // Without a mode a grant is for writing, and what a window may write it may also read.
  access.grant(at('other', 'picked.txt'));
  const rights = (target: string): string =>
    (['read', 'write'] as const).map((mode) => (access.allows(target, mode) ? mode : '-')).join(' ');
  expect(rights(at('project', 'new', 'file'))).toBe('read write');
  expect(rights(at('data', 'settings.json'))).toBe('read write');
  expect(rights(at('temp', 'vorn', 'x'))).toBe('read write');
  expect(rights(at('other', 'picked.txt'))).toBe('read write');
  // The application's directory and the shared temporary directory are only readable; `temp/vorn`
  // above is the writable exception.
  expect(rights(at('app', 'page.html'))).toBe('read -');
  expect(rights(at('temp', 'x'))).toBe('read -');
  expect(rights(at('other', 'x'))).toBe('- -');
  // Shares its first letters with `project` but is a sibling: roots are compared by whole path
  // segments.
  expect(rights(at('projects'))).toBe('- -');
  // The `..` is resolved before the check, and the error names the resolved path.
  expect(() => access.assert(at('project', '..', 'other'))).toThrow(at('other'));
  // An empty path would otherwise resolve to the current directory.
  expect(() => access.assertEntry('')).toThrow();
});

it('follows links for use but takes them as themselves for removal', () => {
  writeFileSync(at('other', 'secret'), '');
  symlinkSync(at('other', 'secret'), at('project', 'link'));
  // The link lies in the project, but its canonical path is `other/secret`, outside every root.
  expect(() => access.assert(at('project', 'link'), 'read')).toThrow();
  // Only the parent is resolved and the last name is kept, so removal hits the link and not its
  // target.
  expect(access.assertEntry(at('project', 'link'))).toBe(at('project', 'link'));
  symlinkSync(at('other'), at('project', 'folder'));
  // A link in the middle of a path is still followed: the parent becomes `other`, which is not
  // allowed.
  expect(() => access.assertEntry(at('project', 'folder', 'secret'))).toThrow();
  // Both paths are allowed by themselves; the call fails because the first does not lie inside the
  // second.
  expect(() => access.resolveWithin(at('data', 'x'), at('project'))).toThrow();
});

it('does not trust a temporary directory that somebody planted', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  mkdirSync(at('planted'));
  // If the link's target were accepted as the application's own temporary directory, all of
  // `other` would become writable.
  symlinkSync(at('other'), at('planted', 'vorn'));
  const careful = new FileAccess({ userData: at('data'), tempDir: at('planted') });
  expect(careful.allows(at('other', 'x'), 'write')).toBe(false);
});

it('opens allowed folders and what lies below them', () => {
  access.allowFolder(at('project'));
  // The sibling `projects` and the empty path must both be refused.
  const openable = [at('project'), at('project', 'sub'), at('projects'), ''].map((target) =>
    access.mayOpenFolder(target),
  );
  expect(openable).toEqual([true, true, false, false]);
});

describe('a plugin', () => {
  const allows = (target: string, mode: 'read' | 'write'): boolean => access.allows(target, mode, 'tool');

  it('reaches what its manifest declares', () => {
    // `../other` and `/etc` do not stay below the home directory, so declaring them gives nothing.
    access.setPluginPaths([plugin({ readPaths: ['notes', '../other', '/etc', 'a//b'], writePaths: ['out'] })]);
    expect(allows(at('home', 'notes', 'x'), 'read')).toBe(true);
    expect(allows(at('home', 'notes', 'x'), 'write')).toBe(false);
    expect(allows(at('home', 'out', 'x'), 'write')).toBe(true);
    // The private data directory is writable without being declared.
    expect(allows(at('data', 'plugin-data', 'tool', 'x'), 'write')).toBe(true);
    for (const target of [at('other'), '/etc', at('project'), at('data', 'settings.json')]) {
      expect(allows(target, 'read')).toBe(false);
    }
    // A plugin that was never declared has no roots at all.
    expect(access.allows(at('home', 'notes'), 'read', 'unknown')).toBe(false);
  });

  it('reaches by capability only what that names, and says by which one', () => {
    // Once scopes are given, declared paths no longer count: `notes` stays unreadable below.
    access.setPluginPaths([plugin({ fileScopes: ['picked'], readPaths: ['notes'] })]);
    access.grant(at('other', 'in'), 'tool', 'read');
    access.grant(at('other', 'out'), 'tool');
    expect([allows(at('other', 'in'), 'read'), allows(at('other', 'in'), 'write')]).toEqual([true, false]);
    expect([allows(at('other', 'out'), 'write'), allows(at('home', 'notes'), 'read')]).toEqual([true, false]);
    expect(access.fileCapabilityFor(at('other', 'in'), 'tool')).toBe('files-picked');
    // The data directory lies inside the project, so both scopes match; the private one is tested
    // first and wins.
    const dataDirectory = at('project', '.tool');
    access.setPluginPaths([plugin({ fileScopes: ['private', 'workspace'], dataDirectory })]);
    expect(access.fileCapabilityFor(at('project', '.tool', 'x'), 'tool')).toBe('files-private');
    expect(access.fileCapabilityFor(at('project', 'x'), 'tool')).toBe('files-workspace');
    // The grant outlives the new declaration because the plugin's id is still there, but without
    // the `picked` scope it gives nothing.
    expect(access.fileCapabilityFor(at('other', 'in'), 'tool')).toBeNull();
  });

  it('is led from a home path to its place in the project', () => {
    const homeLocation = (entry: string): string => at('project', entry);
    access.setPluginPaths([plugin({ writePaths: ['notes'], homeLocation })]);
    // The plugin spells a home path and gets the place in the project to work on: `home/notes/x`
    // becomes `project/notes/x`.
    expect(access.assert(at('home', 'notes', 'x'), 'write', 'tool')).toBe(at('project', 'notes', 'x'));
    // Without a plugin id no alias applies, and the home directory is no root of the window.
    expect(() => access.assert(at('home', 'notes', 'x'))).toThrow();
  });
});

it('keeps the rights of windows and of their projects apart', () => {
  // Runs when a plugin's rights are first needed for a frame; the mock counts how often that
  // happens.
  const policy = vi.fn(() => access.setPluginPaths([plugin({ fileScopes: ['picked'] })]));
  access.useWorkspaceContext({ current: () => frame, select: () => {}, assertCurrent: () => {} }, policy);
  const first: WorkspaceFrame = { folder: at('project'), lifetime: {}, generation: {} };
  const second: WorkspaceFrame = { folder: at('other'), lifetime: {}, generation: {} };
  frame = first;
  // Asking for the plugin's access applies the policy first, and only then is the grant stored
  // among its rights.
  access.grant(at('home', 'notes'), 'tool');
  expect(access.allows(at('home', 'notes'), 'write', 'tool')).toBe(true);
  expect([access.allows(at('project'), 'read'), access.allows(at('other'), 'read')]).toEqual([true, false]);
  // Another project has its own plugin grants and its own root, so nothing carries over from the
  // first.
  frame = second;
  expect(access.allows(at('home', 'notes'), 'write', 'tool')).toBe(false);
  expect([access.allows(at('project'), 'read'), access.allows(at('other'), 'read')]).toEqual([false, true]);
  // Same folder and lifetime but a new generation: the earlier grant is gone and the policy has to
  // be applied again.
  frame = { ...first, generation: {} };
  expect(access.allows(at('home', 'notes'), 'write', 'tool')).toBe(false);
  // Once for each of the three frames, not once for each question about rights.
  expect(policy).toHaveBeenCalledTimes(3);
});

it('asks once for a file outside the project, and again after a no', async () => {
  // Taken from the front, one for each question that is really put.
  const answers: ExternalFileChoice[] = ['no', 'once', 'always'];
  const granted = new Set<string>();
  let always = false;
  const ask = vi.fn(async () => answers.shift() ?? 'no');
  const external = new ExternalFileAccess({
    allowed: (target) => granted.has(target),
    alwaysAllowed: () => always,
    grant: (target) => granted.add(target),
    ask,
    rememberAlways: () => (always = true),
  });
  // The second call arrives while the first question is open and shares its promise, so a single
  // "no" answers both.
  expect(await Promise.all([external.ensure('/a'), external.ensure('/a')])).toEqual([false, false]);
  expect(ask).toHaveBeenCalledTimes(1);
  // A "no" is not remembered, so the first call asks again and gets "once"; the grant then answers
  // the second without a question.
  expect([await external.ensure('/a'), await external.ensure('/a')]).toEqual([true, true]);
  // `/b` gets "always", after which `/c` is granted unasked. That makes three questions in all.
  expect([await external.ensure('/b'), await external.ensure('/c')]).toEqual([true, true]);
  expect(ask).toHaveBeenCalledTimes(3);
});
