/*
 * Looks for the browser executable to start. A given setting is checked alone, with no fallback;
 * otherwise paths are built from the environment and platform handed in, and the first that passes
 * the check on the real file system is taken. The order in which the paths are built is therefore
 * the order of preference.
 */
import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const COMMANDS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'];

const MAC_APPLICATIONS = [
  'Chromium.app/Contents/MacOS/Chromium',
  'Google Chrome.app/Contents/MacOS/Google Chrome',
  'Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
];

const WINDOWS_PROGRAMS = [
  'Chromium\\Application\\chrome.exe',
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
];

export interface BrowserSearch {
  /** The person's own choice, tried alone when given. */
  readonly setting?: string | undefined;
  readonly environment: Readonly<Record<string, string | undefined>>;
  readonly platform: NodeJS.Platform;
}

/** The executable of an installed Chromium, Chrome or Edge, or null. */
export function findBrowser(search: BrowserSearch): string | null {
  if (search.setting) return isExecutable(search.setting) ? search.setting : null;
  return candidates(search).find(isExecutable) ?? null;
}

function candidates({ environment, platform }: BrowserSearch): string[] {
  const folders = (environment['PATH'] ?? '').split(delimiter).filter(Boolean);
  // The names form the outer loop, so `chromium` in the last folder of PATH still comes before
  // `google-chrome` in the first.
  const found = COMMANDS.flatMap((name) => folders.map((folder) => join(folder, name)));
  if (platform === 'darwin') {
    const roots = ['/Applications', join(environment['HOME'] ?? '', 'Applications')];
    return [...found, ...MAC_APPLICATIONS.flatMap((path) => roots.map((root) => join(root, path)))];
  }
  if (platform === 'win32') {
    // An unset variable becomes an empty array, which `flatMap` drops, so no path starts from a
    // missing root.
    const roots = ['PROGRAMFILES', 'PROGRAMFILES(X86)', 'LOCALAPPDATA'].flatMap((name) => environment[name] ?? []);
    return WINDOWS_PROGRAMS.flatMap((path) => roots.map((root) => join(root, path)));
  }
  return found;
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    // Folders can carry the execute permission too, so the access check alone would let one
    // through.
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
