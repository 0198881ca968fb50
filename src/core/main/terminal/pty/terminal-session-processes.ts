import { execFile } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { promisify } from 'node:util';

/** Ends every process that belongs to a terminal, whose first process leads its session. */
export async function killTerminalProcesses(leader: number): Promise<void> {
  const members = process.platform === 'linux' ? sessionMembers(leader) : await descendants(leader);
  // The shell first: it would report the ends of its jobs, or start them anew.
  for (const pid of new Set([leader, ...members])) {
    try {
      process.kill(pid, 'SIGKILL');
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
      // The program's name stands in brackets and may itself hold any sign.
      const [, , , session] = status.slice(status.lastIndexOf(')') + 2).split(' ');
      return session === String(leader) ? [Number(entry)] : [];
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
