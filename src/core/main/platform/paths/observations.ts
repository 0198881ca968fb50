import { type FSWatcher, watch } from 'node:fs';
import path from 'node:path';

import { MAX_WATCHED_DIRECTORIES } from './limits.ts';
import { WatchedDirectory, nextEpoch } from './watched-directory.ts';

/** Entries on which an answer read from disk depends. */
export interface ObservationTarget {
  readonly directory: string;
  /** Entries directly inside the directory; without them any change in it counts. */
  readonly names?: readonly string[];
  /** The answer depends on everything below the directory. */
  readonly recursive?: boolean;
}

/** What a token falls back to where no watch can vouch for it: reuse within the turn, or never. */
export type ObservationFallback = 'turn' | 'exact';

interface Recording {
  readonly entries: { readonly targets: readonly ObservationTarget[]; readonly token: string }[];
  stable: boolean;
}

/**
 * Folders on their way in or out, directly in a watched one. Nobody reads packages there, and to follow hundreds of files
 * as they are written and deleted would hold the host.
 */
export const WORKING_FOLDERS = /^\.[^/\\]+\.(?:tmp|old)(?:$|[/\\])/;

const directories = new Map<string, WatchedDirectory>();
/** Directories that could not be watched, with the turn in which that was tried. */
const refusedInTurn = new Map<string, number>();
const recordings: Recording[] = [];
let turn = 0;
let turnEndScheduled = false;
let revision = 0;

/**
 * A text that stays equal exactly as long as no change of the targets was reported. Caches of answers read from disk
 * keep it beside the answer, compare it, and never look into it.
 */
export function watchedObservation(
  targets: readonly ObservationTarget[],
  fallback: ObservationFallback = 'turn',
): string {
  const { token, watched } = observe(targets, fallback);
  for (const recording of recordings) {
    recording.entries.push({ targets, token });
    if (!watched) recording.stable = false;
  }
  return token;
}

/**
 * Runs a synchronous task and answers its value with `stands`, which tells later whether the value may be used again.
 * A task that observed nothing never stands.
 */
export function recordWatchedObservations<Value>(task: () => Value): { value: Value; stands: () => boolean } {
  const recording: Recording = { entries: [], stable: true };
  const startedAt = revision;
  recordings.push(recording);
  let value: Value;
  try {
    value = task();
  } finally {
    recordings.splice(recordings.lastIndexOf(recording), 1);
  }
  const stands = (): boolean =>
    recording.stable &&
    recording.entries.length > 0 &&
    revision === startedAt &&
    recording.entries.every(({ targets, token }) => watchedObservation(targets, 'exact') === token);
  return { value, stands };
}

/**
 * Answers what the synchronous task said last: within a turn from memory, and later as long as all that it looked at is
 * unchanged. After a task that threw the next call asks again.
 */
export function rememberObserved<Value>(task: () => Value): () => Value {
  let known: { readonly turn: number; readonly value: Value; readonly stands: () => boolean } | undefined;
  return () => {
    const now = observationTurn();
    if (known && known.turn !== now) known = known.stands() ? { ...known, turn: now } : undefined;
    known ??= { turn: now, ...recordWatchedObservations(task) };
    return known.value;
  };
}

/**
 * Calls `onChange(false)` for each reported change of the targets, and `onChange(true)` once, as its last call, when
 * they can't be watched (any more). It never calls before it has answered the function that ends the subscription.
 * What `onChange` throws goes to `onError`.
 */
export function subscribeWatchedObservations(
  targets: readonly ObservationTarget[],
  onChange: (unavailable: boolean) => void,
  onError: (error: unknown) => void,
): () => void {
  const watches = targets.map(watchedDirectory);
  let { token } = observe(targets, 'exact');
  let subscribed = true;
  const check = (): void => {
    if (!subscribed) return;
    const unavailable = watches.some((directory) => directory?.healthy !== true);
    if (unavailable) {
      unsubscribe();
    } else {
      const before = token;
      ({ token } = observe(targets, 'exact'));
      if (token === before) return;
    }
    try {
      onChange(unavailable);
    } catch (error) {
      onError(error);
    }
  };
  const stops = watches.map((directory) => directory?.listen(check));
  const unsubscribe = (): void => {
    subscribed = false;
    for (const stop of stops) stop?.();
  };
  if (watches.includes(undefined)) queueMicrotask(check);
  return unsubscribe;
}

/** The current turn. It ends with the event-loop task it began in, or earlier by {@link endObservationTurn}. */
export function observationTurn(): number {
  if (!turnEndScheduled) {
    turnEndScheduled = true;
    setImmediate(() => {
      turnEndScheduled = false;
      turn += 1;
    });
  }
  return turn;
}

/** Call after every publication in this process on which a cached answer may depend. */
export function endObservationTurn(): void {
  turn += 1;
  revision += 1;
}

/** Moves with every publication in this process; what was adopted at an older revision must be proved again. */
export function observationRevision(): number {
  return revision;
}

function observe(
  targets: readonly ObservationTarget[],
  fallback: ObservationFallback,
): { token: string; watched: boolean } {
  const epochs: number[] = [];
  let watched = true;
  for (const target of targets) {
    const directory = watchedDirectory(target);
    directory?.epochs(target.recursive === true ? undefined : target.names, epochs);
    if (directory?.healthy !== true) watched = false;
  }
  if (watched) return { token: `watched ${epochs.join(' ')}`, watched };
  return { token: fallback === 'turn' ? `turn ${observationTurn()}` : `once ${nextEpoch()}`, watched };
}

function watchedDirectory(target: ObservationTarget): WatchedDirectory | undefined {
  const directory = path.resolve(target.directory);
  const recursive = target.recursive === true;
  const key = `${recursive ? 'below' : 'in'} ${directory}`;
  const known = directories.get(key);
  if (known?.healthy === true) return known;
  directories.delete(key);
  if (refusedInTurn.get(key) === observationTurn() || directories.size >= MAX_WATCHED_DIRECTORIES) return undefined;
  const started = startWatch(directory, recursive);
  if (started === undefined) {
    if (refusedInTurn.size >= MAX_WATCHED_DIRECTORIES) refusedInTurn.clear();
    refusedInTurn.set(key, observationTurn());
    return undefined;
  }
  refusedInTurn.delete(key);
  directories.set(key, started);
  return started;
}

function startWatch(directory: string, recursive: boolean): WatchedDirectory | undefined {
  let watcher: FSWatcher;
  try {
    watcher = watch(directory, { recursive, persistent: false, ...(recursive && { ignore: WORKING_FOLDERS }) });
  } catch {
    return undefined;
  }
  const watched = new WatchedDirectory(() => watcher.close(), nameKey);
  const ownName = path.basename(directory);
  watcher.on('change', (kind, filename) => {
    const name = filename === null ? null : filename.toString();
    watched.notify(name);
    // So the system tells that the directory itself was moved or removed; its watch sees nothing from then on. An
    // entry of the same name costs no more than a new watch.
    if (kind === 'rename' && name === ownName) watched.close();
  });
  watcher.on('error', () => watched.close());
  watcher.on('close', () => watched.close());
  return watched;
}

/** File systems that ignore letter case may report a name in another case than it was asked about. */
function nameKey(name: string): string {
  return process.platform === 'linux' ? name : name.normalize('NFC').toLowerCase();
}
