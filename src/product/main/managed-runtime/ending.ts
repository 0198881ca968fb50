/** Making sure that a runtime's process is gone. */
import { waitForChildExit } from '#core/main/platform/process/child-end.ts';
import { killProcessTree } from '#core/main/platform/process/process-tree.ts';
import type { SupervisedChild } from '#core/main/platform/process/supervised-child.ts';
import { JOIN_AFTER_KILL_MS, STDIN_EXIT_GRACE_MS, STOP_DEADLINE_MS } from './limits.ts';

export type KillTree = (child: SupervisedChild) => Promise<void>;

const LAST_WAIT_MS = 1000;

function quietly(work: () => unknown): void {
  try {
    work();
  } catch {
    // The process is over, or was never there.
  }
}

/** Answers whether the process is known to have exited. Its keeper takes the runtime down once its input closes. */
export async function killAndJoin(
  child: SupervisedChild,
  killTree: KillTree,
  platform: NodeJS.Platform = process.platform,
): Promise<boolean> {
  if (child.started) await child.started;
  if (child.pid === undefined) {
    await killTree(child).catch(() => undefined);
    return true;
  }
  quietly(() => child.stdin?.end());
  if (platform === 'win32') {
    quietly(() => child.kill('SIGKILL'));
    void killTree(child).catch(() => undefined);
    return await waitForChildExit(child, JOIN_AFTER_KILL_MS);
  }
  if (await waitForChildExit(child, STDIN_EXIT_GRACE_MS)) return true;
  await killTree(child).catch(() => undefined);
  if (await waitForChildExit(child, JOIN_AFTER_KILL_MS)) return true;
  const lastWait = waitForChildExit(child, LAST_WAIT_MS);
  await killProcessTree(child, 'SIGKILL');
  return await lastWait;
}

/** Answers whether the join did, within the time that a stop may take. */
export async function withStopDeadline(child: SupervisedChild, join: Promise<boolean>): Promise<boolean> {
  const late = Promise.withResolvers<boolean>();
  const timer = setTimeout(() => {
    quietly(() => child.kill('SIGKILL'));
    late.resolve(false);
  }, STOP_DEADLINE_MS).unref();
  try {
    return await Promise.race([join.catch(() => false), late.promise]);
  } finally {
    clearTimeout(timer);
  }
}
