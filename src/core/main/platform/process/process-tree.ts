import { spawn } from 'node:child_process';
import { windowsSystemProgram } from './environment.ts';
import { WINDOWS_TREE_KILL_TIMEOUT_MS } from './limits.ts';
import { type EndingChild, hasEnded, ownsProcessGroup, signalProcessGroup } from './process-group.ts';

/** Anything that can be ended: a child process, or a record with its id and a way to kill it. */
export interface KillableChild extends EndingChild {
  kill(signal?: NodeJS.Signals): unknown;
  /** A child of another thread has no id before this settles, which it always does. */
  readonly started?: Promise<void>;
}

const launcherRoots = new WeakSet<KillableChild>();

/**
 * Marks a child whose own end would hide its descendants from the Windows task-kill tool: a launcher
 * that starts the real program and waits for it.
 */
export function markLauncherRoot(child: KillableChild): void {
  launcherRoots.add(child);
}

/**
 * Asks a child and its descendants to end. Answers once the request has been made, on Windows once
 * the tree is gone; never fails. On Windows the end is always forced.
 */
export async function killProcessTree(child: KillableChild, signal: NodeJS.Signals = 'SIGTERM'): Promise<void> {
  if (child.started) await child.started;
  if (child.pid === undefined) return;
  if (process.platform === 'win32') await endWindowsTree(child, WINDOWS_TREE_KILL_TIMEOUT_MS).catch(() => undefined);
  else signalTree(child, signal);
}

/** Ends a child and its descendants, softly or by force, and fails when the system refuses it. */
export async function terminateProcessTree(child: KillableChild, force: boolean): Promise<void> {
  if (child.started) await child.started;
  if (process.platform !== 'win32') {
    if (!signalTree(child, force ? 'SIGKILL' : 'SIGTERM')) throw new Error(`process ${child.pid} takes no signal`);
  } else if (!hasEnded(child) && child.pid !== undefined) {
    await endWindowsTree(child);
  }
}

/** `terminateProcessTree` for callers that look for themselves whether anything is left. */
export async function terminateProcessTreeSettled(child: KillableChild, force: boolean): Promise<void> {
  await terminateProcessTree(child, force).catch(() => undefined);
}

/** Answers whether the child got the signal, alone or with its group, or needs none any more. */
function signalTree(child: KillableChild, signal: NodeJS.Signals): boolean {
  if (!ownsProcessGroup(child)) return true;
  if (child.pid !== undefined) {
    try {
      signalProcessGroup(child.pid, signal);
      return true;
    } catch {
      // It leads no group, or the group is gone.
    }
  }
  return killAlone(child, signal) || hasEnded(child) || child.pid === undefined;
}

function killAlone(child: KillableChild, signal: NodeJS.Signals): boolean {
  try {
    return child.kill(signal) !== false;
  } catch {
    return false;
  }
}

/** Fails when the tool did, after killing at least the child itself. */
async function endWindowsTree(child: KillableChild, timeoutMs?: number): Promise<void> {
  const tool = spawn(windowsSystemProgram('taskkill.exe'), ['/PID', String(child.pid), '/T', '/F'], {
    stdio: 'ignore',
    windowsHide: true,
  });
  tool.unref();
  if (!launcherRoots.has(child)) killAlone(child, 'SIGKILL');
  const ended = Promise.withResolvers<void>();
  const fail = (why: string): void => {
    killAlone(child, 'SIGKILL');
    ended.reject(new Error(`taskkill ${why}`));
  };
  const timer =
    timeoutMs === undefined
      ? undefined
      : setTimeout(() => {
          tool.kill('SIGKILL');
          fail('took too long');
        }, timeoutMs).unref();
  tool.once('error', (error) => fail(error.message));
  tool.once('close', (code) => (code === 0 ? ended.resolve() : fail(`ended with code ${code}`)));
  try {
    await ended.promise;
  } finally {
    clearTimeout(timer);
  }
}
