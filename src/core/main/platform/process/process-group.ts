import { readdirSync, readFileSync } from 'node:fs';
import { GROUP_WATCH_MS } from './limits.ts';
import { processStatusFields } from './status-fields.ts';

/** What a child tells about its end. Node's `ChildProcess` has it. */
export interface EndingChild {
  readonly pid?: number | undefined;
  readonly exitCode?: number | null;
  readonly signalCode?: NodeJS.Signals | null;
}

interface WatchableChild extends EndingChild {
  once(event: 'exit', listener: () => void): unknown;
}

const emptyGroups = new WeakSet<EndingChild>();

/**
 * Watches the process group that a detached child leads until nobody is left in it. From then on the
 * system may give its id to another program, and `ownsProcessGroup` answers no.
 */
export function watchProcessGroup(child: WatchableChild): void {
  const look = (): void => {
    if (child.pid === undefined || !posixProcessGroupExists(child.pid)) emptyGroups.add(child);
    else setTimeout(look, GROUP_WATCH_MS).unref();
  };
  if (process.platform !== 'win32') child.once('exit', look);
}

/** Whether a group may still be signalled as the child's own. */
export function ownsProcessGroup(child: EndingChild): boolean {
  return !emptyGroups.has(child);
}

export function hasEnded(child: EndingChild): boolean {
  return (child.exitCode ?? null) !== null || (child.signalCode ?? null) !== null;
}

/** Sends a signal to every process of a group, and fails when it can't. */
export function signalProcessGroup(pid: number, signal: NodeJS.Signals): void {
  process.kill(-groupId(pid), signal);
}

/** Whether any process of a group still runs. Windows has no groups: nothing is ever left of one. */
export function posixProcessGroupExists(pid: number): boolean {
  if (process.platform === 'win32') return false;
  try {
    process.kill(-groupId(pid), 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
  return process.platform !== 'linux' || hasRunningMember(pid);
}

/** A negative id addresses a group; 0 and -1 would address this application, or everything. */
function groupId(pid: number): number {
  if (!Number.isSafeInteger(pid) || pid <= 1) throw new TypeError(`${pid} leads no process group`);
  return pid;
}

/** Looks at the list of processes before a group that always changes is taken for running. */
const MAX_LOOKS = 8;

/**
 * An ended process counts as existing until its parent asks for it, which some parents never do. It may also have
 * started another one since the list was made, so only a list without a new ended one shows that none is running.
 */
function hasRunningMember(group: number): boolean {
  const settled = new Set<string>();
  for (let look = 0; look < MAX_LOOKS; look += 1) {
    let isSure = true;
    for (const entry of readdirSync('/proc')) {
      if (!/^\d+$/.test(entry) || settled.has(entry)) continue;
      const state = stateInGroup(entry, group);
      if (state === 'running') return true;
      if (state !== 'elsewhere') isSure = false;
      settled.add(entry);
    }
    if (isSure) return false;
  }
  return true;
}

function stateInGroup(pid: string, group: number): 'running' | 'ended' | 'elsewhere' {
  try {
    const status = readFileSync(`/proc/${pid}/stat`, 'latin1');
    const [state, , memberOf] = processStatusFields(status);
    if (memberOf !== String(group)) return 'elsewhere';
    return state === 'Z' || state === 'X' ? 'ended' : 'running';
  } catch {
    return 'ended';
  }
}
