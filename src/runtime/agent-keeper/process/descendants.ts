import { execFile } from 'node:child_process';
import { readdir, readFile } from 'node:fs/promises';
import { promisify } from 'node:util';

interface Row {
  readonly pid: number;
  readonly parent: number;
  /** The system may give an id to another process, which then started at another time. */
  readonly startedAt: string;
}

async function linuxRow(pid: string): Promise<Row | null> {
  try {
    const text = await readFile(`/proc/${pid}/stat`, 'latin1');
    // The program's name stands in brackets and may itself hold any sign.
    const fields = text.slice(text.lastIndexOf(')') + 2).split(' ');
    return fields[0] === 'Z' ? null : { pid: Number(pid), parent: Number(fields[1]), startedAt: fields[19] ?? '' };
  } catch {
    return null;
  }
}

async function processes(): Promise<Row[]> {
  if (process.platform === 'linux') {
    const rows = await Promise.all((await readdir('/proc')).filter((name) => /^\d+$/.test(name)).map(linuxRow));
    return rows.filter((row) => row !== null);
  }
  const { stdout } = await promisify(execFile)('/bin/ps', ['-axo', 'pid=,ppid=,lstart=']);
  return [...stdout.matchAll(/^\s*(\d+)\s+(\d+)\s+(.+)$/gm)].map(([, pid, parent, startedAt]) => ({
    pid: Number(pid),
    parent: Number(parent),
    startedAt: startedAt!,
  }));
}

/** A command that went to the background has lost its parent, but keeps its first environment. */
async function carries(pid: number, mark: string): Promise<boolean> {
  const environment = await readFile(`/proc/${pid}/environ`, 'latin1').catch(() => '');
  return environment.split('\0').includes(mark);
}

/**
 * What the root started, and on Linux whatever else has the mark, a variable with its value, in its environment. None
 * on Windows, where a tree is ended by its root.
 */
export async function startedBy(root: number, mark: string): Promise<Row[]> {
  if (process.platform === 'win32') return [];
  const all = await processes().catch(() => []);
  const hasMark = await Promise.all(all.map(({ pid }) => carries(pid, mark)));
  const found = all.filter(({ pid }, at) => hasMark[at] && pid !== root);
  for (let parents = [root, ...found.map(({ pid }) => pid)]; parents.length > 0;) {
    const children = all.filter((row) => parents.includes(row.parent) && !found.includes(row));
    found.push(...children);
    parents = children.map(({ pid }) => pid);
  }
  return found;
}

/** Kills those that still run. */
export async function endAll(rows: readonly Row[]): Promise<void> {
  if (rows.length === 0) return;
  const left = await processes().catch(() => []);
  for (const { pid, startedAt } of rows) {
    if (!left.some((row) => row.pid === pid && row.startedAt === startedAt)) continue;
    try {
      process.kill(pid, 'SIGKILL');
    } catch {
      // It ended just now.
    }
  }
}
