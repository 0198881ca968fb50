import { existsSync, readFileSync, readdirSync } from 'node:fs';
import { userInfo } from 'node:os';
import { basename, join } from 'node:path';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Place } from './dialog-data.ts';

const USER_FOLDERS = ['Desktop', 'Documents', 'Downloads'];

/** Where a person usually looks: the home folder, the folders in it that every system has, and the drives. */
export function listPlaces(home: string): Place[] {
  const folders = userFolders(home).filter((path) => path !== home && existsSync(path));
  return [
    { kind: 'home', label: t('fileDialog.home'), path: home },
    ...folders.map((path): Place => ({ kind: 'folder', label: basename(path), path })),
    ...drives(),
  ];
}

/** On Linux these folders have names in the person's language, which a file of the desktop tells. */
function userFolders(home: string): string[] {
  let named = new Map<string, string>();
  try {
    const text = readFileSync(join(home, '.config/user-dirs.dirs'), 'utf8');
    const lines = text.matchAll(/^XDG_(\w+)_DIR="(\$HOME)?\/?([^"]*)"$/gm);
    named = new Map([...lines].map(([, key = '', inHome, path = '']) => [key, inHome ? join(home, path) : `/${path}`]));
  } catch {
    // Other systems and bare machines have no such file.
  }
  const keys: Record<string, string> = { Desktop: 'DESKTOP', Documents: 'DOCUMENTS', Downloads: 'DOWNLOAD' };
  return USER_FOLDERS.map((name) => named.get(keys[name] ?? '') ?? join(home, name));
}

function drives(): Place[] {
  if (process.platform === 'win32') {
    const letters = Array.from({ length: 26 }, (_, index) => `${String.fromCharCode(65 + index)}:\\`);
    return letters.filter((path) => existsSync(path)).map((path) => ({ kind: 'drive', label: path, path }));
  }
  const mounts =
    process.platform === 'darwin' ? ['/Volumes'] : ['/media', '/run/media'].map((path) => join(path, userName()));
  const mounted = mounts.flatMap((folder) => namesIn(folder).map((name) => join(folder, name)));
  return [
    { kind: 'drive', label: t('fileDialog.computer'), path: '/' },
    ...mounted.map((path): Place => ({ kind: 'drive', label: basename(path), path })),
  ];
}

function userName(): string {
  try {
    return userInfo().username;
  } catch {
    return '';
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
