import { setTimeout as wait } from 'node:timers/promises';
import { SURVIVOR_CHECK_MS, SURVIVOR_CHECKS, SURVIVOR_TERMINATION_WAIT_MS } from './limits.ts';
import { hasEnded, ownsProcessGroup, posixProcessGroupExists } from './process-group.ts';
import { isProcessAlive } from './process-alive.ts';
import { type KillableChild, terminateProcessTreeSettled } from './process-tree.ts';

/** A process that did not end when it was told to. */
export interface SurvivingProcess {
  readonly pid: number;
  readonly command: string;
  /** In milliseconds since the epoch. */
  readonly since: number;
}

const survivors = new Map<number, SurvivingProcess & { readonly child: KillableChild }>();

export function rememberSurvivingProcess(child: KillableChild, command: string): void {
  if (child.pid === undefined || survivors.get(child.pid)?.child === child) return;
  survivors.set(child.pid, { pid: child.pid, command, since: Date.now(), child });
}

/** The remembered processes that still run. One seen gone is forgotten: its id may be reused. */
export function survivingProcesses(): SurvivingProcess[] {
  for (const { pid, child } of survivors.values()) if (!isRunning(child)) survivors.delete(pid);
  return Array.from(survivors.values(), ({ pid, command, since }) => ({ pid, command, since }));
}

/** The last attempt at shutdown. Answers what outlives even that. */
export async function terminateSurvivingProcesses(): Promise<SurvivingProcess[]> {
  if (survivingProcesses().length === 0) return [];
  const requests = Array.from(survivors.values(), ({ child }) => terminateProcessTreeSettled(child, true));
  const waiting = new AbortController();
  await Promise.race([
    Promise.all(requests),
    wait(SURVIVOR_TERMINATION_WAIT_MS, undefined, { signal: waiting.signal }).catch(() => undefined),
  ]);
  waiting.abort();
  for (let check = 0; check < SURVIVOR_CHECKS && survivingProcesses().length > 0; check += 1) {
    await wait(SURVIVOR_CHECK_MS);
  }
  return survivingProcesses();
}

function isRunning(child: KillableChild): boolean {
  if (!hasEnded(child)) return child.pid !== undefined && isProcessAlive(child.pid);
  return child.pid !== undefined && ownsProcessGroup(child) && posixProcessGroupExists(child.pid);
}
