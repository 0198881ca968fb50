/*
 * Takes live CPU and heap profiles and publishes each as a file with a proper extension.
 * `environment` must come first, because it makes the private directory that the adapter is
 * pointed to. `start` then asks for a profile, `event` notes the file the adapter announces, and
 * `stop` reads that file, checks it and links it under its final name. Only one profile can be
 * active, and `#isBusy` keeps `start` and `stop` from overlapping. When the program is about to
 * end, `takeLast` holds it for a while so that the profile can still be fetched. `dispose` deletes
 * the directory with everything in it.
 */
import { lstatSync, realpathSync } from 'node:fs';
import { chmod, link, lstat, mkdtemp, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import {
  isDebugProfileKind,
  type DebugProfileArtifact,
  type DebugProfileKind,
} from '#contracts/shared/debug/records.ts';
import { delay, systemClock } from '#core/shared/lifecycle/clock.ts';
import { settledWithin } from '#core/shared/lifecycle/settle-all.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { readAuthorizedFileBounded } from '../../../filesystem/reads/authorized-read.ts';
import { isSameFsPath } from '../../../platform/paths/comparable-path.ts';
import {
  HOLD_PROGRAM_MS,
  LAST_PROFILE_MS,
  MAX_LIVE_PROFILE_BYTES,
  PROFILE_READ_ATTEMPTS,
  PROFILE_READ_PAUSE_MS,
} from '../limits.ts';
import { holdNodeEnd } from '../protocol/node-inspector.ts';
import type { DapRequest } from '../protocol/requests.ts';
import { recordIn, textIn, type DapRecord } from '../protocol/untrusted.ts';
import { temporaryFolderVariables, temporaryPrefix } from '../../../filesystem/temporary-folders.ts';

const TYPES: Readonly<Record<DebugProfileKind, string>> = { cpu: 'cpu', heap: 'heap' };
const EXTENSIONS: Readonly<Record<DebugProfileKind, string>> = { cpu: '.cpuprofile', heap: '.heapprofile' };
/**
 * Matches "vscode-js-profile-0a1b2c3d", but not the same name with an extension, so a published
 * file can't be taken for an announced one.
 */
const ARTIFACT_NAME = /^vscode-js-profile-[0-9a-f]{8}$/;

export interface ProfilePorts {
  current(): boolean;
  request: DapRequest;
  /** The program is about to go: whoever measures it had better finish. */
  ending(): void;
}

/**
 * Device and inode identify the directory itself, so another one put at the same path is noticed.
 */
interface OwnedDirectory {
  readonly path: string;
  readonly dev: number;
  readonly ino: number;
}

interface ActiveProfile {
  readonly kind: DebugProfileKind;
  /**
   * Set only by `event`. Without it a profile can be neither stopped nor waited for.
   */
  file?: string;
  /**
   * The adapter has reported that the profiler no longer runs, so `stop` need not ask for it
   * again.
   */
  stopped: boolean;
  /** Somebody has tried to finish it. */
  readonly tried: PromiseWithResolvers<void>;
  /**
   * Lets a held program end. It must be called once the profile is taken or given up.
   */
  letGo?: (() => void) | undefined;
}

/** Live profiles of a js-debug session. It takes only a file that the adapter announced inside a private directory. */
export class DapProfileOwner {
  readonly #ports: ProfilePorts;
  /**
   * Kept as a promise so that repeated calls share one directory, and so that `dispose` can wait
   * for one still being made.
   */
  #making: Promise<OwnedDirectory> | undefined;
  #directory: OwnedDirectory | undefined;
  #profile: ActiveProfile | undefined;
  #isBusy = false;
  #isDisposed = false;

  constructor(ports: ProfilePorts) {
    this.#ports = ports;
  }

  /** The variables that make the adapter write into the private directory. */
  async environment(): Promise<Record<string, string>> {
    this.assertCurrent();
    const directory = await (this.#making ??= makeDirectory());
    // The session may have ended while the directory was being made. It is then removed, and the
    // next line throws.
    if (!this.#isCurrent()) await removeDirectory(directory);
    this.assertCurrent();
    this.#directory = directory;
    return temporaryFolderVariables(directory.path);
  }

  event(name: string, { file, type, running }: DapRecord): void {
    const profile = this.#profile;
    if (!profile) return;
    if (name === 'profilerStateUpdate' && running === false) profile.stopped = true;
    if (name !== 'profileStarted' || typeof file !== 'string' || type !== TYPES[profile.kind]) return;
    // The file must lie directly in the private directory and have the expected name. Any other
    // announcement is ignored, and `start` then fails.
    if (this.#holds(file) && ARTIFACT_NAME.test(basename(file))) profile.file = resolve(file);
  }

  async start(kind: DebugProfileKind): Promise<void> {
    this.assertCurrent();
    if (!isDebugProfileKind(kind) || !this.#directory || this.#isBusy || this.#profile) {
      throw new Error('A live profile is already active or unavailable');
    }
    // Set before the request goes out, because the announcement may arrive before the answer and
    // `event` ignores it without an active profile.
    const profile: ActiveProfile = (this.#profile = { kind, stopped: false, tried: Promise.withResolvers() });
    this.#isBusy = true;
    try {
      await this.#ports.request('startProfile', { type: TYPES[kind] });
      this.assertCurrent();
      if (profile.file !== undefined) {
        // A program in a loop without end may not answer.
        await settledWithin(this.#holdProgram(profile), HOLD_PROGRAM_MS);
        return;
      }
      // The adapter may be measuring into a file that can't be accepted, so it is told to stop.
      // Whether that works doesn't change the error.
      await this.#ports.request('stopProfile', {}).catch(() => undefined);
      throw new Error('The adapter did not announce an authorized profile artifact');
    } catch (error) {
      this.#profile = undefined;
      throw error;
    } finally {
      this.#isBusy = false;
    }
  }

  /** After a failure the profile stays active, and the stop may be tried again. */
  async stop(): Promise<DebugProfileArtifact> {
    this.assertCurrent();
    const profile = this.#profile;
    if (this.#isBusy || profile?.file === undefined) throw new Error('No live profile is available to stop');
    const { kind, file } = profile;
    this.#isBusy = true;
    try {
      if (!profile.stopped) await this.#ports.request('stopProfile', {});
      const { stat, bytes } = await this.#read(file);
      // Compares a path with the file as it was read. Times of 1000.0 and 1000.4 ms count as
      // equal, a difference of 1 ms or more does not.
      const isAsRead = async (target: string): Promise<boolean> => {
        const { dev, ino, size, mtimeMs } = await lstat(this.authorize(target));
        // The read reports whole milliseconds or their fractions, as the system has them.
        return dev === stat.dev && ino === stat.ino && size === stat.size && Math.abs(mtimeMs - stat.mtimeMs) < 1;
      };
      const path = file + EXTENSIONS[kind];
      if (!(await isAsRead(file))) throw new Error('Profile artifact changed before publication');
      // A hard link is the same inode, so the check after it can use the same figures. Unlike a
      // rename, it fails if the new name is already taken.
      await link(file, path);
      if (!(await isAsRead(path))) throw new Error('Profile artifact changed during publication');
      // Cleared only after both checks, which is what leaves the profile active when something
      // above throws.
      this.#profile = undefined;
      profile.letGo?.();
      return { kind, path, bytes: new Uint8Array(bytes) };
    } finally {
      this.#isBusy = false;
      // Resolved after a failure too, so that a program waiting in `takeLast` isn't held any
      // longer.
      profile.tried.resolve();
    }
  }

  /** Before the program goes: waits until what was measured until now is taken, for as long as that may last. */
  async takeLast(): Promise<void> {
    const profile = this.#profile;
    if (profile?.file === undefined || !this.#isCurrent()) return;
    this.#ports.ending();
    await settledWithin(profile.tried.promise, LAST_PROFILE_MS);
  }

  /**
   * Checks a path again at each use, since files can change between two steps: the session must be
   * live, the directory still the same one, and the target a regular file directly in it. `lstat`
   * doesn't follow links, so a symbolic link is refused.
   */
  readonly authorize = (target: string): string => {
    this.assertCurrent();
    if (!this.#directory || !this.#holds(target)) throw new Error('Unauthorized profile artifact');
    if (!isStillOwned(this.#directory)) throw new Error('Profile directory identity changed');
    if (!lstatSync(target).isFile() || !isSameFsPath(realpathSync.native(target), target)) {
      throw new Error('Profile artifact is not a regular owned file');
    }
    return target;
  };

  readonly assertCurrent = (): void => {
    if (!this.#isCurrent()) throw new Error('Live profile session ended');
  };

  /** The published profiles go too. */
  async dispose(): Promise<void> {
    // Comes first, so that a `start`, `stop` or read still under way fails at its next check.
    // Waiting callers are then released before the directory goes.
    this.#isDisposed = true;
    this.#profile?.tried.resolve();
    this.#profile?.letGo?.();
    this.#profile = this.#directory = undefined;
    const directory = await this.#making?.catch(() => undefined);
    if (directory) await removeDirectory(directory);
  }

  /** Its profile would go with it. Only a Node program can be held. */
  async #holdProgram(profile: ActiveProfile): Promise<void> {
    const question = { expression: "require('inspector').url()", context: 'repl' };
    const answer = recordIn(await this.#ports.request('evaluate', question).catch(() => undefined));
    // The repl gives the address as a quoted string, so the quotes are stripped.
    const letGo = await holdNodeEnd(textIn(answer.result).replaceAll("'", ''), () => this.takeLast());
    // `start` waits only for a limited time, so the profile may be over when the hold is finally
    // in place. It is then released at once, as nobody else would do it.
    if (this.#profile === profile) profile.letGo = letGo;
    else letGo?.();
  }

  #isCurrent(): boolean {
    return !this.#isDisposed && this.#ports.current();
  }

  #holds(file: string): boolean {
    return this.#directory !== undefined && isSameFsPath(dirname(file), this.#directory.path);
  }

  /** The adapter may answer the stop before it has written the whole file. */
  async #read(file: string): ReturnType<typeof readAuthorizedFileBounded> {
    for (let attempt = 1; ; attempt += 1) {
      this.assertCurrent();
      try {
        const read = await readAuthorizedFileBounded(file, this.authorize, MAX_LIVE_PROFILE_BYTES, this);
        // The parsed value isn't used. Parsing only shows that the file is complete, since half a
        // file throws.
        JSON.parse(read.bytes.toString('utf8'));
        return read;
      } catch (error) {
        // A parse error has no code and is tried again after a pause, as is a file that isn't
        // there yet. Other codes, and the last attempt, give up.
        const mayMend = [undefined, 'ENOENT', 'ESTALE'].includes(errorCode(error));
        if (!mayMend || attempt === PROFILE_READ_ATTEMPTS) throw error;
      }
      await delay(systemClock, PROFILE_READ_PAUSE_MS);
    }
  }
}

async function makeDirectory(): Promise<OwnedDirectory> {
  const made = await mkdtemp(join(tmpdir(), temporaryPrefix('js-debug-profile')));
  await chmod(made, 0o700);
  // The temporary folder may itself be reached through a link. `authorize` compares real paths, so
  // the real one is stored.
  const path = await realpath(made);
  const { dev, ino } = await lstat(path);
  return { path, dev, ino };
}

function isStillOwned({ path, dev, ino }: OwnedDirectory): boolean {
  // A missing directory gives undefined instead of an error, and so counts as no longer owned.
  const status = lstatSync(path, { throwIfNoEntry: false });
  return status?.isDirectory() === true && status.dev === dev && status.ino === ino;
}

/**
 * Removes nothing if the path is gone or now leads to another directory, so a second call does no
 * harm.
 */
async function removeDirectory(directory: OwnedDirectory): Promise<void> {
  // A browser that is just ending may still write into it.
  if (isStillOwned(directory)) await rm(directory.path, { recursive: true, force: true, maxRetries: 5 });
}
