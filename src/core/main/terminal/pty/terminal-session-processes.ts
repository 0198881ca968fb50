import { execFile } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { promisify } from 'node:util';
import { processStatusFields } from '../../platform/process/status-fields.ts';

/** A program that keeps starting others is one step ahead of every list; after a few it is not. */
const MAX_ROUNDS = 10;

/** Ends every process that belongs to a terminal, whose first process leads its session. */
export async function killTerminalProcesses(leader: number): Promise<void> {
  if (process.platform !== 'linux') {
    killAll(await descendants(leader));
    return;
  }
  // The leader first: a shell would report the ends of its jobs, or start them anew.
  killAll([leader]);
  for (let round = 0; round < MAX_ROUNDS; round += 1) {
    const members = sessionMembers(leader);
    if (members.length === 0) return;
    killAll(members);
  }
}

/** Whether a terminal's first process has company. */
export async function isTerminalShared(leader: number): Promise<boolean> {
  const members = process.platform === 'linux' ? sessionMembers(leader) : await descendants(leader);
  return members.some((id) => id !== leader);
}

function killAll(ids: readonly number[]): void {
  for (const id of ids) {
    try {
      process.kill(id, 'SIGKILL');
    } catch {
      // It has ended, or belongs to another user.
    }
  }
}

function sessionMembers(leader: number): number[] {
  return readdirSync('/proc').flatMap((entry) => {
    if (!/^\d+$/.test(entry)) return [];
    try {
      const status = readFileSync(`/proc/${entry}/stat`, 'latin1');
      const [state, , , session] = processStatusFields(status);
      return session === String(leader) && state !== 'Z' ? [Number(entry)] : [];
    } catch {
      return [];
    }
  });
}

/** Systems other than Linux don't tell the sessions of processes, but their parents. */
async function descendants(leader: number): Promise<number[]> {
  const { stdout } = await promisify(execFile)('/bin/ps', ['-A', '-o', 'pid=,ppid=']);
  const pairs = stdout
    .trim()
    .split('\n')
    .map((line) => line.trim().split(/\s+/).map(Number));
  const found = [leader];
  for (const parent of found) {
    for (const [pid, parentId] of pairs) if (pid !== undefined && parentId === parent) found.push(pid);
  }
  return found;
}
