/** On Windows the native launcher sets and judges owners and access lists. Elsewhere every check passes at once. */
import { spawnSync } from 'node:child_process';
import path from 'node:path';

import { createProcessExecution } from '../../../../../platform/process/process-execution.ts';
import { LAUNCHER_OUTPUT_MAX_BYTES, LAUNCHER_ROOT_CHECK_MS, LAUNCHER_TREE_CHECK_MS } from '../limits.ts';
import { isRunnableLauncher } from './native-launcher.ts';

type Platform = NodeJS.Platform;

/**
 * One launcher run, built before the platform is looked at. `isWellFormed` is only recorded here
 * and judged in `assertRunnable`, so off Windows even a relative path raises no error.
 */
interface Check {
  readonly isWellFormed: boolean;
  readonly args: readonly string[];
  readonly timeoutMs: number;
}

const UNTRUSTED = 'package_cache_acl_untrusted';

function rootCheck(root: string): Check {
  return {
    isWellFormed: path.isAbsolute(root),
    args: ['--secure-cache-root', root],
    timeoutMs: LAUNCHER_ROOT_CHECK_MS,
  };
}

/**
 * With `initialize` the launcher gets `--secure-cache-tree` in place of `--verify-cache-tree`;
 * path rule and time limit are the same for both.
 */
function treeCheck(directory: string, initialize: boolean): Check {
  return {
    isWellFormed: path.isAbsolute(directory),
    args: [initialize ? '--secure-cache-tree' : '--verify-cache-tree', directory],
    timeoutMs: LAUNCHER_TREE_CHECK_MS,
  };
}

/**
 * Covers root and tree in one launcher run. The directory must be a direct child of the root,
 * compared as text: for root `C:\cache`, `C:\cache\a` fits, but `C:\cache\a\b` does not, nor does
 * any child if the root is spelled `C:\cache\`.
 */
function admissionCheck(root: string, directory: string): Check {
  return {
    isWellFormed: path.isAbsolute(root) && path.dirname(directory) === root,
    args: ['--admit-cache-root', root, '--admit-cache-tree', directory],
    timeoutMs: LAUNCHER_TREE_CHECK_MS,
  };
}

/**
 * This error means that the launcher was never started, whereas `UNTRUSTED` stands for a run that
 * failed or a time limit that was used up.
 */
function assertRunnable(check: Check, launcher: string): void {
  if (!check.isWellFormed || !isRunnableLauncher(launcher)) throw new Error('package_cache_acl_unavailable');
}

function verifyWindows(check: Check, launcher: string, platform: Platform = process.platform): void {
  if (platform !== 'win32') return;
  assertRunnable(check, launcher);
  const { error, status } = spawnSync(launcher, check.args, {
    stdio: 'ignore',
    windowsHide: true,
    maxBuffer: LAUNCHER_OUTPUT_MAX_BYTES,
    timeout: check.timeoutMs,
  });
  // A launcher that can't start or exceeds the timeout sets `error`, and one ended by a signal has
  // a null status, so only a clean exit with 0 passes.
  if (error !== undefined || status !== 0) throw new Error(UNTRUSTED);
}

async function verifyWindowsAsync(
  check: Check,
  launcher: string,
  signal?: AbortSignal,
  platform: Platform = process.platform,
): Promise<void> {
  // Comes before the look at the signal, so off Windows even an aborted signal doesn't reject.
  if (platform !== 'win32') return;
  // The limit covers the whole check: time spent in `assertRunnable` is taken from what the
  // process may use.
  const deadline = performance.now() + check.timeoutMs;
  signal?.throwIfAborted();
  assertRunnable(check, launcher);
  // Rounded down, so 0.6 ms left becomes 0 and fails below instead of starting a process.
  const timeoutMs = Math.floor(deadline - performance.now());
  if (timeoutMs <= 0) throw new Error(UNTRUSTED);
  const { code } = await createProcessExecution().executeProcess(launcher, check.args, {
    nativeExecutable: true,
    requirePhysicalClose: true,
    stdio: 'ignore',
    timeoutMs,
    ...(signal && { signal }),
  });
  // An abort during the run must surface as the abort, not as a verdict on the access lists.
  signal?.throwIfAborted();
  // Even exit code 0 is refused once the deadline has passed.
  if (code !== 0 || performance.now() >= deadline) throw new Error(UNTRUSTED);
}

export function verifyPluginPackageCacheWindowsRoot(root: string, launcher: string, platform?: Platform): void {
  verifyWindows(rootCheck(root), launcher, platform);
}

export function verifyPluginPackageCacheWindowsTree(
  directory: string,
  launcher: string,
  initialize = false,
  platform?: Platform,
): void {
  verifyWindows(treeCheck(directory, initialize), launcher, platform);
}

export function verifyPluginPackageCacheWindowsAdmission(
  root: string,
  directory: string,
  launcher: string,
  platform?: Platform,
): void {
  verifyWindows(admissionCheck(root, directory), launcher, platform);
}

export function verifyPluginPackageCacheWindowsRootAsync(
  root: string,
  launcher: string,
  signal?: AbortSignal,
  platform?: Platform,
): Promise<void> {
  return verifyWindowsAsync(rootCheck(root), launcher, signal, platform);
}

export function verifyPluginPackageCacheWindowsTreeAsync(
  directory: string,
  launcher: string,
  initialize: boolean,
  signal?: AbortSignal,
  platform?: Platform,
): Promise<void> {
  return verifyWindowsAsync(treeCheck(directory, initialize), launcher, signal, platform);
}

export function verifyPluginPackageCacheWindowsAdmissionAsync(
  root: string,
  directory: string,
  launcher: string,
  signal?: AbortSignal,
  platform?: Platform,
): Promise<void> {
  return verifyWindowsAsync(admissionCheck(root, directory), launcher, signal, platform);
}
