/*
 * Finds the keymap file of another editor by looking through that editor's settings folders. The
 * roots follow from platform, home folder and environment; the helpers below list candidate files
 * with their modification times, and the newest one wins. File system errors turn into missing
 * files or empty lists on the way, so that one unreadable folder doesn't end the search. Folder
 * listings are cut off at fixed limits.
 */
import { lstatSync, opendirSync, type Stats } from 'node:fs';
import { homedir } from 'node:os';
import type { KeymapSource } from '#contracts/shared/settings/snapshot.ts';
import { pathForPlatform } from '../../platform/paths/comparable-path.ts';
import { activeKeymapName, keymapName } from './keymap-archive.ts';
import { readKeybindingTextFile } from './keymap-reading.ts';
import { MAX_LISTED_KEYMAPS, MAX_PROFILE_FOLDERS } from './limits.ts';

export interface DiscoveryEnvironment {
  readonly platform?: NodeJS.Platform;
  readonly homeDirectory?: string;
  readonly environment?: Readonly<Record<string, string | undefined>>;
}

interface KeymapFile {
  readonly path: string;
  readonly changedAt: number;
}

/** Where other editors keep their settings. */
export function keybindingDiscoveryRoots({
  platform = process.platform,
  homeDirectory = homedir(),
  environment = process.env,
}: DiscoveryEnvironment = {}): { readonly vscode: readonly string[]; readonly jetbrains: string } {
  // Paths are built by the rules of the requested platform, which need not be the one this runs
  // on.
  const { join, isAbsolute } = pathForPlatform(platform);
  const places = {
    win32: { configured: environment['APPDATA'], usual: ['AppData', 'Roaming'] },
    darwin: { configured: undefined, usual: ['Library', 'Application Support'] },
    other: { configured: environment['XDG_CONFIG_HOME'], usual: ['.config'] },
  };
  const { configured, usual } = places[platform === 'win32' || platform === 'darwin' ? platform : 'other'];
  // An empty or relative setting is ignored: with XDG_CONFIG_HOME set to "relative", the root is
  // ".config" in the home folder.
  const root = configured && isAbsolute(configured) ? configured : join(homeDirectory, ...usual);
  return {
    vscode: ['Code', 'Code - Insiders'].map((product) => join(root, product, 'User')),
    jetbrains: join(root, 'JetBrains'),
  };
}

/** The keymap that the person changed last in the other editor, or null. */
export function discoverKeybindingFile(source: KeymapSource, environment: DiscoveryEnvironment = {}): string | null {
  const { join } = pathForPlatform(environment.platform);
  const roots = keybindingDiscoveryRoots(environment);
  const found = source === 'vscode' ? vscodeKeymaps(roots.vscode, join) : jetBrainsKeymaps(roots.jetbrains, join);
  return newest(found)?.path ?? null;
}

/**
 * The join of the requested platform, handed down so that the helpers build paths the same way as
 * the roots.
 */
type Join = (...parts: string[]) => string;

function vscodeKeymaps(userFolders: readonly string[], join: Join): readonly KeymapFile[] {
  return userFolders
    .flatMap((user) => [user, ...foldersIn(join(user, 'profiles'), join)])
    .flatMap((folder) => regularFile(join(folder, 'keybindings.json')));
}

function jetBrainsKeymaps(root: string, join: Join): readonly KeymapFile[] {
  return foldersIn(root, join).flatMap((product) => {
    try {
      return productKeymap(product, join);
    } catch {
      // A product whose options can't be read says nothing about the keymap in use.
      return [];
    }
  });
}

/** The keymap in use in one installed product. A built-in one has no file and nothing to import. */
function productKeymap(product: string, join: Join): readonly KeymapFile[] {
  const [options] = regularFile(join(product, 'options', 'keymap.xml'));
  const active = options ? activeKeymapName(readKeybindingTextFile(options.path)) : null;
  // Options that name no keymap rule the product out. Only when the options file is missing does
  // the newest keymap stand in for the active one.
  if (options && active === null) return [];
  const folder = join(product, 'keymaps');
  // The limit counts every name in the folder, before the filter for XML files.
  const keymaps = entriesOf(folder, MAX_LISTED_KEYMAPS)
    .filter((name) => /\.xml$/i.test(name))
    .flatMap((name) => regularFile(join(folder, name)))
    .flatMap((file) => {
      // A keymap that can't be read or has no name is dropped alone; the product's others stay in
      // play.
      const name = nameOf(file);
      return name === null ? [] : [{ ...file, name }];
    });
  const selected = options ? keymaps.find(({ name }) => name === active) : newest(keymaps);
  // Choosing another keymap changes the options file and not the keymap, so the later time counts.
  // A keymap of 1000 with options of 2000 ranks as 2000 and beats another product's 1500.
  return selected ? [{ path: selected.path, changedAt: Math.max(selected.changedAt, options?.changedAt ?? 0) }] : [];
}

function nameOf({ path }: KeymapFile): string | null {
  try {
    return keymapName(readKeybindingTextFile(path));
  } catch {
    return null;
  }
}

/**
 * On equal times the earlier file in the list stays; an empty list gives undefined.
 */
function newest<File extends KeymapFile>(files: readonly File[]): File | undefined {
  return files.reduce<File | undefined>(
    (latest, file) => (latest && latest.changedAt >= file.changedAt ? latest : file),
    undefined,
  );
}

function foldersIn(folder: string, join: Join): readonly string[] {
  return entriesOf(folder, MAX_PROFILE_FOLDERS)
    .map((name) => join(folder, name))
    .filter((path) => statusOf(path)?.isDirectory());
}

function regularFile(path: string): readonly KeymapFile[] {
  const status = statusOf(path);
  return status?.isFile() ? [{ path, changedAt: status.mtimeMs }] : [];
}

/** Links are not followed: they may lead anywhere. What can't be reached counts as missing. */
function statusOf(path: string): Stats | undefined {
  try {
    return lstatSync(path);
  } catch {
    return undefined;
  }
}

function entriesOf(folder: string, limit: number): readonly string[] {
  try {
    // Opening a folder would follow a link, so the link is ruled out here first.
    if (!statusOf(folder)?.isDirectory()) return [];
    // The handle is closed on leaving the block, also after an error or when the limit ends the
    // loop early.
    using directory = opendirSync(folder);
    const names: string[] = [];
    for (let entry = directory.readSync(); entry && names.length < limit; entry = directory.readSync()) {
      names.push(entry.name);
    }
    return names;
  } catch {
    // An error halfway drops the names gathered so far.
    return [];
  }
}
