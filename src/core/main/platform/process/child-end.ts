/** Knowing that a child is over, and making sure of it. */
import { setTimeout as pause } from 'node:timers/promises';
import { GROUP_CHECK_MS, GROUP_WATCH_MS, PIPE_DRAIN_LOOKS, PIPE_DRAIN_MS } from './limits.ts';
import { hasEnded, ownsProcessGroup, posixProcessGroupExists } from './process-group.ts';
import { killProcessTree } from './process-tree.ts';
import type { SupervisedChild } from './supervised-child.ts';
import { signalStrays, straysOf } from './strays.ts';
import { rememberSurvivingProcess } from './surviving-processes.ts';

export interface ChildEnd {
  /** Null after a signal, and for a program that never ran. */
  readonly code: number | null;
  readonly signal: NodeJS.Signals | null;
  /** Why it never ran. */
  readonly error?: Error;
}

const ends = new WeakMap<SupervisedChild, Promise<ChildEnd>>();
const exits = new WeakMap<SupervisedChild, Promise<unknown>>();

/**
 * Settles once the child has ended and its output has been read, which comes later than "exit". A descendant that
 * keeps the pipes open is not waited for. Ask first in the turn of the spawn; every later call gets the same answer.
 */
export function childEnd(child: SupervisedChild): Promise<ChildEnd> {
  const known = ends.get(child);
  if (known) return known;
  const end = Promise.withResolvers<ChildEnd>();
  const exit = Promise.withResolvers<void>();
  const outputs = [child.stdout, child.stderr];
  let timer: NodeJS.Timeout | undefined;
  let looksLeft = PIPE_DRAIN_LOOKS;
  child.stdin?.on('error', () => undefined);
  // A started program's errors are those of signals that it refused.
  child.on('error', (error) => child.pid === undefined && end.resolve({ code: null, signal: null, error }));
  child.on('close', (code, signal) => end.resolve({ code, signal }));
  child.on('exit', (code, signal) => {
    exit.resolve();
    // Time in which the reader holds the output back, or this process does nothing else either, doesn't count.
    timer = setInterval(() => {
      looksLeft = outputs.some((output) => output?.isPaused()) ? PIPE_DRAIN_LOOKS : looksLeft - 1;
      if (looksLeft === 0) end.resolve({ code, signal });
    }, PIPE_DRAIN_MS / PIPE_DRAIN_LOOKS);
    for (const output of outputs) output?.on('resume', () => (looksLeft = PIPE_DRAIN_LOOKS));
  });
  const ended = end.promise.finally(() => {
    clearInterval(timer);
  });
  ends.set(child, ended);
  exits.set(child, Promise.race([exit.promise, ended]));
  return ended;
}

/** True as soon as the child itself has exited; false when the time passes first. */
export async function waitForChildExit(child: SupervisedChild, timeoutMs: number): Promise<boolean> {
  if (hasEnded(child)) return true;
  void childEnd(child);
  const late = Promise.withResolvers<boolean>();
  const timer = setTimeout(late.resolve, timeoutMs, false).unref();
  try {
    return await Promise.race([exits.get(child)!.then(() => true), late.promise]);
  } finally {
    clearTimeout(timer);
  }
}

async function isTreeGoneWithin(child: SupervisedChild, timeoutMs: number, hurry?: AbortSignal): Promise<boolean> {
  const deadline = performance.now() + timeoutMs;
  for (let stepMs = GROUP_CHECK_MS; ; stepMs = Math.min(2 * stepMs, GROUP_WATCH_MS)) {
    const { pid } = child;
    if (pid === undefined) return true;
    if (hasEnded(child) && !(ownsProcessGroup(child) && posixProcessGroupExists(pid))) return true;
    const waitMs = Math.min(stepMs, deadline - performance.now());
    if (waitMs <= 0 || hurry?.aborted) return false;
    // A child of a thread that was lost is over without ever having exited.
    if (hasEnded(child) || (await waitForChildExit(child, waitMs)) !== hasEnded(child)) await pause(waitMs);
  }
}

export interface TreeEnding {
  /** Between the request and the force; 0 for force at once. */
  readonly graceMs: number;
  readonly confirmMs: number;
  /** Its name among the survivors. */
  readonly label: string;
  /** Cuts the grace short. */
  readonly hurry?: AbortSignal;
}

/**
 * Ends a detached child with its whole group, also when only descendants are left, and the descendants that left the
 * group. Answers whether the group is gone; what is not is tried again when the application ends.
 */
export async function endProcessTree(child: SupervisedChild, ending: TreeEnding): Promise<boolean> {
  const strays = await straysOf(child);
  try {
    return await endProcessGroup(child, ending);
  } finally {
    await signalStrays(strays, 'SIGKILL');
  }
}

async function endProcessGroup(child: SupervisedChild, ending: TreeEnding): Promise<boolean> {
  if (await isTreeGoneWithin(child, 0)) return true;
  if (ending.graceMs > 0 && !ending.hurry?.aborted) {
    await killProcessTree(child, 'SIGTERM');
    if (await isTreeGoneWithin(child, ending.graceMs, ending.hurry)) return true;
  }
  await killProcessTree(child, 'SIGKILL');
  if (await isTreeGoneWithin(child, ending.confirmMs)) return true;
  rememberSurvivingProcess(child, ending.label);
  child.unref();
  return false;
}

/** For a child that is over: its pipes no longer keep the host running, whoever else holds them. */
export function closeChildPipes(child: SupervisedChild): void {
  for (const pipe of [child.stdin, child.stdout, child.stderr]) pipe?.destroy();
}
