import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import path from 'node:path';

import { memoryFolder } from './temporary-folder.ts';

export interface CrashTrial<World> {
  /** Makes what stands before the operation, in a fresh folder. Keep the lease directory outside it. */
  readonly prepare: (folder: string) => World | Promise<World>;
  /** Settles only when all its work has. Call `step` before a durable step that `node:fs` doesn't see, such as SQL. */
  readonly operate: (world: World, step: (name: string) => void) => unknown;
  /** Starts anew from the disk alone, recovers and checks. `crashed` is false in the last round, which ran through. */
  readonly verify: (world: World, crashed: boolean) => unknown;
}

type Call = (this: unknown, ...args: unknown[]) => unknown;

const PATH_CHANGES =
  'appendFile chmod copyFile cp link mkdir mkdtemp rename rm rmdir symlink truncate unlink writeFile';
const DESCRIPTOR_CHANGES = 'fchmod ftruncate write writev';
const HANDLE_CHANGES = 'appendFile chmod truncate write writeFile writev';
const CREATING = fs.constants.O_CREAT | fs.constants.O_TRUNC;

const creates = (flags: unknown): boolean =>
  typeof flags === 'number' ? (flags & CREATING) !== 0 : typeof flags === 'string' && /[wa]/.test(flags);

/** Calls `step` before each change that this thread makes below a folder, until the answer is called. */
function interceptChanges(folder: string, step: (name: string) => void): () => void {
  const restores: (() => void)[] = [];
  const descriptors = new Map<unknown, string>();
  const placeOf = (target: unknown): string | undefined =>
    typeof target === 'string' && target.startsWith(folder + path.sep)
      ? path.relative(folder, target)
      : descriptors.get(target);
  const replace = (owner: object, name: string, wrap: (original: Call) => Call): void => {
    const original = Reflect.get(owner, name) as Call;
    Reflect.set(owner, name, Object.assign(wrap(original), original));
    restores.push(() => Reflect.set(owner, name, original));
  };
  const before = (name: string, args: readonly unknown[]): void => {
    const place = placeOf(args[0]) ?? (typeof args[1] === 'string' ? placeOf(args[1]) : undefined);
    if (place !== undefined) step(`${name} ${place}`);
  };
  const opened = (descriptor: unknown, target: unknown): void => {
    const place = placeOf(target);
    if (place === undefined) descriptors.delete(descriptor);
    else descriptors.set(descriptor, place);
  };

  for (const name of `${PATH_CHANGES} ${DESCRIPTOR_CHANGES}`.split(' ')) {
    replace(fs, `${name}Sync`, (original) => (...args) => {
      before(name, args);
      return original(...args);
    });
  }
  for (const name of PATH_CHANGES.split(' ')) {
    replace(fs.promises, name, (original) => async (...args) => {
      before(name, args);
      return await original(...args);
    });
  }
  replace(fs, 'openSync', (original) => (target, flags, mode) => {
    if (creates(flags)) before('create', [target]);
    const descriptor = original(target, flags, mode);
    opened(descriptor, target);
    return descriptor;
  });
  replace(fs.promises, 'open', (original) => async (target, flags, mode) => {
    if (creates(flags)) before('create', [target]);
    const handle = (await original(target, flags, mode)) as fs.promises.FileHandle;
    opened(handle.fd, target);
    for (const name of HANDLE_CHANGES.split(' ')) {
      replace(handle, name, (change) => async (...args) => {
        before(name, [target]);
        return await change.apply(handle, args);
      });
    }
    return handle;
  });
  syncBuiltinESMExports();
  return () => {
    for (const restore of restores) restore();
    syncBuiltinESMExports();
  };
}

/**
 * Runs an operation again and again, and lets its process "die" before its first, second, third… change of the disk,
 * until it runs through. From that moment every change fails, so no `catch` or `finally` tidies up. It sees the
 * synchronous and the promise calls of `node:fs` on this thread, not streams, workers or child processes. Answers the
 * steps before which it crashed.
 */
export async function crashBeforeEachStep<World>(trial: CrashTrial<World>): Promise<readonly string[]> {
  const crashes: string[] = [];
  for (;;) {
    const folder = memoryFolder();
    const world = await trial.prepare(folder);
    let stepsLeft = crashes.length;
    let crashedAt = null as string | null;
    const step = (name: string): void => {
      if (stepsLeft === 0) crashedAt ??= name;
      if (crashedAt !== null) throw new Error(`The process died before ${crashedAt}`);
      stepsLeft -= 1;
    };
    const stop = interceptChanges(folder, step);
    try {
      await trial.operate(world, step);
    } catch (error) {
      if (crashedAt === null) throw error;
    } finally {
      stop();
    }
    try {
      await trial.verify(world, crashedAt !== null);
    } catch (error) {
      if (crashedAt === null) throw error;
      throw new Error(`Wrong after a crash before step ${crashes.length + 1}, ${crashedAt}`, { cause: error });
    }
    if (crashedAt === null) break;
    crashes.push(crashedAt);
  }
  if (crashes.length === 0) throw new Error('The operation changed nothing in its folder');
  return crashes;
}
