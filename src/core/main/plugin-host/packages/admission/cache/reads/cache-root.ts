/*
 * Creates the cache root if needed, checks that it is private and returns its identity. On Windows
 * a verifier supplied by the caller must also approve the directory, which then has to be the same
 * one as before. One generator holds these steps, and a blocking and an asynchronous function run
 * it.
 */
import { PluginPackageCacheError, type FileIdentity, type WindowsPorts } from '../contract.ts';
import { identityOf, isPrivateDirectory, isSameIdentity } from './entries.ts';
import { examine, makeDirectory } from './file-steps.ts';
import { runCacheReadAsync, runCacheReadSync, step, type CacheReadProgram } from './program.ts';

export function isWindows(ports: WindowsPorts): boolean {
  return (ports.platform ?? process.platform) === 'win32';
}

/** Makes sure of a cache root that only this user can reach. Callers compare its identity around their work. */
export function* inspectRootSteps(
  root: string,
  windows: WindowsPorts = {},
  signal?: AbortSignal,
): CacheReadProgram<FileIdentity> {
  yield* makeDirectory(root);
  const before = yield* examine(root);
  if (!isPrivateDirectory(before)) throw new PluginPackageCacheError('cache root is not private');
  if (!isWindows(windows)) return identityOf(before);

  // Without a verifier the root is refused, not accepted unchecked.
  const { root: verify, async: later } = windows;
  if (verify === undefined && later === undefined) {
    throw new PluginPackageCacheError('native cache root ACL verifier is unavailable');
  }
  try {
    yield* step<void>({ sync: verify && (() => verify(root)), async: later && (() => later.root(root, signal)) });
  } catch {
    // An abort must not be reported as an untrusted root.
    signal?.throwIfAborted();
    throw new PluginPackageCacheError('cache root owner or DACL is untrusted');
  }
  // The verifier was given a path, so its answer counts only if the same directory is still there.
  if (!isSameIdentity(before, yield* examine(root))) {
    throw new PluginPackageCacheError('cache root changed during ACL check');
  }
  return identityOf(before);
}

export function inspectRoot(root: string, windows?: WindowsPorts): FileIdentity {
  return runCacheReadSync(inspectRootSteps(root, windows));
}

export function inspectRootAsync(root: string, windows?: WindowsPorts, signal?: AbortSignal): Promise<FileIdentity> {
  return runCacheReadAsync(inspectRootSteps(root, windows, signal), signal);
}
