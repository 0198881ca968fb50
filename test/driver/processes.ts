import { readFileSync, readdirSync } from 'node:fs';
import { processTree } from '#core/main/platform/process/descendants.ts';
import { processStatusFields } from '#core/main/platform/process/status-fields.ts';

/**
 * The processes that have one of the texts on their command line. The test's own folder is there for every process of
 * the application, and for no other.
 */
export function processesWith(...texts: readonly string[]): number[] {
  const hasOne = (command: string): boolean => texts.some((text) => command.includes(text));
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map(Number)
    .filter((processId) => processId !== process.pid && hasOne(commandLine(processId)));
}

/** Those that draw the pages of the application with this home. */
export function pageProcesses(home: string): number[] {
  return processesWith(home).filter((processId) => commandLine(processId).includes('--type=renderer'));
}

export function commandLine(processId: number): string {
  try {
    return readFileSync(`/proc/${processId}/cmdline`, 'utf8').replaceAll('\0', ' ');
  } catch {
    return '';
  }
}

/** Undefined for a process that has ended. */
export function parentOf(processId: number): number | undefined {
  try {
    return Number(/^PPid:\s*(\d+)/m.exec(readFileSync(`/proc/${processId}/status`, 'utf8'))?.[1]);
  } catch {
    return undefined;
  }
}

/** The processor time that a process has had, in hundredths of a second. */
export function processorTimeOf(processId: number): number {
  const [user, system] = processStatusFields(readFileSync(`/proc/${processId}/stat`, 'latin1')).slice(11, 13);
  return Number(user) + Number(system);
}

export function endProcesses(processIds: readonly number[]): void {
  for (const processId of processIds) {
    try {
      process.kill(processId, 'SIGKILL');
    } catch {
      // It ended by itself meanwhile.
    }
  }
}

/** One process, past or present: ids come again. */
export interface RunningProcess {
  readonly pid: number;
  readonly startedAt: string;
}

function startedAt(pid: number): string | undefined {
  try {
    const [state, ...facts] = processStatusFields(readFileSync(`/proc/${pid}/stat`, 'latin1'));
    return state === 'Z' || state === 'X' ? undefined : facts[18];
  } catch {
    return undefined;
  }
}

/** All that a process has started, and what that has started in turn. */
export function descendantsOf(root: number): RunningProcess[] {
  const parents = new Map(processesWith('').map((pid) => [pid, parentOf(pid) ?? 0]));
  return [...processTree(root, parents)].flatMap((pid) => {
    const start = startedAt(pid);
    return pid === root || start === undefined ? [] : { pid, startedAt: start };
  });
}

export function stillRunning(processes: readonly RunningProcess[]): RunningProcess[] {
  return processes.filter((one) => startedAt(one.pid) === one.startedAt);
}
