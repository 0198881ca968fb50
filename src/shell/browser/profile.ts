import { mkdirSync, readdirSync, readlinkSync, rmdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, hostname } from 'node:os';
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path';

/**
 * The browser's own directory. Each application process has one, since a second browser can't share it
 * and several applications run at once. Nothing in it outlives the process.
 */
export interface Profile {
  readonly directory: string;
  remove(): void;
}

/** Where a browser listens for a second start on its profile: a link to a folder of its own among the temporary ones. */
export const BROWSER_SOCKET = 'SingletonSocket';
const SOCKET_FOLDER_FILES = [BROWSER_SOCKET, 'SingletonCookie'];

/** None of the help that a browser offers its readers. */
const PREFERENCES = {
  // A connection made in advance passes every policy and request filter, also that of a walled-off page.
  net: { network_prediction_options: 2 },
  browser: { enable_spellchecking: false },
  // Any of them would be fetched from the maker at the first word.
  spellcheck: { dictionaries: [] },
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  // A view is a frame of another site, which would get no cookies.
  profile: {
    cookie_controls_mode: 0,
    block_third_party_cookies: false,
    default_content_setting_values: { legacy_cookie_access: 1 },
  },
  translate: { enabled: false },
};

/**
 * The browser takes part in no login: its own dialog would cover the window and take the keyboard, for any request of any
 * page. A view's logins are sent by the layer itself.
 */
const BROWSER_PREFERENCES = { auth: { schemes: '' } };

/** Makes this process's profile and removes those that ended processes of this machine left behind. */
export function createProfile(userData: string): Profile {
  const all = join(userData, 'browser');
  const directory = join(all, profileName(process.pid));
  remove(directory);
  mkdirSync(join(directory, 'Default'), { recursive: true, mode: 0o700 });
  writeFileSync(join(directory, 'Default', 'Preferences'), JSON.stringify(PREFERENCES));
  writeFileSync(join(directory, 'Local State'), JSON.stringify(BROWSER_PREFERENCES));
  setImmediate(() => removeAbandonedProfiles(userData));
  return { directory, remove: () => remove(directory) };
}

function profileName(processId: number): string {
  return `${hostname()}.${processId}`;
}

/**
 * Where the browser keeps the pages that it has shown, and whatever else it can get again: for a profile among the
 * person's settings that is a folder of the same name among their caches.
 */
function cacheOf(directory: string): string {
  const { platform, env } = process;
  const home = homedir();
  const [settings, caches] =
    platform === 'darwin'
      ? [join(home, 'Library/Application Support'), join(home, 'Library/Caches')]
      : [env['XDG_CONFIG_HOME'] || join(home, '.config'), env['XDG_CACHE_HOME'] || join(home, '.cache')];
  const inside = relative(settings, directory);
  const isElsewhere = platform === 'win32' || inside.startsWith('..') || isAbsolute(inside);
  return isElsewhere ? directory : join(caches, inside);
}

/** Nobody waits for it, so a failure stops nothing either. */
export function removeAbandonedProfiles(userData: string): void {
  const all = join(userData, 'browser');
  const names = new Set([all, cacheOf(all)].flatMap(namesIn));
  for (const name of names) {
    const processId = Number(name.slice(name.lastIndexOf('.') + 1));
    if (name === profileName(processId) && !isAlive(processId)) remove(join(all, name));
  }
}

function namesIn(directory: string): string[] {
  try {
    return readdirSync(directory);
  } catch (error) {
    const isGone = (error as NodeJS.ErrnoException).code === 'ENOENT';
    if (!isGone) console.error('[shell] old browser profiles could not be looked for:', error);
    return [];
  }
}

function isAlive(processId: number): boolean {
  try {
    process.kill(processId, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH';
  }
}

/** A browser that was killed leaves the folder of its socket behind; one that ended by itself has removed the link too. */
function removeSocket(profile: string): void {
  try {
    const socket = resolve(profile, readlinkSync(join(profile, BROWSER_SOCKET)));
    if (basename(socket) !== BROWSER_SOCKET) return;
    for (const name of SOCKET_FOLDER_FILES) rmSync(join(dirname(socket), name), { force: true });
    rmdirSync(dirname(socket));
  } catch {
    // Nothing is left of it.
  }
}

/** A browser that is just ending may still write: what stays behind is swept at the next start. */
function remove(directory: string): void {
  removeSocket(directory);
  for (const folder of new Set([directory, cacheOf(directory)])) {
    try {
      rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 50 });
    } catch (error) {
      console.error('[shell] a browser profile could not be removed:', error);
    }
  }
}
