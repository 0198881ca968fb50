/** Descendants of a program that left its process group: shells start background work that way, and agents their shells. */
import { execFile } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { promisify } from 'node:util';
import { processTree } from './descendants.ts';
import { PROCESS_TABLE_TIMEOUT_MS } from './limits.ts';
import { hasEnded, signalProcessGroup } from './process-group.ts';
import type { KillableChild } from './process-tree.ts';
import { processStatusFields } from './status-fields.ts';

interface ProcessRow {
  readonly parent: number;
  readonly group: number;
  /** With the id it names one process: ids come again. */
  readonly startedAt: string;
}

export interface Stray extends ProcessRow {
  readonly pid: number;
}

/** The browser that it opens may stay its child, yet is the person's: that must outlive whoever showed a page in it. */
const OPENER = '(xdg-open)';

const PARENT = 1;
const GROUP = 2;
const STARTED_AT = 19;

/** Null for an opener too, which leaves what it opened without a known parent. */
function linuxRow(pid: number): ProcessRow | null {
  try {
    const status = readFileSync(`/proc/${pid}/stat`, 'latin1');
    if (status.slice(status.indexOf('('), status.lastIndexOf(')') + 1) === OPENER) return null;
    const facts = processStatusFields(status);
    return { parent: Number(facts[PARENT]), group: Number(facts[GROUP]), startedAt: facts[STARTED_AT] ?? '' };
  } catch {
    // It has ended.
    return null;
  }
}

/** What `signalStrays` needs to find a process again, and never another with its id. */
export async function identifyProcess(pid: number | undefined): Promise<Stray | null> {
  if (pid === undefined || process.platform === 'win32') return null;
  const row = process.platform === 'linux' ? linuxRow(pid) : (await processTable().catch(() => null))?.get(pid);
  return row ? { pid, ...row } : null;
}

async function processTable(): Promise<ReadonlyMap<number, ProcessRow>> {
  const table = new Map<number, ProcessRow>();
  if (process.platform === 'linux') {
    for (const name of readdirSync('/proc')) {
      const row = /^\d+$/.test(name) ? linuxRow(Number(name)) : null;
      if (row) table.set(Number(name), row);
    }
    return table;
  }
  const options = { timeout: PROCESS_TABLE_TIMEOUT_MS, env: { LC_ALL: 'C' } };
  const { stdout } = await promisify(execFile)('/bin/ps', ['-A', '-o', 'pid=,ppid=,pgid=,lstart='], options);
  for (const [, pid, parent, group, startedAt = ''] of stdout.matchAll(/^\s*(\d+)\s+(\d+)\s+(\d+)\s+(.*?)\s*$/gm)) {
    table.set(Number(pid), { parent: Number(parent), group: Number(group), startedAt });
  }
  return table;
}

/** Ask while the program still runs: once it has ended, nothing tells whose they were. Windows ends trees itself. */
export async function straysOf(child: KillableChild): Promise<readonly Stray[]> {
  if (child.started) await child.started;
  const { pid } = child;
  if (pid === undefined || hasEnded(child) || process.platform === 'win32') return [];
  const table = await processTable().catch(() => new Map<number, ProcessRow>());
  const parents = new Map(Array.from(table, ([each, { parent }]) => [each, parent]));
  return [...processTree(pid, parents)].flatMap((each) => {
    const row = table.get(each);
    return row && row.group !== pid && each !== pid ? [{ pid: each, ...row }] : [];
  });
}

/** Signals those that still run, with the groups that they lead. */
export async function signalStrays(strays: readonly Stray[], signal: NodeJS.Signals): Promise<void> {
  if (strays.length === 0) return;
  const table = await processTable().catch(() => null);
  for (const { pid, group, startedAt } of strays) {
    if (table?.get(pid)?.startedAt !== startedAt) continue;
    try {
      if (group === pid) signalProcessGroup(pid, signal);
      else process.kill(pid, signal);
    } catch {
      // It has ended, or is another person's.
    }
  }
}
