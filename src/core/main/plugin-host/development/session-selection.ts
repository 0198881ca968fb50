/** The session that an author's tool has started this instance for. It must be private, and really that tool's. */
import { closeSync, constants, fstatSync, lstatSync, mkdirSync, openSync, readFileSync, realpathSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import {
  isPluginDevSessionDescriptor,
  type PluginDevSessionDescriptor,
} from '#contracts/plugin-api/development/session.ts';

const SESSION_SWITCH = '--vorn-plugin-dev-session=';
const USER_DATA_SWITCH = '--vorn-plugin-dev-user-data=';
const MAX_DESCRIPTOR_BYTES = 32 * 1024;
/**
 * These members stay fixed for the whole session. The revision, its output folder and the status
 * may move on between two reads.
 */
const IDENTITY = ['sessionId', 'ownerPid', 'pluginId', 'root', 'userData', 'inspect'] as const;

export interface PluginDevelopmentSession {
  readonly file: string;
  readonly directory: string;
  readonly home: string;
  readonly initial: PluginDevSessionDescriptor;
  /** The descriptor as it is now. Throws when it is no longer this session's. */
  read(): PluginDevSessionDescriptor;
  ownerAlive(): boolean;
}

/** The real path of an entry that is no link, and that nobody but this user can reach. */
export function privatePath(target: string, directory: boolean): string {
  // lstat doesn't follow a link, so a link is neither file nor directory here and is refused.
  // Links among the parent folders are resolved by the realpath below.
  const status = lstatSync(target);
  if (!(directory ? status.isDirectory() : status.isFile())) throw new Error('plugin_dev_path_invalid');
  // The mask holds the group's and the others' bits: 0o700 leaves 0 and passes, 0o750 leaves 0o050
  // and is refused. Windows has no getuid, so the check doesn't run there.
  if (process.getuid && (status.uid !== process.getuid() || (status.mode & 0o077) !== 0)) {
    throw new Error('plugin_dev_path_not_private');
  }
  return realpathSync(target);
}

export function readDescriptor(file: string): PluginDevSessionDescriptor {
  privatePath(file, false);
  // A link put in place after the check above makes this open fail. Where the platform lacks
  // O_NOFOLLOW, the 0 adds no flag.
  const opened = openSync(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  try {
    const before = fstatSync(opened);
    if (before.size > MAX_DESCRIPTOR_BYTES) throw new Error('plugin_dev_descriptor_oversized');
    const text = readFileSync(opened, 'utf8');
    // Both stats are of the open file, not of its path. A difference means that somebody wrote
    // during the read, and the text may be half old and half new.
    const after = fstatSync(opened);
    if (after.size !== before.size || after.ctimeMs !== before.ctimeMs || after.mtimeMs !== before.mtimeMs) {
      throw new Error('plugin_dev_descriptor_changed');
    }
    const descriptor: unknown = JSON.parse(text);
    if (!isPluginDevSessionDescriptor(descriptor)) throw new Error('plugin_dev_descriptor_invalid');
    return descriptor;
  } finally {
    closeSync(opened);
  }
}

function isAlive(pid: number): boolean {
  try {
    // Signal 0 delivers nothing and only asks whether the process can be signalled. A missing
    // process throws, and so does one that this user may not signal: both count as not alive.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

function reread(file: string, initial: PluginDevSessionDescriptor): PluginDevSessionDescriptor {
  const descriptor = readDescriptor(file);
  const { root, builtOutput, revision, status } = descriptor;
  const isSame = IDENTITY.every((member) => descriptor[member] === initial[member]);
  // The output folder must lie beside the session file and carry the revision's number: revision 3
  // must name `revision-3` in that same directory.
  if (!isAlive(initial.ownerPid) || !isSame || builtOutput !== path.join(path.dirname(file), `revision-${revision}`)) {
    throw new Error('plugin_dev_session_changed');
  }
  // realpathSync throws for a folder that doesn't exist, so the folders are resolved only once the
  // status says that they are ready.
  if (status === 'ready' && [root, builtOutput].some((folder) => realpathSync(folder) !== folder)) {
    throw new Error('plugin_dev_artifact_link');
  }
  return descriptor;
}

/** Null when the command line asks for none. */
export function selectPluginDevelopmentSession(
  argv: readonly string[],
  isPackaged: boolean,
  parentPid = process.ppid,
): PluginDevelopmentSession | null {
  const valuesOf = (name: string): string[] =>
    argv.flatMap((one) => (one.startsWith(name) ? one.slice(name.length) : []));
  const sessions = valuesOf(SESSION_SWITCH);
  const profiles = valuesOf(USER_DATA_SWITCH);
  if (sessions.length === 0 && profiles.length === 0) return null;
  // A switch given twice, or one given without the other, leaves a list whose length isn't 1, and
  // startup is refused rather than continued without a session.
  if (isPackaged || [sessions, profiles].some((values) => values.length !== 1 || !path.isAbsolute(values[0]!))) {
    throw new Error('plugin_dev_startup_refused');
  }
  const file = privatePath(sessions[0]!, false);
  const directory = privatePath(path.dirname(file), true);
  const isOwned =
    path.basename(file) === 'session.json' &&
    path.dirname(directory) === realpathSync(tmpdir()) &&
    /^vorn-plugin-dev-[A-Za-z0-9]+$/.test(path.basename(directory));
  if (!isOwned) throw new Error('plugin_dev_session_not_owned');
  const userData = privatePath(profiles[0]!, true);
  const initial = readDescriptor(file);
  const isOwners = userData === path.join(directory, 'profile') && initial.userData === userData;
  if (!isOwners || initial.ownerPid !== parentPid || initial.status !== 'ready') {
    throw new Error('plugin_dev_owner_refused');
  }
  const read = (): PluginDevSessionDescriptor => reread(file, initial);
  // The first full check: `initial` has not yet been tested for a living owner, its revision
  // folder or linked folders. A failure here stops the selection instead of a later read.
  read();
  // An existing folder is no error, but it keeps the mode that it has. That is why privatePath
  // looks at it afterwards.
  mkdirSync(path.join(directory, 'home'), { recursive: true, mode: 0o700 });
  const home = privatePath(path.join(directory, 'home'), true);
  return Object.freeze({ file, directory, home, initial, read, ownerAlive: () => isAlive(initial.ownerPid) });
}
